import { translateKey } from '@/core/translations'
import { fileTypeOf } from '@/platform/file-types'
import { openInBrowser, openLink } from '@/platform/links'
import { showConfirmDialog } from '@/ui/dialogs'
import { pages } from '@/ui/page-stack/pages'

/** An address of the web in a text. */
const webAddress = /(?:https?:\/\/|www\.)[^\s/?#]+/i
/** One that is the whole text. */
const bareAddress = /^(?:[\p{L}\d-]+\.)+\p{L}[\p{L}\d-]+(?::\d+)?(?=(?:[/?#]\S*)?$)/u

/** Opens what a link in a mail leads to. One that pretends to lead elsewhere must not take anybody in. */
export async function openMailLink(address: string, text: string) {
  const href = /^www\./i.test(address) ? `https://${address}` : address
  if (/^mailto:/i.test(href)) {
    const people = href.slice('mailto:'.length).split('?')[0] ?? ''
    // It also reads what was encoded badly, but a "+" as a blank.
    const to = new URLSearchParams(`to=${people.replaceAll('+', '%2B')}`).get('to')
    return pages.push('/mail/compose', { to })
  }
  if (/^tel:/i.test(href)) return openLink(href)
  if (!/^https?:/i.test(href)) return undefined
  const shown = findAddress(text.trim())?.toLowerCase()
  const { host } = new URL(href)
  const isHonest = !shown || `.${host}`.endsWith(`.${shown.replace(/^(\w+:\/\/)?(www\.)?/, '')}`)
  const question = translateKey('mail.link_leads_elsewhere', host)
  if (isHonest || (await showConfirmDialog(question)) === 'yes') await openInBrowser(href)
}

function findAddress(text: string) {
  const [address] = webAddress.exec(text) ?? bareAddress.exec(text) ?? []
  const isFileName = address === text && !webAddress.test(text) && fileTypeOf(text)
  return isFileName ? undefined : address
}
