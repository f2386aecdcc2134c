import { isTrue, textOf, type JsonMap } from '@/core/json'
import { getFieldTypedValue } from '@/bills/edit/save/saved-value'
import { toSavedFlag } from '@/forms/fields/convert'
import type { FormField } from '@/forms/record/form-field'
import type { RecordRowModel } from '@/forms/record/record-row-model'

/** What the server takes for the value of a field of a contact, or of what was said to him. */
function contactValue(field: FormField) {
  const { fieldType, value, definition } = field
  const isNumber = fieldType === 'ftInt' || fieldType === 'ftFloat'
  // The only flag that is a number on the server.
  if (definition.dataKey === 'isfinished') return isTrue(value) ? 1 : 0
  if (value === undefined && !isNumber) return null
  switch (definition.dataKey) {
    case 'linkemail':
      return textOf(value)
        .split(';')
        .map((address) => address.trim())
        .filter(Boolean)
        .join(';')
    case 'reminded':
      return isTrue(value) ? '1' : '0'
    case 'isbreak':
      return toSavedFlag(value)
    default:
      return getFieldTypedValue(field)
  }
}

export const contactValues = (fields: readonly FormField[]): JsonMap =>
  Object.fromEntries(fields.map((field) => [field.field_name, contactValue(field)]))

/** Without those that the company has added. */
export const normalizeContactFields = ({ fields }: RecordRowModel) =>
  contactValues(fields.filter(({ definition }) => !definition.is_custom))
