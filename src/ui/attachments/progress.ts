/*
 * Shows the progress of an upload and clears it away afterwards.
 */
import { debugLog } from '@/core/log'
import { translateKey } from '@/core/translations'
import { dismissLoading, showProgressToast } from '@/ui/overlay'

export function showUploadProgress(sent: number, total: number) {
  debugLog(`uploading: count=${sent}, total=${total}`)
  // The last report, with sent equal to total, shows nothing; an empty file, 0 of 0, thus never
  // divides by zero.
  if (sent < total) showProgressToast(sent / total, translateKey('common.uploading_wait'))
}

/** A message that the work ended with stays. */
export function closeProgress() {
  dismissLoading({ kind: 'normal' })
  dismissLoading({ kind: 'progress' })
}
