import { translateKey } from '@/core/translations'

const smallestInteger = -(2 ** 31)
const largestInteger = 2 ** 31 - 1

/** Message for a value that is missing, false, or an empty text, list or map. */
export function validateRequired(value: unknown) {
  return isMissing(value) ? translateKey('common.field_required') : undefined
}

/** Message for a text that is no whole number of 32 bits; an empty one passes. */
export function validateInteger32(text: string) {
  if (!text) return undefined
  const value = /^\s*[+-]?\d+\s*$/.test(text) ? Number(text) : NaN
  const fits = value >= smallestInteger && value <= largestInteger
  return fits ? undefined : translateKey('common.integer_required')
}

function isMissing(value: unknown) {
  if (value === undefined || value === null || value === false || value === '') return true
  if (Array.isArray(value)) return value.length === 0
  // A date has no keys either, but is a value.
  return Object.getPrototypeOf(value) === Object.prototype && Object.keys(value).length === 0
}
