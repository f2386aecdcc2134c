import { defineAsyncComponent } from 'vue'
import { showBottomSheetPanel } from '@/ui/dialogs'
import type { ActionMenuEntry } from '../action-menu'

const ActionGrid = defineAsyncComponent(() => import('./ActionGrid.vue'))

/** Offers further actions in a sheet, which closes before the chosen one runs. */
export async function showActionGrid(actions: readonly ActionMenuEntry[]) {
  const chosen = await showBottomSheetPanel<ActionMenuEntry>(ActionGrid, { actions })
  chosen?.action?.()
}
