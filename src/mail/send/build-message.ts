import { translateKey } from '@/core/translations'
import type { SmtpAccount } from '../accounts/accounts'
import { bareAddresses } from '../mime/addresses'
import type { OutgoingMailMessage } from '../mime/write-mail'
import type { MailAttachment } from '../record/mail-attachment'
import type { MailRecord } from '../record/mail-record'
import {
  attachmentSourceOf,
  BODY_KIND,
  fetchAttachedFile,
  fetchMailText,
  listAttachments,
} from '../record/server-files'
import type { MailContent } from './approval-rules'
import { agreeToLack, collectInlinePictures, namesOwnPictures } from './inline-pictures'

/** A message to the recipients of a mail, still without content. */
export function addressMessage(mail: MailRecord, account: SmtpAccount): OutgoingMailMessage {
  if (!account.email_addr) throw new Error(translateKey('mail.email_not_configured'))
  return {
    from: { name: account.from_name ?? '', address: account.email_addr },
    replyTo: account.reply_addr ?? '',
    to: bareAddresses(mail.to_addr),
    cc: bareAddresses(mail.cc_addr),
    bcc: bareAddresses(mail.bcc_addr),
    subject: mail.subject ?? '',
    attachments: [],
  }
}

/** The message of a mail that the server keeps. Without all that belongs to it there is none. */
export async function buildMailMessage(
  mail: MailRecord,
  account: SmtpAccount,
  signal?: AbortSignal,
): Promise<OutgoingMailMessage> {
  const message = { ...addressMessage(mail, account), ...(await fetchBody(mail, signal)) }
  if (message.html) {
    // A draft keeps the addresses of those that didn't come when it was saved.
    const { html, pictures, unreachable } = await collectInlinePictures(message.html, { signal })
    await agreeToLack(unreachable)
    Object.assign(message, { html, attachments: pictures })
  }
  for (const attachment of await listStoredFiles(mail, signal)) {
    const content = await fetchAttachedFile(attachment, signal)
    message.attachments.push({ name: content.name, content, ...pictureOf(attachment) })
  }
  return message
}

/** Whether the server would send it without some of its pictures, which didn't come when it was saved. */
export async function isWithoutPictures(mail: MailRecord, signal?: AbortSignal) {
  const { html } = await fetchBody(mail, signal)
  return !!html && namesOwnPictures(html)
}

/** What the approval rules look at in such a mail, without its files. */
export async function describeStoredMail(
  mail: MailRecord,
  signal?: AbortSignal,
): Promise<MailContent> {
  const attachments = await listStoredFiles(mail, signal)
  return {
    ...(mail.content_type !== '0' && (await fetchBody(mail, signal))),
    attachments: attachments.map((file) => ({ name: file.name ?? '', ...pictureOf(file) })),
  }
}

async function listStoredFiles(mail: MailRecord, signal?: AbortSignal) {
  const files = await listAttachments(attachmentSourceOf(mail), { include_image: true, signal })
  // Servers answer nothing also where they can't tell yet.
  if (mail.attached === '1' && !files.length) {
    throw new Error(translateKey('common.file_download_error'))
  }
  return files
}

const pictureOf = ({ is_image, content_id }: MailAttachment) =>
  is_image && content_id ? { contentId: content_id } : {}

/** One that doesn't come would leave as an empty mail. */
async function fetchBody(
  mail: MailRecord,
  signal?: AbortSignal,
): Promise<{ html?: string; text?: string }> {
  const address = `/file/download/${BODY_KIND}/${mail.file_guid}`
  const html = mail.content_type === '0' && (await fetchMailText(address, mail.charset, signal))
  if (html) return { html }
  const text = await fetchMailText(`${address}?subId=1`, mail.charset, signal)
  if (text === undefined) throw new Error(translateKey('common.file_download_error'))
  return { text }
}
