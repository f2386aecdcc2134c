import { debugLog } from '@/core/log'
import { uploadFile } from '@/core/transfers'
import { translateKey } from '@/core/translations'
import { showAttachmentSourceSheet } from '@/ui/attachments'
import type { AttachmentFile } from '@/ui/attachments/attachment-file'
import { showConfirmDialog } from '@/ui/dialogs'
import { runJob, type Job } from '@/ui/overlay/job'
import type { BillBlock } from '../model/bill'

/** What a file becomes that has reached the server. */
type NewFile = () => AttachmentFile

/** Lets the user choose what is then sent to the server. */
export async function chooseFiles(block: BillBlock, create: NewFile, { single = false } = {}) {
  const files: File[] = []
  await showAttachmentSourceSheet({
    allowMultiple: !single,
    imagesOnly: block.kind.look !== 'files',
    onEachFile(file, total) {
      files.push(file)
      if (files.length !== total) return
      void uploadFiles(
        block,
        files.map((chosen) => ({ file: chosen, create })),
      )
    },
  })
}

interface Upload {
  file: File
  create: NewFile
}

/** One that fails keeps none of the others from being added, and can be sent again. */
export async function uploadFiles(block: BillBlock, uploads: readonly Upload[]) {
  const failed: Upload[] = []
  await runJob(translateKey('common.uploading_wait'), async (job) => {
    for (const [index, upload] of uploads.entries()) {
      if (job.signal.aborted) return
      const progress = translateKey('common.upload_progress', index + 1, uploads.length)
      const added = await send(upload, job, progress)
      if (added) block.files.push(added)
      else if (!job.signal.aborted) failed.push(upload)
    }
  })
  if (!failed.length || block.bill.session.ended) return
  const names = failed.map(({ file }) => file.name).join(', ')
  const question = translateKey('common.upload_failed_again', names)
  if ((await showConfirmDialog(question)) === 'yes') await uploadFiles(block, failed)
}

async function send({ file, create }: Upload, { signal, showProgress }: Job, progress: string) {
  const attachment = create()
  const onProgress = (sent: number, size: number) => showProgress(sent / size, progress)
  try {
    const uploaded = await uploadFile(file, attachment.uploadKind, { signal, onProgress })
    if (!uploaded) return undefined
    attachment.editState = 'added'
    attachment.applyUploadResult(uploaded)
    return attachment
  } catch (error) {
    debugLog('upload: ', error)
    return undefined
  }
}
