import { refusal } from '@/core/requests'
import { currentSession } from '@/core/session'
import { uploadFile } from '@/core/transfers'
import { translateKey } from '@/core/translations'
import { avatarVersion } from '@/ui/controls/avatar-version'
import { showFailure, showSuccessToast } from '@/ui/overlay'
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
    avatarVersion.value = Date.now()
    showSuccessToast(translateKey('common.modify_success'))
    return true
  } catch (error) {
    showFailure(error)
    return false
  }
}
