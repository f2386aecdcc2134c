import { debugLog } from '@/core/log'
import { refusal } from '@/core/requests'
import { currentSession, type UserSession } from '@/core/session'
import { uploadFile } from '@/core/transfers'
import { translateKey } from '@/core/translations'
import { avatarVersion } from '@/ui/controls/avatar-version'
import { showErrorToast, showSuccessToast } from '@/ui/overlay'
import { runJob } from '@/ui/overlay/job'

/** What an upload says that its file belongs to. */
const PICTURE = 2

/** Whether the server shows the picture from now on. */
export async function changeAvatar(picture: File) {
  const session = currentSession()
  try {
    const isDone = await runJob(translateKey('common.uploading_wait'), async (job) => {
      const onProgress = (sent: number, total: number) => job.showProgress(sent / total)
      const uploaded = await uploadFile(picture, PICTURE, { signal: job.signal, onProgress })
      if (!uploaded) throw refusal('')
      // Who has cancelled keeps the picture that he had.
      job.signal.throwIfAborted()
      return session.postForResult('system/change-avatar', { file_guid: uploaded.guid })
    })
    if (!isDone) return false
    await evictAvatarCache(session)
    showSuccessToast(translateKey('common.modify_success'))
    return true
  } catch (error) {
    showErrorToast(error instanceof Error ? error.message : String(error))
    return false
  }
}

/** The old picture must not come back from the browser's cache, neither now nor after the next start. */
async function evictAvatarCache(session: UserSession) {
  const user = encodeURIComponent(session.userName)
  const reloads = [64, 128].map((size) => {
    const path = `file/image/avatar?user_code=${user}&avatar_size=${size}`
    return fetch(session.resolveServerUrl(path), { cache: 'reload', mode: 'no-cors' })
  })
  await Promise.all(reloads).catch(debugLog)
  avatarVersion.value = Date.now()
}
