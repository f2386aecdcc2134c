/*
 * Sends files to the server and adds the attachments that come of them to the part. `addFiles`
 * pairs each chosen file with the same creator and hands them to `uploadFiles`, which callers that
 * already have files can use directly.
 */
import { uploadFile } from '@/core/transfers/uploads'
import { chooseFiles } from '@/ui/attachments'
import { sendFiles } from '@/ui/attachments/send-files'
import type { BillFile } from '../model/bill-file'
import type { BillBlock } from '../model/bill-block'

/** What a file becomes that has reached the server. */
type NewFile = () => BillFile

/** Lets the user choose what is then sent to the server. */
export async function addFiles(block: BillBlock, create: NewFile, { single = false } = {}) {
  const files = await chooseFiles({ multiple: !single, imagesOnly: block.type.fileKind !== 'file' })
  await uploadFiles(
    block,
    files.map((file) => ({ file, create })),
  )
}

export async function uploadFiles(
  block: BillBlock,
  uploads: readonly { file: File; create: NewFile }[],
) {
  // Keyed by the File object, not its name: two files called a.pdf stay apart, while one object
  // given twice is sent once, with the creator given last.
  const creators = new Map(uploads.map(({ file, create }) => [file, create]))
  const added = await sendFiles([...creators.keys()], async (file, options) => {
    const attachment = creators.get(file)?.()
    const uploaded = attachment && (await uploadFile(file, attachment.uploadKind, options))
    // Without an upload result the attachment is dropped here, before anything is applied to it.
    if (!uploaded) return undefined
    attachment.applyUploadResult(uploaded)
    return attachment
  })
  block.files.push(...added)
}
