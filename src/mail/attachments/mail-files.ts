import { findDownloadedFile } from '@/core/transfers/downloads'
import { getFileExtension } from '@/core/transfers/file-names'
import {
  downloadFileWithProgress,
  openDownloadedFile,
  shareDownloadedFile,
} from '@/ui/attachments/downloads'
import type { MailAttachment } from '../record/mail-attachment'
import type { MailRecord } from '../record/mail-record'
import { attachmentSourceOf, fetchAttachedFile, listAttachments } from '../record/server-files'

/** What is attached to a mail, asked for once. */
export async function loadMailAttachments(mail: MailRecord): Promise<MailAttachment[]> {
  mail.attachments ??= await listAttachments(attachmentSourceOf(mail))
  return mail.attachments
}

/** The files that are attached to a mail, to be sent once more. One that is missing would be missed: then there are none. */
export async function loadSourceAttachments(mailId: number): Promise<File[]> {
  const attached = (await listAttachments(mailId)).filter((file) => file.is_atta === '1')
  return Promise.all(attached.map((file) => fetchAttachedFile(file)))
}

/** Opens an attachment with another app. */
export async function downloadAttachmentFile(attachment: MailAttachment) {
  const path = await getCopy(attachment)
  if (path) await openDownloadedFile(path)
}

export async function downloadAttachmentAndShare(attachment: MailAttachment) {
  const path = await getCopy(attachment)
  if (path) await shareDownloadedFile(path, attachment.name ?? '')
}

/** The path of its copy on the device, which is made once. */
async function getCopy({ guid, name, url, size }: MailAttachment) {
  const copy = `${guid}/${name}`
  const found = await findDownloadedFile(copy, { size: size ?? 0 })
  if (found || !url) return found
  const path = `download/${copy}`
  const options = { size: size ?? 0, errorKey: 'mail.file_download_failure_check' }
  return (await downloadFileWithProgress(url, path, options)) ? path : undefined
}

/** What the picture for a file goes by. */
export const suffixOf = (name: string | null) => getFileExtension(name).toLowerCase() || '.default'
