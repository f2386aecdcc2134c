import { textOf } from '@/core/json'
import { toSavedFlag } from '@/forms/fields/convert'
import type { FieldValue } from '@/forms/fields/types'
import type { FormField } from '@/forms/record/form-field'
import { toBase64 } from '@/platform/streams/base64'

/** The keys of several chosen entries go as text, and so does an id with more digits than a number has. */
function numberOrKeys(value: FieldValue) {
  // Some servers put a separator behind the last one.
  const text = typeof value === 'string' ? value.replace(/[;,]+$/, '') : ''
  const isKeys = /^-?\d+([;,]-?\d+)*$/.test(text)
  return isKeys && !Number.isSafeInteger(Number(text)) ? text : Number(text || value) || 0
}

/** What the server takes for the value of an ordinary field. */
export function getFieldTypedValue({ fieldType, value }: FormField) {
  switch (fieldType) {
    case 'ftInt':
    case 'ftFloat':
      return numberOrKeys(value)
    case 'ftDateTime':
      return textOf(value) || null
    case 'ftBool':
      return toSavedFlag(value)
    default:
      return value instanceof Uint8Array ? toBase64(value) : textOf(value)
  }
}

/** The fields that a company has added hold texts, whatever their types. */
export function toCustomField({ field_name: name, fieldType, value, assigned }: FormField) {
  if (value instanceof Uint8Array && value.length) return { name, value: toBase64(value) }
  if (fieldType === 'ftBool' && value !== undefined) return { name, value: toSavedFlag(value) }
  // A picture that was removed is an empty text, one that never was is null.
  return { name, value: textOf(value) || (fieldType === 'ftImage' && !assigned ? null : '') }
}

/** The same in tables where one that was emptied is null, and no empty text. */
export const toFilledField = (field: FormField) =>
  field.value === undefined ? { name: field.field_name, value: null } : toCustomField(field)
