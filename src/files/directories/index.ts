import { showBottomSheetPanel } from '@/ui/dialogs'
import type { LibraryFile } from '../library-file'

/** Lets the user choose where new files go, or what is `moved`; only a directory may go to the top of a tree. */
export async function pickTargetDirectory(moved?: LibraryFile) {
  const { default: sheet } = await import('./DirectorySheet.vue')
  return showBottomSheetPanel<LibraryFile>(sheet, { moved }, { height: '90%' })
}
