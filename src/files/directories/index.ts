import { showBottomSheetPanel } from '@/ui/dialogs'
import type { LibraryFile } from '../library-file'

/** Lets the user choose where something goes; only a directory may go to the top of a tree. */
export async function pickTargetDirectory({ forDirectory = false } = {}) {
  const { default: sheet } = await import('./DirectorySheet.vue')
  return showBottomSheetPanel<LibraryFile>(sheet, { forDirectory }, { height: '90%' })
}
