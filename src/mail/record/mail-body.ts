import { currentSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import { sanitizeMailHtml } from '../html/safe-html'
import { fetchServerFile } from '../send/server-files'
import { decodeMailText } from './charsets'
import type { MailRecord } from './mail-record'

/** The body of a mail as HTML, harmless, its pictures with their full addresses: the server makes a page of every mail. */
export async function loadMailBodyText(
  { id, charset }: Pick<MailRecord, 'id' | 'charset'>,
  signal?: AbortSignal,
): Promise<string> {
  const page = await fetchServerFile(`email/view/${id}`, signal)
  if (!page) throw new Error(translateKey('mail.content_acquisition_failed'))
  const html = sanitizeMailHtml(decodeMailText(await page.arrayBuffer(), charset ?? 'utf-8'))
  const server = currentSession().resolveServerUrl('/')
  return html.replace(/ src="\/(?!\/)/g, ` src="${server}`)
}

export function htmlToPlainText(html: string): string {
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  for (const element of body.querySelectorAll('style, title')) element.remove()
  return body.textContent.trim()
}
