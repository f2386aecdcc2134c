import { debugLog } from '@/core/log'
import { formatFileSize } from '@/core/transfers/file-names'
import { translateKey } from '@/core/translations'
import { showBottomSheetPanel } from '@/ui/dialogs'
import { showErrorToast } from '@/ui/overlay'

/** Larger ones can take more memory than a phone has. */
const MOST_BYTES = 30 * 1024 * 1024

/** Lets the user cut a square out of a picture; undefined when he doesn't, or when it can't be shown. */
export async function cropPicture(picture: File): Promise<File | undefined> {
  if (picture.size > MOST_BYTES) {
    showErrorToast(translateKey('common.picture_too_large', formatFileSize(MOST_BYTES, 0)))
    return undefined
  }
  const image = new Image()
  image.src = URL.createObjectURL(picture)
  try {
    await image.decode()
    const { default: sheet } = await import('./CropSheet.vue')
    const content = await showBottomSheetPanel<Blob>(sheet, { image }, { closeOnOutsideTap: false })
    return content && new File([content], 'avatar.jpg', { type: content.type })
  } catch (error) {
    debugLog('crop: ', error)
    showErrorToast(translateKey('common.file_path_invalid'))
    return undefined
  } finally {
    URL.revokeObjectURL(image.src)
  }
}
