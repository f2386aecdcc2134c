import { debugLog } from '@/core/log'
import {
  downloadServerFile,
  findDownloadedFile,
  openFileWithSystem,
  type FileOpenResult,
} from '@/core/transfers/downloads'
import { asPathPart } from '@/core/transfers/file-names'
import { translateKey, withCaption } from '@/core/translations'
import { shareFile } from '@/platform/share'
import { files, StorageFullError, type Folder } from '@/platform/files'
import { readNamedFile } from '@/platform/open-file'
import { showErrorToast, showFailure } from '@/ui/overlay'
import { runJob } from '@/ui/overlay/job'
import { pages } from '@/ui/page-stack/pages'
import type { AttachmentFile } from './attachment-file'

/**
 * The path of an attachment's copy on the device, which is downloaded unless a current one is there. False: it didn't
 * come; undefined: the user has cancelled it.
 */
export async function getAttachmentCopy({ guid, url, name, size, edited_at }: AttachmentFile) {
  // Many files have the same name.
  const copy = `${guid || url}/${asPathPart(name)}`
  const found = await findDownloadedFile(copy, { changedAt: edited_at, size })
  if (found) return found
  const path = `download/${copy}`
  return (await downloadFileWithProgress(url, path, { size })) && path
}

/**
 * Downloads a file to a path in the storage folder while the user watches, who may cancel it. What was there is out of
 * date and goes first. Answers whether the file has come; a failure is shown.
 */
export function downloadFileWithProgress(
  address: string,
  path: string,
  { size, errorKey = 'common.file_download_error' }: { size?: number; errorKey?: string } = {},
) {
  return runJob(translateKey('common.downloading'), async ({ signal, showProgress }) => {
    const onProgress = (received: number, total: number) =>
      showProgress(received / total, `${Math.round((received / total) * 100)}%`)
    let failure: unknown
    try {
      await files.remove('storage', path)
      if (await downloadServerFile(address, path, { size, signal, onProgress })) return true
    } catch (error) {
      debugLog('download: ', error)
      failure = error
    }
    if (!signal.aborted) showDownloadFailure(failure, errorKey)
    return false
  })
}

/** `errorKey`: what the user is told unless there is no room for the file. */
export function showDownloadFailure(error: unknown, errorKey = 'common.file_download_error') {
  if (error instanceof StorageFullError) showFailure(error)
  else showErrorToast(translateKey(errorKey))
}

const openErrors: Record<Exclude<FileOpenResult['kind'], 'done'>, string> = {
  fileNotFound: 'common.file_not_found',
  error: 'common.file_open_error',
  permissionDenied: 'common.file_permission_denied',
  noAppToOpen: 'common.file_no_app_to_open',
  foreignPackage: 'common.foreign_package',
}

export async function openDownloadedFile(path: string, folder?: Folder) {
  const { kind, message } = await openFileWithSystem(path, folder)
  if (kind === 'done') return
  const text = openErrors[kind]
  showErrorToast(kind === 'error' ? withCaption(text, message) : translateKey(text))
}

export async function shareDownloadedFile(path: string, name: string) {
  try {
    await shareFile('storage', path, name)
  } catch (error) {
    debugLog(error)
    showErrorToast(translateKey('common.file_open_error'))
  }
}

export async function openAttachment(attachment: AttachmentFile) {
  const path = await getAttachmentCopy(attachment)
  if (path) await openDownloadedFile(path)
}

export async function shareAttachment(attachment: AttachmentFile) {
  const path = await getAttachmentCopy(attachment)
  if (path) await shareDownloadedFile(path, attachment.name)
}

/** Begins a mail that the file is attached to. */
export async function mailAttachment(attachment: AttachmentFile) {
  const path = await getAttachmentCopy(attachment)
  if (path) await pages.push('/mail/compose', { files: [await readNamedFile('storage', path)] })
}
