import { roundToPrecision } from '@/core/decimals'
import {
  formatDateText,
  formatDateTimeText,
  formatTimeText,
  parseDateTimeValue,
} from '@/core/dates'
import { textOf } from '@/core/json'
import { debugLog } from '@/core/log'
import type { FieldDefinition } from './definition'
import { parseNumberText, readStoredNumber } from './numbers'
import type { FieldValue } from './types'

type ValueKind = Pick<
  FieldDefinition,
  'field_name' | 'fieldType' | 'editorType' | 'isFromDictionary' | 'precision'
>

type DateKind = Pick<FieldDefinition, 'editorType'>

/** Dates up to here stand for none. */
const earliestDate = new Date(1900, 0, 1)

const flagTexts: Partial<Record<string, string>> = { true: '1', false: '0' }

/** A flag as fields keep it; any other text stays. */
export const readFlag = (text: string) => flagTexts[text.toLowerCase()] ?? text

/** What the server gets of a column for flags. Some hold a status there or the key of a choice, which stays. */
export const toSavedFlag = (value: unknown) => readFlag(textOf(value)) || '0'

/** What a field keeps of a text that is being typed. */
export function readTypedText(field: ValueKind, text: string): FieldValue {
  const isNumber = field.fieldType === 'ftInt' || field.fieldType === 'ftFloat'
  const isTyped = isNumber && !field.isFromDictionary
  // Keyboards add blanks. Those in front of several lines are meant, and so are those that stand alone.
  const trimmed = text.trim()
  const typed = (trimmed.includes('\n') ? text.trimEnd() : trimmed) || text
  return convertFieldValue(field, isTyped ? parseNumberText(text) : typed)
}

/** What a field keeps of a value that it is given. */
export function convertFieldValue(field: ValueKind, value: unknown): FieldValue {
  const loaded = readFieldValue(field, value)
  if (field.isFromDictionary || loaded === undefined) return loaded
  if (field.fieldType === 'ftDateTime') return formatFieldDateValue(field, loaded)
  if (typeof loaded !== 'number') return loaded
  return field.fieldType === 'ftFloat'
    ? roundAmount(field, loaded)
    : // What is a whole number but for its last bits stays one.
      Math.trunc(roundToPrecision(loaded, 6))
}

/** Where nobody has said how many decimals it may have, it keeps all that people write. */
export function roundAmount({ precision }: Pick<ValueKind, 'precision'>, amount: number) {
  if (precision) return roundToPrecision(amount, precision)
  if (Number.isInteger(amount)) return amount
  // What binary arithmetic adds to a large amount stands in its sixteenth digit.
  return Number(roundToPrecision(amount, 10).toPrecision(15))
}

/** Long tables are full of such days. Every month has them: no calendar is needed to tell that they are right. */
const usualDay = /^(?:19[1-9]\d|20\d\d)-(?:0[1-9]|1[0-2])-(?:0[1-9]|1\d|2[0-8]) 00:00:00$/

/** A value of a record in the field's type, with nothing lost: neither decimals nor the time of a date. */
export function readFieldValue(field: ValueKind, value: unknown): FieldValue {
  if (value instanceof Uint8Array) return value
  const text = value instanceof Date ? formatDateTimeText(value) : plainText(value)
  if (text === '') return undefined
  if (field.isFromDictionary) {
    return typeof value === 'boolean' || field.fieldType === 'ftInt' ? readFlag(text) : text
  }
  switch (field.fieldType) {
    case 'ftBool':
      return readFlag(text)
    case 'ftFloat':
    case 'ftInt':
      // Some servers send flags that stand in such columns as true and false.
      return readNumber(field, readFlag(text))
    case 'ftDateTime':
      return usualDay.test(text) || parseFieldDate(field, text) ? text : undefined
    default:
      return text
  }
}

/** What a text without a zone says, is so: where clocks go on at midnight, a `Date` would say one o'clock. */
const plainMoment = /^(\d{4}-\d\d-\d\d)(?:[ T](\d\d:\d\d:\d\d)(?:\.\d+)?)?$/

/** A date or time in the field's pattern; empty for what stands for none. */
export function formatFieldDateValue(field: DateKind, value: unknown): string {
  const date = parseFieldDate(field, value)
  if (!date) return ''
  const plain = typeof value === 'string' ? plainMoment.exec(value) : null
  const [, day, time = '00:00:00'] = plain ?? ['', formatDateText(date), formatTimeText(date)]
  if (field.editorType === 'etDate') return day ?? ''
  return field.editorType === 'etTime' ? time : `${day} ${time}`
}

const dayWithTime = /^\d{4}-\d\d-\d\d(?:[ T]\d\d:\d\d:\d\d)?/

function parseFieldDate({ editorType }: DateKind, value: unknown): Date | undefined {
  let text = value
  if (typeof value === 'string') {
    // A day is a day, whatever zone stands behind its time.
    if (editorType === 'etDate') text = dayWithTime.exec(value)?.[0] ?? value
    if (editorType === 'etTime' && /^\d\d:/.test(value)) text = `2000-01-01 ${value}`
  }
  const date = parseDateTimeValue(text)
  return date && date > earliestDate ? date : undefined
}

function readNumber({ field_name }: ValueKind, text: string): FieldValue {
  const number = readStoredNumber(text)
  if (number === undefined) {
    debugLog(`${field_name}: `, text, ' is no number')
    return 0
  }
  // A longer one, such as the id of a record, would lose its last digits.
  return Number.isInteger(number) && !Number.isSafeInteger(number) ? text : number
}

function plainText(value: unknown) {
  if (typeof value === 'string') return value
  return typeof value === 'bigint' ? value.toString() : textOf(value)
}
