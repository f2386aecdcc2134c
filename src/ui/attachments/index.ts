import { defineAsyncComponent } from 'vue'
import { RequestError } from '@/core/requests'
import type { ShownPicture } from '@/core/transfers/files'
import { translateKey } from '@/core/translations'
import { pickFiles } from '@/platform/pickers'
import { showBottomSheetPanel } from '@/ui/dialogs'
import { showErrorToast, showLoading } from '@/ui/overlay'
import { pages } from '@/ui/page-stack/pages'
import { showOptionSheet } from '@/ui/sheets'
import type { AttachmentFile } from './attachment-file'
import { closeProgress } from './progress'

const AttachmentPreviewSheet = defineAsyncComponent(() => import('./AttachmentPreviewSheet.vue'))

/** A place that files can come from besides the device. */
export interface AttachmentSourceOption {
  title: string
  chooseFiles(): Promise<File[] | undefined>
}

export interface AttachmentSourceOptions {
  /**
   * Gets one file after the other, while the overlay tells that they are uploaded. Answering false, it takes the overlay
   * over.
   */
  onEachFile(file: File, total: number, index: number): unknown
  allowMultiple?: boolean
  imagesOnly?: boolean
  extraOption?: AttachmentSourceOption
}

/** Offers to take a photo and to choose pictures or files. */
export function showAttachmentSourceSheet(options: AttachmentSourceOptions) {
  const { allowMultiple: multiple, imagesOnly, extraOption, onEachFile } = options
  const source = (title: string, chooseFiles: AttachmentSourceOption['chooseFiles']) => ({
    text: title,
    action: () => handOver(chooseFiles, onEachFile),
  })
  const deviceSource = (key: string, picker: Parameters<typeof pickFiles>[0]) =>
    source(translateKey(key), async () => {
      const files = await pickFiles(picker)
      const text = translateKey('common.uploading_wait')
      if (files.length) showLoading({ text, closeOnTap: false })
      return files
    })
  return showOptionSheet(
    translateKey(imagesOnly ? 'common.attachment_image' : 'common.attachment_file'),
    [
      deviceSource('common.camera', { camera: true }),
      deviceSource('common.photo', { accept: 'image/*', multiple }),
      ...(imagesOnly ? [] : [deviceSource('common.file', { multiple })]),
      ...(extraOption ? [source(extraOption.title, extraOption.chooseFiles)] : []),
    ],
  )
}

async function handOver(
  chooseFiles: AttachmentSourceOption['chooseFiles'],
  onEachFile: AttachmentSourceOptions['onEachFile'],
) {
  let finished = true
  try {
    const files = (await chooseFiles()) ?? []
    for (const [index, file] of files.entries()) {
      if ((await onEachFile(file, files.length, index)) === false) finished = false
    }
  } catch (error) {
    if (!(error instanceof RequestError)) throw error
    if (!error.cancelled) showErrorToast(error.message)
  } finally {
    if (finished) closeProgress()
  }
}

/** Tells about a file, opens it and shares it. A swipe leads to the others of its list. */
export function showAttachmentPreviewSheet(
  attachment: AttachmentFile,
  attachments: readonly AttachmentFile[] = [attachment],
) {
  return showBottomSheetPanel(AttachmentPreviewSheet, { attachment, attachments })
}

export interface ImageGalleryArgs {
  pictures: readonly ShownPicture[]
  index: number
}

/** Shows pictures on the whole screen, one at a time. */
export function showImageGallery(pictures: readonly ShownPicture[], index = 0) {
  return pages.push('/image-gallery', { pictures, index } satisfies ImageGalleryArgs)
}
