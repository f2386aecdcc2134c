import { textOf } from '@/core/json'
import { convertFieldValue } from '@/forms/fields/convert'
import type { FormField } from '@/forms/record/form-field'

/**
 * Gives a field what follows from other records. What is right already stays, and counts as no change; nor does what has
 * come back to where it was.
 */
export function setWorkedOutValue(field: FormField, value: unknown) {
  const { definition } = field
  const converted = convertFieldValue(definition, value)
  const isSame = (other: unknown) =>
    textOf(convertFieldValue(definition, other)) === textOf(converted)
  if (isSame(field.value)) return
  if (isSame(field.loadedValue)) field.setFieldValue(converted)
  else field.setFormFieldValue(converted)
}
