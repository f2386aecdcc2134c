import { findRefusal, toRequestError } from '@/core/requests'
import { currentSession } from '@/core/session'
import { isWhole, requestFile } from '@/core/transfers/downloads'
import { translateKey } from '@/core/translations'
import { decodeMailText } from './charsets'
import { parseMailAttachment, type MailAttachment } from './mail-attachment'
import type { MailRecord } from './mail-record'

/** The kinds under which the server keeps the files of mails. */
export const BODY_KIND = 200
export const ATTACHMENT_KIND = 201

/** Whether an address leads to the company's server. Browsers leave out the usual port. */
export function isOnServer(address: string) {
  const server = currentSession().resolveServerUrl('/').toLowerCase()
  return [server, new URL(server).href].some((start) => address.toLowerCase().startsWith(start))
}

/** Whether an address on the server is that of a file that belongs to a mail. */
export function isFileOfMail(address: string) {
  const { pathname } = new URL(address)
  // With slashes in disguise it could lead on to any other file.
  return pathname.startsWith(`/file/download/${ATTACHMENT_KIND}/`) && !/%(?:2f|5c)/i.test(pathname)
}

/** A file of the server; undefined when it hasn't got it. The address alone opens it, the token stays here. */
export async function fetchServerFile(address: string, signal?: AbortSignal) {
  const url = currentSession().resolveServerUrl(address)
  const request = requestFile(url, { signal })
  const { status, headers, body } = await request.catch((error: unknown) => {
    throw toRequestError(error)
  })
  // Whoever answers in place of a server that is busy or just starting doesn't know what it has.
  if (status > 500) throw toRequestError(new Error(`${status} ${url}`))
  const file = new Blob([body], { type: headers.get('content-type') ?? '' })
  return status === 200 && !(await findRefusal(file)) ? file : undefined
}

/** A text of a mail; undefined when the server hasn't got it, or refuses it in an answer like any other. */
export async function fetchMailText(
  address: string,
  charset: string | null,
  signal?: AbortSignal,
): Promise<string | undefined> {
  const content = await fetchServerFile(address, signal)
  if (!content || content.type.includes('json')) return undefined
  return decodeMailText(await content.arrayBuffer(), charset)
}

/** An answer keeps its attachments where they came from. */
export const attachmentSourceOf = ({ id, origin_id }: MailRecord) =>
  origin_id && origin_id > 0 ? origin_id : (id ?? 0)

/** What is attached to a mail; `include_image`: with the pictures of its body. */
export async function listAttachments(
  mail_id: number,
  { signal, ...choice }: { include_image?: boolean; signal?: AbortSignal | undefined } = {},
): Promise<MailAttachment[]> {
  const data = { mail_id, ...choice }
  const rows = await currentSession().loadDataList('mail/get-attachments', { data, signal })
  return rows.map(parseMailAttachment)
}

/** What is attached to a mail, to be sent: one that leaves without it looks sent, and isn't. */
export async function fetchAttachedFile({ name, url, size }: MailAttachment, signal?: AbortSignal) {
  const content = url && (await fetchServerFile(url, signal))
  if (!content || !isWhole(content, name ?? '', size)) {
    throw new Error(`${translateKey('common.file_download_error')}: ${name ?? ''}`)
  }
  return new File([content], name ?? '')
}
