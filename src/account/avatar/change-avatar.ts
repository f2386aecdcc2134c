import { refusal } from '@/core/requests'
import { currentSession } from '@/core/session'
import { uploadFile } from '@/core/transfers/uploads'
import { translateKey } from '@/core/translations'
import { uploadKinds } from '@/ui/attachments/attachment-file'
import { avatarAddress, avatarVersion } from '@/ui/controls/avatars'
import { showFailure, showSuccessToast } from '@/ui/overlay'
import { runJob } from '@/ui/overlay/job'

/** Has the server show the picture from now on, and tells the user whether it does, unless he has cancelled it. */
export async function changeAvatar(picture: File): Promise<'cancelled' | undefined> {
  const session = currentSession()
  try {
    const isDone = await runJob(translateKey('common.uploading_wait'), async (job) => {
      const onProgress = (sent: number, total: number) => job.showProgress(sent / total)
      const uploaded = await uploadFile(picture, uploadKinds.picture, {
        signal: job.signal,
        onProgress,
      })
      if (!uploaded?.guid) throw refusal('')
      // Who has cancelled keeps the picture that he had.
      job.commit()
      return session.postForResult('system/change-avatar', { file_guid: uploaded.guid })
    })
    if (isDone === undefined) return 'cancelled'
    if (isDone) {
      // The address that the profile told may be that of the old picture, or empty.
      session.avatar = avatarAddress(session.userName, 128)
      avatarVersion.value = Date.now()
      showSuccessToast(translateKey('common.modify_success'))
    }
  } catch (error) {
    showFailure(error)
  }
  return undefined
}
