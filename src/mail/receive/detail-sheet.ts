import { showBottomSheetPanel } from '@/ui/dialogs'
import type { ProgressLine } from './mail-receiving'
import ReceiveDetailSheet from './ReceiveDetailSheet.vue'

/** Shows what has happened while mail was received; ends when the user has closed it. */
export function showMailReceiveDetailSheet(lines: readonly ProgressLine[]) {
  const options = { maxHeight: 'calc(100% - 100px)' }
  return showBottomSheetPanel(ReceiveDetailSheet, { lines: [...lines] }, options)
}
