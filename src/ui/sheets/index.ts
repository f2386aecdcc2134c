import { defineAsyncComponent } from 'vue'
import { showBottomSheetPanel } from '@/ui/dialogs'

const SelectionSheet = defineAsyncComponent(() => import('./SelectionSheet.vue'))
const OptionSheet = defineAsyncComponent(() => import('./OptionSheet.vue'))

/** One entry of a list to choose from. */
export interface PickOption {
  key: string
  text: string
  extra?: Record<string, unknown>
}

export interface SelectionSheetOptions {
  title?: string
  /** Keys of what is chosen at first, joined by ";". */
  initialKeys?: string
  searchable?: boolean
  /** Several items can be chosen. */
  multiSelect?: boolean
  /** The one item is handed back by OK, not by the tap that chooses it. */
  confirmSingle?: boolean
  /** OK also works with nothing chosen. */
  allowEmpty?: boolean
}

/** Lets the user choose from a list of any length; the answer is undefined when nothing was chosen. */
export function openSelectionSheet(
  items: readonly PickOption[],
  options: SelectionSheetOptions & { multiSelect: true },
): Promise<PickOption[] | undefined>
export function openSelectionSheet(
  items: readonly PickOption[],
  options?: SelectionSheetOptions & { multiSelect?: false },
): Promise<PickOption | undefined>
export function openSelectionSheet(
  items: readonly PickOption[],
  options: SelectionSheetOptions = {},
) {
  return showBottomSheetPanel<PickOption | PickOption[]>(
    SelectionSheet,
    { items, ...options },
    { height: '80%' },
  )
}

export interface SheetOption {
  text: string
  action?: () => void
  /** Marks what cannot be undone. */
  dangerous?: boolean
}

/** Offers a few actions under a title. The sheet closes before the chosen one runs. */
export async function showOptionSheet(title: string, options: readonly SheetOption[]) {
  const chosen = await showBottomSheetPanel<SheetOption>(OptionSheet, { title, options })
  chosen?.action?.()
}
