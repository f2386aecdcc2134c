import { translateKey } from '@/core/translations'
import { openInBrowser, openLink } from '@/platform/links'
import { showConfirmDialog } from '@/ui/dialogs'
import { pages } from '@/ui/page-stack/pages'

/** An address of the web in a text. */
const webAddress = /(?:https?:\/\/|www\.)[^\s/?#]+/i

/** Opens what a link in a mail leads to. One that pretends to lead elsewhere must not take anybody in. */
export async function openMailLink({ href, textContent }: HTMLAnchorElement) {
  if (/^mailto:/i.test(href)) {
    const to = decodeURIComponent(href.slice('mailto:'.length).split('?')[0] ?? '')
    return pages.push('/mail/compose', { to })
  }
  if (/^tel:/i.test(href)) return openLink(href)
  if (!/^https?:/i.test(href)) return undefined
  const shown = webAddress.exec(textContent)?.[0].toLowerCase()
  const { host } = new URL(href)
  const isHonest = !shown || `.${host}`.endsWith(`.${shown.replace(/^(\w+:\/\/)?(www\.)?/, '')}`)
  const question = translateKey('mail.link_leads_elsewhere', host)
  if (isHonest || (await showConfirmDialog(question)) === 'yes') await openInBrowser(href)
}
