import { roundToPrecision } from '@/core/decimals'
import { textOf } from '@/core/json'
import { equalsIgnoringCase } from '@/core/text'
import type { DictionaryDefinition } from '@/dict/dictionary'
import { dictionaryCache, isSearchedByServer } from '@/dict/dictionary-cache'
import { readFlag } from '@/forms/fields/convert'
import { lookupExchangeRate } from './exchange-rates'
import { MissingEntriesError, readNumber, unfit, type FormulaValue } from './language/values'
import type { FormulaField, FormulaFieldDefinition } from './page'

/** A field of a row, or of no row: then it has no value. */
export type ReadableField = FormulaFieldDefinition & Partial<FormulaField>

/** What a field means in a formula: the number or the text that a user reads. */
export function renderFieldValue(field: ReadableField, value: unknown = field.value): FormulaValue {
  switch (field.fieldType) {
    case 'ftFloat': {
      const number = typeof value === 'number' ? value : Number(readNumber(textOf(value)) ?? 0)
      if (field.precision) return roundToPrecision(number, field.precision)
      return Number.isInteger(number) ? BigInt(number) : number
    }
    case 'ftInt': {
      const dictionary = keptKeysOf(field)
      if (!dictionary) return readInteger(value)
      // Formulas ask for 0 where nothing is chosen, or for the entry with that key.
      const keys = textOf(value) || '0'
      return dictionary.captionsOf(keys) || keys
    }
    case 'ftBool':
      return readFlag(textOf(value)) || (field.isFromDictionary ? '' : '0')
    case 'ftDateTime':
      // Without a time of the day, a time is no date.
      if (field.editorType === 'etTime') return ''
      return field.text || '1900-01-01'
    default:
      return field.isFromDictionary ? (field.text ?? '') : textOf(value)
  }
}

/** What to look for in a dictionary: the keys in the field's own, for captions can be alike, or the keys of others. */
export function renderWantedEntry(field: ReadableField, dictionary: FormulaValue): FormulaValue {
  const isOwn = equalsIgnoringCase(field.dict_name, textOf(dictionary))
  return (isOwn && chosenKeysOf(field)) || renderFieldValue(field)
}

const chosenKeysOf = ({ selectedItems = [] }: ReadableField) =>
  selectedItems.flatMap(({ key }) => key || []).join(';')

function readInteger(value: unknown): bigint | number {
  if (Number.isSafeInteger(value)) return BigInt(Number(value))
  // Other records can bring more decimals than the form expects.
  return readNumber(textOf(value)) ?? 0n
}

/** An empty date counts as the first day of 1900, and what lies some years from it is none either. */
const earliestDate = new Date(1910, 0, 1)

/** What a choice held when a formula read it. */
export type ReadChoice = Pick<ReadableField, 'dict_name' | 'keepsKeys' | 'value'>

/** Those of a result where the form names none: a quotient may have no end. */
const DECIMALS_OF_RESULTS = 4

/** A small one, such as the volume of a single piece, has as many digits in their place: nothing would be left of it. */
const roundResult = (value: number) =>
  Math.abs(value) < 0.1
    ? Number(value.toPrecision(DECIMALS_OF_RESULTS))
    : roundToPrecision(value, DECIMALS_OF_RESULTS)

/** Gives a field what a formula has found, a caption as its key. `read`: the choice that the formula has it from. */
export function toStoredValue(
  field: FormulaField,
  value: FormulaValue,
  read?: ReadChoice,
): unknown {
  if (typeof value === 'number' && !Number.isFinite(value)) throw unfit(field.field_name, value)
  if (value instanceof Date && value < earliestDate) return null
  // A choice that is only passed on stays the same: others can be called like it, and it need not be known here.
  if (read && isAlike(field, read)) return read.value
  // An exchange rate, or what the field holds already, is only passed on.
  const isWorkedOut = typeof value === 'number' && !read && value !== field.value
  if (isWorkedOut && field.fieldType === 'ftFloat' && !field.precision) return roundResult(value)
  const dictionary = keptKeysOf(field)
  if (!dictionary || value === null) return value
  const text = field.fieldType === 'ftBool' ? readFlag(`${value}`) : value
  if (typeof text !== 'string') throw unfit(field.field_name, value)
  return findKeys(dictionary, text, { isList: field.editorType === 'etDictMulti' })
}

function isAlike(field: FormulaField, { dict_name, keepsKeys }: ReadChoice) {
  return (
    field.isFromDictionary &&
    field.keepsKeys === keepsKeys &&
    equalsIgnoringCase(field.dict_name, dict_name)
  )
}

function findKeys(dictionary: DictionaryDefinition, captions: string, { isList = false }) {
  // Some formulas write a key themselves, such as that of whoever is signed in.
  const findKey = (text: string) =>
    dictionary.getDictionaryKeyByValue(text) ?? dictionary.findEntry(text)?.key
  const isEntry = (text: string) => findKey(text) !== undefined
  const parts = isList ? dictionary.splitEntries(captions, isEntry) : [captions]
  const keys = parts.flatMap((part) => findKey(part) ?? [])
  // The server may know more than the device holds.
  const isPart = !dictionary.items.length || isSearchedByServer(dictionary)
  if (captions && isPart && keys.length < parts.length) {
    throw new MissingEntriesError(dictionary.dict_name)
  }
  return keys.join(';')
}

/** The dictionary of a field that keeps its keys and shows their captions. */
function keptKeysOf(field: ReadableField) {
  const isKept = field.isFromDictionary && field.keepsKeys !== false
  const dictionary = isKept ? dictionaryCache().getCachedDictionary(field.dict_name) : undefined
  return dictionary?.savesKeys ? dictionary : undefined
}

export function isCurrency({ dict_name }: FormulaFieldDefinition) {
  return !!dict_name && equalsIgnoringCase(dict_name, 'DictCurrency')
}

/** How much the local currency one unit of a field's currency is worth. */
export function exchangeRateOf(field: ReadableField): number {
  const chosen = chosenKeysOf(field) || textOf(field.value)
  const currencies = dictionaryCache().getCachedDictionary(field.dict_name)
  // Who types a currency writes its code, such as "USD".
  return lookupExchangeRate(currencies?.getDictionaryKeyByValue(chosen) ?? chosen, '1')
}
