import { textOf as plainText } from '@/core/json'
import type { DictionaryItem } from '@/dict/dictionary'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { MissingEntriesError, readNumber, textOf, type FormulaValue } from '../language/values'
import { fullTexts } from './texts'

/** Some only the server can search. */
function itemsOf(name: string) {
  const dictionary = dictionaryCache().getCachedDictionary(name)
  if (!dictionary?.isFull || dictionary.usesSystemNumbers) throw new MissingEntriesError(name)
  return dictionary.items
}

const indexes = new WeakMap<readonly DictionaryItem[], Map<string, DictionaryItem>>()

/** Fields stand for their captions in a formula, and so an entry is also found by its caption. */
function findItem(items: readonly DictionaryItem[], key: string) {
  let index = indexes.get(items)
  if (!index) {
    // What is put in last counts: the keys before the captions, and the first of equal ones.
    const reversed = items.toReversed()
    index = new Map([
      ...reversed.map((item) => [item.value.toLowerCase(), item] as const),
      ...reversed.map((item) => [item.key.toLowerCase(), item] as const),
    ])
    indexes.set(items, index)
  }
  return index.get(key.toLowerCase())
}

function columnOf(item: DictionaryItem | undefined, column: string) {
  return item?.extra?.[column.toLowerCase()]
}

function toFormulaValue(value: unknown): FormulaValue {
  if (typeof value === 'boolean') return value
  if (typeof value !== 'number') return plainText(value)
  return Number.isInteger(value) ? BigInt(value) : value
}

export const lookupFunctions = {
  GETDICTVALUE(dictionary: FormulaValue, key: FormulaValue, column: FormulaValue) {
    const [name, wanted, field] = fullTexts(dictionary, key, column) ?? []
    if (!name || !wanted || !field) return ''
    return toFormulaValue(columnOf(findItem(itemsOf(name), wanted), field))
  },
  /** In the order of the dictionary. */
  GETMULTIDICTVALUE(
    dictionary: FormulaValue,
    keys: FormulaValue,
    column: FormulaValue,
    separator: FormulaValue,
  ) {
    const [name, wanted, field, between] = fullTexts(dictionary, keys, column, separator) ?? []
    if (!name || !wanted || !field) return ''
    const items = itemsOf(name)
    const found = new Set(wanted.split(';').map((key) => findItem(items, key)))
    const chosen = items.filter((item) => found.has(item))
    const values = chosen.map((item) => plainText(columnOf(item, field)))
    return values.filter(Boolean).join(between)
  },
}

/** A system option; its own number where the options are not at hand. */
export function readCachedOption(option: FormulaValue) {
  if (option === null) return 0n
  const options = dictionaryCache().getCachedDictionary('DictSysOption')
  const key = textOf(option)
  const text = options?.savesKeys ? (options.getDictionaryValueByKey(key) ?? '0') : key
  const value = readNumber(text)
  return typeof value === 'bigint' ? value : 0n
}
