import type { BillBlock } from '@/bills/model/bill-block'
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
  else field.workOut(converted)
}

/**
 * Whether something has changed in a part of a stored bill. It can come with changes from an older version of it: what
 * follows from them does so anew.
 * `names`: the fields that it follows from, where somebody could have written it by hand.
 */
export function hasChangesIn(part: BillBlock | undefined, ...names: readonly string[]) {
  if (!part || part.bill.id < 1) return false
  const { rows, removedRows } = part.table
  if (!names.length || removedRows.size) return part.isModified
  return [...rows.values()].some(
    ({ isNew, loadedValues }) => isNew || names.some((name) => loadedValues.has(name)),
  )
}
