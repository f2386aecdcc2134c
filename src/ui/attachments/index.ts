import { defineAsyncComponent } from 'vue'
import { RequestError } from '@/core/requests'
import type { ShownPicture } from '@/core/transfers/files'
import { translateKey } from '@/core/translations'
import { pickFiles } from '@/platform/pickers'
import { showBottomSheetPanel } from '@/ui/dialogs'
import { showErrorToast, showWarningToast } from '@/ui/overlay'
import { runJob, type Job } from '@/ui/overlay/job'
import { pages } from '@/ui/page-stack/pages'
import { showOptionSheet } from '@/ui/sheets'
import type { AttachmentFile } from './attachment-file'

/** Of the pictures that are chosen at once, no more are taken. */
const mostPictures = 9

const AttachmentPreviewSheet = defineAsyncComponent(() => import('./AttachmentPreviewSheet.vue'))

/** A place that files can come from besides the device. */
export interface AttachmentSourceOption {
  title: string
  chooseFiles(): Promise<File[] | undefined>
}

export interface AttachmentSourceOptions {
  /** Gets one file after the other, as parts of one job. */
  onEachFile(file: File, total: number, index: number, job: Job): unknown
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
    source(translateKey(key), () => pickFiles(picker))
  return showOptionSheet(
    translateKey(imagesOnly ? 'common.attachment_image' : 'common.attachment_file'),
    [
      deviceSource('common.camera', { camera: true }),
      source(translateKey('common.photo'), () => pickPictures(multiple)),
      ...(imagesOnly ? [] : [deviceSource('common.file', { multiple })]),
      ...(extraOption ? [source(extraOption.title, extraOption.chooseFiles)] : []),
    ],
  )
}

export async function pickPictures(multiple = false) {
  const pictures = await pickFiles({ accept: 'image/*', multiple })
  if (pictures.length <= mostPictures) return pictures
  showWarningToast(translateKey('common.too_many_pictures', mostPictures))
  return []
}

/** Gives what the user has chosen to its place, as a job that tells how far it is. */
export async function handOver(
  chooseFiles: AttachmentSourceOption['chooseFiles'],
  onEachFile: AttachmentSourceOptions['onEachFile'],
) {
  try {
    const files = (await chooseFiles()) ?? []
    if (!files.length) return
    await runJob(translateKey('common.uploading_wait'), async (job) => {
      for (const [index, file] of files.entries()) {
        if (!job.signal.aborted) await onEachFile(file, files.length, index, job)
      }
    })
  } catch (error) {
    if (!(error instanceof RequestError)) throw error
    showErrorToast(error.message)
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
