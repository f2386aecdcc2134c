import type { FormField } from '@/forms/record/form-field'

/** What stood in a field before the app wrote its own number there. */
const replaced = new WeakMap<FormField, { before: number; after: number }>()

const numberIn = ({ value }: FormField) => Number(value) || 0

/**
 * What stood in fields before the app changed them by itself, so that half a number that somebody types takes nothing
 * away for good. Once anybody else has changed one of them, it is what stands there now.
 */
export function numbersBefore(fields: readonly FormField[]) {
  const isUntouched = fields.every((field) => replaced.get(field)?.after === numberIn(field))
  return fields.map(
    (field) => (isUntouched ? replaced.get(field)?.before : undefined) ?? numberIn(field),
  )
}

/** Changes fields by the app's own reckoning. */
export function replaceNumbers(fields: readonly FormField[], numbers: readonly number[]) {
  const before = numbersBefore(fields)
  for (const [index, field] of fields.entries()) {
    const now = numberIn(field)
    const number = numbers[index] ?? now
    if (number !== now) field.setFormFieldValue(number)
    replaced.set(field, { before: before[index] ?? now, after: numberIn(field) })
  }
}
