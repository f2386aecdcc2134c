import { roundToPrecision } from '@/core/decimals'
import { textOf } from '@/core/json'
import { equalsIgnoringCase } from '@/core/text'
import { splitMultiValue } from '@/dict/dictionary'
import { dictionaryCache, isSearchedByServer } from '@/dict/dictionary-cache'
import { lookupExchangeRate } from './exchange-rates'
import { MissingEntriesError, readNumber, unfit, type FormulaValue } from './language/values'
import type { FormulaField, FormulaFieldDefinition } from './page'

/** A field of a row, or of no row: then it has no value. */
export type ReadableField = FormulaFieldDefinition & Partial<Pick<FormulaField, 'value' | 'text'>>

/** What a field means in a formula: the number or the text that a user reads. */
export function renderFieldValue(field: ReadableField, value: unknown = field.value): FormulaValue {
  switch (field.fieldType) {
    case 'ftFloat': {
      const number = typeof value === 'number' ? value : Number(readNumber(textOf(value)) ?? 0)
      if (field.precision) return roundToPrecision(number, field.precision)
      return Number.isInteger(number) ? BigInt(number) : number
    }
    case 'ftInt':
      // Formulas ask for 0 where nothing is chosen.
      return keptKeysOf(field) ? field.text || '0' : readInteger(value)
    case 'ftBool':
      return textOf(value) || (field.isFromDictionary ? '' : '0')
    case 'ftDateTime':
      // Without a time of the day, a time is no date.
      if (field.editorType === 'etTime') return ''
      return field.text || '1900-01-01'
    default:
      return field.isFromDictionary ? (field.text ?? '') : textOf(value)
  }
}

/** What to look for in a dictionary: the key in the field's own, for two entries can be called the same. */
export function renderWantedEntry(field: ReadableField, dictionary: FormulaValue): FormulaValue {
  const own = keptKeysOf(field)
  const isOwn = own && equalsIgnoringCase(own.dict_name, textOf(dictionary))
  return (isOwn && own.findEntry(textOf(field.value))?.key) || renderFieldValue(field)
}

function readInteger(value: unknown): bigint {
  if (Number.isSafeInteger(value)) return BigInt(Number(value))
  const number = readNumber(textOf(value))
  return typeof number === 'bigint' ? number : 0n
}

/** An empty date counts as the first day of 1900, and what lies some years from it is none either. */
const earliestDate = new Date(1910, 0, 1)

/** Gives a field what a formula has found, a caption as its key. */
export function toStoredValue(field: FormulaField, value: FormulaValue): unknown {
  if (typeof value === 'number' && !Number.isFinite(value)) throw unfit(field.field_name, value)
  if (value instanceof Date && value < earliestDate) return null
  const dictionary = keptKeysOf(field)
  if (!dictionary || value === null) return value
  if (typeof value !== 'string') throw unfit(field.field_name, value)
  const captions = field.editorType === 'etDictMulti' ? splitMultiValue(value) : [value]
  const keys = captions.flatMap((caption) => dictionary.getDictionaryKeyByValue(caption) ?? [])
  // The server may know more than the device holds.
  const isPart = !dictionary.items.length || isSearchedByServer(dictionary)
  if (value && isPart && keys.length < captions.length) {
    throw new MissingEntriesError(field.dict_name)
  }
  return keys.join(';')
}

/** The dictionary of a field that keeps its keys and shows their captions. */
function keptKeysOf({ dict_name, isFromDictionary }: FormulaFieldDefinition) {
  const dictionary = isFromDictionary ? dictionaryCache().getCachedDictionary(dict_name) : undefined
  return dictionary?.savesKeys ? dictionary : undefined
}

export function isCurrency({ dict_name }: FormulaFieldDefinition) {
  return !!dict_name && equalsIgnoringCase(dict_name, 'DictCurrency')
}

/** How much the local currency one unit of a field's currency is worth. */
export function exchangeRateOf(field: ReadableField): number {
  const key = dictionaryCache()
    .getCachedDictionary(field.dict_name)
    ?.getDictionaryKeyByValue(field.text ?? '')
  return lookupExchangeRate(key ?? textOf(field.value), '1')
}
