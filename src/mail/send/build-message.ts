import type { UserSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import type { SmtpAccount } from '../accounts/accounts'
import { bareAddresses } from '../mime/addresses'
import type { OutgoingMailMessage } from '../mime/write-mail'
import { decodeMailText } from '../record/charsets'
import { parseMailAttachment } from '../record/mail-attachment'
import type { MailRecord } from '../record/mail-record'
import { BODY_KIND, fetchAttachedFile, fetchServerFile } from './server-files'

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
  session: UserSession,
  mail: MailRecord,
  account: SmtpAccount,
  signal?: AbortSignal,
): Promise<OutgoingMailMessage> {
  const message = addressMessage(mail, account)
  const body = `/file/download/${BODY_KIND}/${mail.file_guid}`
  const html = mail.content_type === '0' ? await fetchText(body, mail, signal) : ''
  if (html) message.html = html
  else message.text = await fetchText(`${body}?subId=1`, mail, signal)

  const mail_id = mail.origin_id && mail.origin_id > 0 ? mail.origin_id : mail.id
  const data = { mail_id, include_image: true }
  const rows = await session.loadDataList('mail/get-attachments', { data, signal })
  for (const attachment of rows.map(parseMailAttachment)) {
    const { is_image, content_id } = attachment
    const content = await fetchAttachedFile(attachment, signal)
    const inline = is_image && content_id && { contentId: content_id }
    message.attachments.push({ name: content.name, content, ...inline })
  }
  return message
}

async function fetchText(address: string, { charset }: MailRecord, signal?: AbortSignal) {
  const content = await fetchServerFile(address, signal)
  return content ? decodeMailText(await content.arrayBuffer(), charset) : ''
}
