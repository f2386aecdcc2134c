import { defineAsyncComponent } from 'vue'
import { showBottomSheetPanel } from '@/ui/dialogs'

const SelectionSheet = defineAsyncComponent(() => import('./SelectionSheet.vue'))
const OptionSheet = defineAsyncComponent(() => import('./OptionSheet.vue'))

/** One entry of a list to choose from. */
export interface PickOption {
  key: string
  text: string
  /** Can be seen but not chosen. */
  disabled?: boolean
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

interface SingleSelectionOptions extends SelectionSheetOptions {
  multiSelect?: false
  /** A text that is not in the list can be typed; it comes back without a key. */
  allowTyping?: boolean
}

/** Lets the user choose from a list of any length; the answer is undefined when nothing was chosen. */
export function openSelectionSheet(
  items: readonly PickOption[],
  options: SelectionSheetOptions & { multiSelect: true },
): Promise<PickOption[] | undefined>
export function openSelectionSheet(
  items: readonly PickOption[],
  options?: SingleSelectionOptions,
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

/** The same for plain texts. */
export async function showOptionPickerSheet(
  texts: readonly string[],
  options?: Omit<SingleSelectionOptions, 'initialKeys'>,
) {
  const items = texts.map((text) => ({ key: text, text }))
  return (await openSelectionSheet(items, { searchable: true, ...options }))?.text
}

export interface SheetOption {
  text: string
  icon?: string
  action?: () => void
  /** Marks what cannot be undone. */
  dangerous?: boolean
}

/** Offers a few actions under a title. The sheet closes before the chosen one runs. */
export async function showOptionSheet(title: string, options: readonly SheetOption[]) {
  const chosen = await showBottomSheetPanel<SheetOption>(OptionSheet, { title, options })
  chosen?.action?.()
}
