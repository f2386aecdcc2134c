import { defineAsyncComponent } from 'vue'
import { reasonOf } from '@/core/text'
import { toCommonPicture, type ShownPicture } from '@/core/transfers/pictures'
import { translateKey } from '@/core/translations'
import { isCameraRefused, mostPictures, pickFiles } from '@/platform/pickers'
import { showBottomSheetPanel } from '@/ui/dialogs'
import { showWarningToast } from '@/ui/overlay'
import { pages } from '@/ui/page-stack/pages'
import { showOptionSheet } from '@/ui/sheets'
import type { AttachmentFile } from './attachment-file'

const AttachmentPreviewSheet = defineAsyncComponent(() => import('./AttachmentPreviewSheet.vue'))

interface FileSourceOptions {
  multiple?: boolean
  imagesOnly?: boolean
  /** A place that files can come from besides the device. */
  extraSource?: { title: string; choose(): Promise<File[] | undefined> }
}

/** Lets the user take a photo or choose pictures or files; none when he doesn't. */
export async function chooseFiles({ multiple, imagesOnly, extraSource }: FileSourceOptions = {}) {
  let chosen: Promise<File[] | undefined> | undefined
  const source = (text: string, choose: () => Promise<File[] | undefined>) => ({
    text,
    action: () => void (chosen = choose()),
  })
  await showOptionSheet(
    translateKey(imagesOnly ? 'common.attachment_image' : 'common.attachment_file'),
    [
      source(translateKey('common.camera'), takePicture),
      source(translateKey('common.photo'), () => pickPhotos(multiple)),
      ...(imagesOnly ? [] : [source(translateKey('common.file'), () => pickFiles({ multiple }))]),
      ...(extraSource ? [source(extraSource.title, () => extraSource.choose())] : []),
    ],
  )
  const files = (await chosen) ?? []
  return imagesOnly ? [...(await takeVisible(files)).values()] : files
}

/** Lets the user take a picture; none when he doesn't. */
export async function takePicture() {
  const pictures = await pickFiles({ camera: true })
  if (!pictures.length && (await isCameraRefused())) {
    showWarningToast(translateKey('scan.camera_refused'))
  }
  return pictures
}

export async function pickPictures(multiple = false) {
  return [...(await takeVisible(await pickPhotos(multiple))).values()]
}

/** The pictures as everybody can see them, by what they were made of. The others are left out, and the user hears of it. */
export async function takeVisible(pictures: readonly File[]) {
  const refused: string[] = []
  const reasons = new Set<string>()
  const visible = await Promise.all(
    pictures.map(async (picture): Promise<[File, File][]> => {
      try {
        return [[picture, await toCommonPicture(picture)]]
      } catch (error) {
        refused.push(picture.name)
        reasons.add(reasonOf(error))
        return []
      }
    }),
  )
  if (refused.length) showWarningToast([refused.join(', '), ...reasons].join('\n'))
  return new Map(visible.flat())
}

async function pickPhotos(multiple = false) {
  const pictures = await pickFiles({ accept: 'image/*', multiple })
  if (pictures.length <= mostPictures) return pictures
  showWarningToast(translateKey('common.too_many_pictures', mostPictures))
  return []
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
