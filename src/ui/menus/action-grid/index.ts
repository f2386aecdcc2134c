import { showBottomSheetPanel } from '@/ui/dialogs'
import type { ActionMenuEntry } from '../action-menu'

/** Offers further actions in a sheet, which closes before the chosen one runs. */
export async function showActionGrid(actions: readonly ActionMenuEntry[]) {
  const { default: grid } = await import('./ActionGrid.vue')
  const chosen = await showBottomSheetPanel<ActionMenuEntry>(grid, { actions })
  chosen?.action?.()
}
