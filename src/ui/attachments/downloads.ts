import { debugLog } from '@/core/log'
import {
  downloadServerFile,
  findDownloadedFile,
  openFileWithSystem,
  type FileOpenResult,
} from '@/core/transfers/files'
import { translateKey } from '@/core/translations'
import { shareFile } from '@/platform/share'
import { showErrorToast, showLoading, showProgressToast } from '@/ui/overlay'
import type { AttachmentFile } from './attachment-file'
import { closeProgress } from './progress'

/** The path of an attachment's copy on the device, which is downloaded unless a current one is there. */
export async function getAttachmentCopy({ guid, url, name, edited_at }: AttachmentFile) {
  // Many files have the same name.
  const copy = `${guid || url}/${name}`
  const found = await findDownloadedFile(copy, { changedAt: edited_at })
  if (found) return found

  showLoading({ text: translateKey('common.downloading'), closeOnTap: false })
  const path = `download/${copy}`
  const done = await downloadServerFile(url, path, { onProgress }).catch(debugLog)
  closeProgress()
  if (done) return path
  showErrorToast(translateKey('common.file_download_error'))
  return undefined
}

function onProgress(received: number, total: number) {
  const fraction = received / total
  if (fraction > 0) showProgressToast(fraction, `${Math.round(fraction * 100)}%`)
}

const openErrors: Record<Exclude<FileOpenResult['kind'], 'done'>, string> = {
  fileNotFound: 'common.file_not_found',
  error: 'common.file_open_error',
  permissionDenied: 'common.file_permission_denied',
  noAppToOpen: 'common.file_no_app_to_open',
}

export async function openDownloadedFile(path: string) {
  const { kind, message } = await openFileWithSystem(path)
  if (kind === 'done') return
  const text = translateKey(openErrors[kind])
  showErrorToast(kind === 'error' ? `${text}：${message}` : text)
}

export async function shareDownloadedFile(path: string, name: string) {
  try {
    await shareFile('storage', path, name)
  } catch (error) {
    debugLog(error)
    showErrorToast(translateKey('common.file_open_error'))
  }
}
