import { translateKey } from '@/core/translations'
import { showBottomSheetPanel } from '@/ui/dialogs'
import { waitForResult } from '@/ui/overlay/run-operation'
import type { DictionaryDefinition, DictionaryItem } from '../dictionary'
import { dictionaryCache } from '../dictionary-cache'
import { dictionaryKind, type DictionaryTree } from '../dictionary-kinds'
import { pickProductType } from '../product-types'
import { openUserPicker } from '../users'
import type { MemberScope } from '../users/member-scope'
import { DictionaryPicker, type DictionaryPickerOptions } from './dictionary-picker'

export interface DictionarySheetOptions {
  title?: string
  /** The user may also take what he has typed. */
  allowTyping?: boolean
  /** OK also works with nothing chosen. */
  allowEmpty?: boolean
  /** Why there may be nothing to choose from. */
  emptyText?: string
}

/** The scope is for users only, the module for folders of products. */
interface PickOptions
  extends Omit<DictionaryPickerOptions, 'dictionary'>, DictionarySheetOptions, MemberScope {
  moduleId?: number
  /** The entries come with their whole rows. Those that the server searches always do. */
  withRows?: boolean
  /** What is chosen already, as a record keeps it: keys or captions joined by ";". */
  currentSelection?: string
}

type Pick = (
  options: PickOptions & { dictionary: DictionaryDefinition },
) => Promise<readonly DictionaryItem[] | undefined>

const treePicks: Record<DictionaryTree, Pick> = {
  async users({ selection = [], ...options }) {
    const users = selection.map(({ key, value }) => ({ key, text: value }))
    const chosen = await openUserPicker({ ...options, selection: users })
    return chosen?.map(({ key, text }) => ({ key, value: text, filter: '' }))
  },

  async productTypes(options) {
    // In the tree one takes a single folder.
    if (options.multiple) return openDictionaryPicker(options)
    const { dictionary, moduleId } = options
    const type = await pickProductType({ moduleId, atOnce: true })
    if (!type) return undefined
    const item = { key: `${type.productTypeId}`, value: type.typeName, filter: `${type.parentId}` }
    dictionary.addItem(item)
    return [item]
  },
}

/** Lets the user choose entries of any dictionary, for a field or for none; undefined when he did not. */
export async function pickDictionaryItems(
  dictionaryName: string,
  { currentSelection = '', withRows, ...options }: PickOptions = {},
) {
  const known = dictionaryCache().getCachedDictionary(dictionaryName)
  const isHere = known && (known.isFull || !withRows)
  const dictionary = isHere
    ? known
    : await waitForResult(() => loadForPicking(dictionaryName, withRows))
  if (!dictionary) return undefined
  const selection = options.selection ?? dictionary.findSelectedItems(currentSelection)
  const { tree } = dictionaryKind(dictionaryName)
  const pick = tree ? treePicks[tree] : openDictionaryPicker
  return pick({ ...options, dictionary, selection })
}

async function loadForPicking(dictionaryName: string, withRows = false) {
  const dictionary = await dictionaryCache().loadDictionary(dictionaryName, { withRows })
  if (!dictionary) throw new Error(translateKey('common.dictionary_not_found', dictionaryName))
  return dictionary
}

/** The same from the list of a dictionary's entries, whichever it is. */
export async function openDictionaryPicker({
  title,
  allowTyping,
  allowEmpty,
  emptyText,
  ...options
}: DictionaryPickerOptions & DictionarySheetOptions) {
  const { default: sheet } = await import('./DictionarySheet.vue')
  const picker = new DictionaryPicker(options)
  return showBottomSheetPanel<readonly DictionaryItem[]>(
    sheet,
    { picker, title, allowTyping, allowEmpty, emptyText },
    { height: '80%' },
  )
}
