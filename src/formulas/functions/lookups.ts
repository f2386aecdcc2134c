import { textOf as plainText } from '@/core/json'
import type { DictionaryItem } from '@/dict/dictionary'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { readNumber, textOf, type FormulaValue } from '../language/values'
import { fullTexts } from './texts'

const indexes = new WeakMap<readonly DictionaryItem[], Map<string, DictionaryItem>>()

/** The entries of a dictionary by their keys in lower case; the first of equal keys counts. */
function entriesOf(dictionary: string) {
  const items = dictionaryCache.getCachedDictionary(dictionary)?.items ?? []
  const known = indexes.get(items)
  if (known) return known
  const index = new Map(items.toReversed().map((item) => [item.key.toLowerCase(), item]))
  indexes.set(items, index)
  return index
}

function columnOf(item: DictionaryItem | undefined, column: string) {
  return plainText(item?.extra?.[column.toLowerCase()])
}

/** These look into the dictionaries that are at hand, and find nothing in the others. */
export const lookupFunctions = {
  GETDICTVALUE(dictionary: FormulaValue, key: FormulaValue, column: FormulaValue) {
    const [name, wanted, field] = fullTexts(dictionary, key, column) ?? []
    if (!name || !wanted || !field) return ''
    return columnOf(entriesOf(name).get(wanted.toLowerCase()), field)
  },
  GETMULTIDICTVALUE(...args: [FormulaValue, FormulaValue, FormulaValue, FormulaValue]) {
    const [name, keys, field, separator] = fullTexts(...args) ?? []
    if (!name || !keys || !field || !separator) return ''
    const entries = entriesOf(name)
    const wanted = new Set(keys.toLowerCase().split(';'))
    // In the order of the dictionary.
    const found = [...entries.values()].toReversed().filter((item) => wanted.has(item.key.toLowerCase()))
    return found.map((item) => columnOf(item, field)).filter(Boolean).join(separator)
  },
}

export function readCachedOption(number: FormulaValue) {
  if (number === null) return 0n
  const options = dictionaryCache.getCachedDictionary('DictSysOption')
  const key = textOf(number)
  const value = readNumber(
    options?.savesKeys ? (options.getDictionaryValueByKey(key) ?? '0') : key,
  )
  return typeof value === 'bigint' ? value : 0n
}
