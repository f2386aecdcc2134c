import { fewAtATime } from '@/core/few-at-a-time'
import { debugLog } from '@/core/log'
import { RequestError } from '@/core/requests'
import { findDownloadedFile } from '@/core/transfers/downloads'
import { asPathPart, getFileExtension } from '@/core/transfers/file-names'
import { translateKey } from '@/core/translations'
import {
  downloadFileWithProgress,
  openDownloadedFile,
  shareDownloadedFile,
} from '@/ui/attachments/downloads'
import type { MailAttachment } from '../record/mail-attachment'
import type { MailRecord } from '../record/mail-record'
import { attachmentSourceOf, fetchAttachedFile, listAttachments } from '../record/server-files'

/** A received mail without HTML shows no pictures, so they count as attached like any other file that came with it. */
const showsNoPictures = ({ in_out, content_type }: MailRecord) =>
  in_out === '0' && content_type === '1'

/** Whether the server may have files besides the text. */
export const mayHaveFiles = (mail: MailRecord) => mail.attached === '1' || showsNoPictures(mail)

const listFiles = (mail: MailRecord) =>
  listAttachments(attachmentSourceOf(mail), showsNoPictures(mail) ? { include_image: true } : {})

/** Gets what is attached to a mail, once. Where nothing is, files may still be on their way to the server. */
export async function loadMailAttachments(mail: MailRecord) {
  if (mail.attachments) return
  const found = await listFiles(mail)
  if (found.length) mail.attachments = found
}

/**
 * The files that are attached to a mail, to be sent once more, and the names of those that the server has lost.
 * `isUnknown`: it lists none, though the mail has some.
 */
export async function loadSourceAttachments(mail: MailRecord, signal: AbortSignal) {
  const listed = await listFiles(mail)
  const attached = listed.filter((file) => file.is_atta === '1' || showsNoPictures(mail))
  // Servers answer nothing also where they can't tell yet.
  const isUnknown = mail.attached === '1' && !listed.length
  const missing = isUnknown ? [translateKey('common.attachment_file')] : []
  const found = await fewAtATime(attached, (file) =>
    fetchAttachedFile(file, signal).catch((error: unknown) => {
      // The next try may bring it. Without it the mail would lose it for good when it is saved.
      if (error instanceof RequestError) throw error
      debugLog(error)
      missing.push(file.name ?? '')
      return undefined
    }),
  )
  return { files: found.filter((file) => file !== undefined), missing, isUnknown }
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
  const copy = `${guid || url}/${asPathPart(String(name))}`
  // Some servers tell the size that it had on its way, encoded, so that says nothing.
  const found = await findDownloadedFile(copy)
  if (found) return found
  const path = `download/${copy}`
  const options = { size: size ?? 0, errorKey: 'mail.file_download_failure_check' }
  return (await downloadFileWithProgress(url ?? '', path, options)) ? path : undefined
}

/** What the picture for a file goes by. */
export const suffixOf = (name: string | null) => getFileExtension(name).toLowerCase() || '.default'
