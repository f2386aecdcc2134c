/*
 * Fills a block's list of files and sends the new ones that the user chooses. Chosen files go one
 * after another through a job, and each that arrives becomes an attachment marked 'added' in
 * `block.files`. That mark is what keeps it in the list when the server's files are loaded later.
 */
import { debugLog } from '@/core/log'
import { uploadFile } from '@/core/transfers'
import { translateKey } from '@/core/translations'
import { showAttachmentSourceSheet } from '@/ui/attachments'
import { AttachmentFile } from '@/ui/attachments/attachment-file'
import { showConfirmDialog } from '@/ui/dialogs'
import { runJob, type Job } from '@/ui/overlay/job'
import { loadBlockFiles } from '../common-blocks/block-files'
import type { BillBlock } from '../model/bill'

/** Gets what the server has; what the user has added meanwhile stays. */
export async function loadFiles(block: BillBlock) {
  const stored = block.bill.id > 0 ? await loadBlockFiles(block) : []
  // A stored file that the block holds already keeps its present object, so what has been set on
  // it isn't lost.
  const known = new Map(block.files.map((file) => [file.id ?? file.guid, file]))
  const kept = stored.map((file) => known.get(file.id ?? file.guid) ?? file)
  const added = block.files.filter(({ editState }) => editState === 'added')
  // The array is refilled in place, so whoever holds it sees the new list. What is neither stored
  // nor 'added' drops out.
  block.files.splice(0, Infinity, ...kept, ...added)
}

/** Lets the user choose files. */
export async function addFiles(block: BillBlock) {
  const files: File[] = []
  await showAttachmentSourceSheet({
    allowMultiple: true,
    imagesOnly: block.kind.look === 'pictures',
    onEachFile(file, total) {
      files.push(file)
      // The files come one by one, so sending waits for the last: with `total` 3, the third call
      // starts it.
      if (files.length === total) void uploadFiles(block, files)
    },
  })
}

/** One that fails keeps none of the others from being added, and can be sent again. */
export async function uploadFiles(block: BillBlock, files: readonly File[]) {
  const failed: File[] = []
  await runJob(translateKey('common.uploading_wait'), async (job) => {
    for (const [index, file] of files.entries()) {
      // Stopping ends the loop, but what has been sent by then stays in the block.
      if (job.signal.aborted) return
      const added = await upload(block, file, job, { total: files.length, index })
      // `upload` answers undefined for a failure and for a stop alike; only a failure may lead to
      // the question below.
      if (added) block.files.push(added)
      else if (!job.signal.aborted) failed.push(file)
    }
  })
  if (!failed.length) return
  const names = failed.map(({ name }) => name).join(', ')
  const question = translateKey('common.upload_failed_again', names)
  // Only the failed ones go again: if 2 of 5 fail, the next round counts to 2.
  if ((await showConfirmDialog(question)) === 'yes') await uploadFiles(block, failed)
}

async function upload(
  { kind, catalog_id }: BillBlock,
  file: File,
  { signal, showProgress }: Job,
  { total, index }: { total: number; index: number },
) {
  const attachment = new AttachmentFile(kind.look === 'files' ? 'file' : 'picture', { catalog_id })
  const text = translateKey('common.upload_progress', index + 1, total)
  const onProgress = (sent: number, size: number) => showProgress(sent / size, text)
  try {
    const uploaded = await uploadFile(file, attachment.uploadKind, { signal, onProgress })
    if (!uploaded) return undefined
    attachment.applyUploadResult(uploaded)
    attachment.editState = 'added'
    return attachment
  } catch (error) {
    debugLog('upload: ', error)
    return undefined
  }
}
