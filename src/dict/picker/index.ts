import { showBottomSheetPanel } from '@/ui/dialogs'
import type { DictionaryItem } from '../dictionary'
import { dictionaryCache } from '../dictionary-cache'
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

/** Lets the user choose entries of a dictionary; undefined when he did not. */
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

/** The same for a dictionary that need not be loaded yet. One that the server lacks is not offered. */
export async function pickDictionaryItems(
  dictionaryName: string,
  options: Omit<DictionaryPickerOptions, 'dictionary'> & DictionarySheetOptions = {},
) {
  const dictionary = await dictionaryCache.loadDictionary(dictionaryName)
  return dictionary && openDictionaryPicker({ dictionary, ...options })
}
