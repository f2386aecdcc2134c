import { roundToPrecision } from '@/core/decimals'
import { translateKey } from '@/core/translations'
import { parseNumberText } from '../fields/numbers'

const largestNumber = 999_999_999

/** Message for a value that is missing, false, or an empty text, list or map. */
export function validateRequired(value: unknown) {
  return isMissing(value) ? translateKey('common.field_required') : undefined
}

/** Message for a text that is no number of the size that the server keeps; an empty one passes. */
export function checkNumberText(text: string) {
  if (!text) return undefined
  const fits = Math.abs(parseNumberText(text) ?? NaN) <= largestNumber
  return fits ? undefined : translateKey('common.number_required')
}

/** Message for a number with more decimals than that, zeros at the end apart. */
export function checkDecimalScale(text: string, decimals: number) {
  const value = parseNumberText(text)
  if (value === undefined || roundToPrecision(value, decimals) === value) return undefined
  return translateKey('common.number_scale', decimals)
}

/** Message for a text that is not one or more addresses, separated by "," or ";"; an empty one passes. */
export function validateEmailList(text: string) {
  const isAddress = (part: string) => /^[^\s@]+@[^\s@.]+(\.[^\s@.]+)+$/.test(part.trim())
  return !text || text.split(/[,;]/).every(isAddress)
    ? undefined
    : translateKey('common.mail_invalid')
}

function isMissing(value: unknown) {
  if (value === undefined || value === null || value === false || value === '') return true
  if (Array.isArray(value)) return value.length === 0
  // A date has no keys either, but is a value.
  return Object.getPrototypeOf(value) === Object.prototype && Object.keys(value).length === 0
}
