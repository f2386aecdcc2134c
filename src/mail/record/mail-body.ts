import { currentSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import { sanitizeMailHtml } from '../html/safe-html'
import { fetchMailText } from './server-files'
import { findMailById } from './fetch-mail'
import type { MailRecord } from './mail-record'

const WIDEST_ROW = 120

/** The body of a mail as HTML, harmless, its pictures with their full addresses: the server makes a page of every mail. */
export async function loadMailBodyText(
  { id, charset }: Pick<MailRecord, 'id' | 'charset'>,
  signal?: AbortSignal,
): Promise<string> {
  const session = currentSession()
  const page = await fetchMailText(`email/view/${id}`, charset, signal)
  if (page === undefined) {
    const mail = await findMailById(session, id ?? 0)
    throw new Error(translateKey(mail ? 'mail.content_acquisition_failed' : 'mail.mail_gone'))
  }
  return sanitizeMailHtml(page, (body) => {
    for (const picture of body.querySelectorAll('[src^="/"]:not([src^="//"])')) {
      picture.setAttribute('src', session.resolveServerUrl(picture.getAttribute('src') ?? ''))
    }
    stylePlainText(body)
  })
}

/**
 * Gives the text of a plain mail its looks, which an answer takes along: elsewhere each paragraph would be one line without an
 * end. Plain mails make tables of blanks, which need letters of one width and whole lines.
 */
export function stylePlainText(body: HTMLElement) {
  for (const element of body.querySelectorAll('pre')) {
    if (element.attributes.length) continue
    const text = element.textContent
    const hasColumns = (text.match(/^.*\S(?: {3,}|\t+)\S.*$/gm) ?? []).length > 1
    const isProse = !hasColumns || text.split('\n').some((line) => line.length > WIDEST_ROW)
    const letters = hasColumns ? 'font-family: monospace; font-size: 13px' : 'font: inherit'
    element.style.cssText = `${letters}; white-space: ${isProse ? 'pre-wrap' : 'pre'}`
  }
}

/** What begins a line; many mails hold no other line breaks. */
const lineStarts = 'br, div, p, li, tr, blockquote, h1, h2, h3, h4'

export function htmlToPlainText(html: string): string {
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  for (const element of body.querySelectorAll('style, title')) element.remove()
  for (const element of body.querySelectorAll(lineStarts)) element.before('\n')
  for (const cell of body.querySelectorAll('td, th')) cell.before('\t')
  return body.textContent.replace(/\n\s*\n/g, '\n\n').trim()
}
