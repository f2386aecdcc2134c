import { showBottomSheetPanel } from '@/ui/dialogs'

/** For a text that a page has no room for. */
export async function showFullText(title: string, text: string) {
  const { default: sheet } = await import('./FullTextSheet.vue')
  await showBottomSheetPanel(sheet, { title, text })
}
