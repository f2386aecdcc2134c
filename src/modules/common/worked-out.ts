import { watch } from 'vue'
import type { BillBlock } from '@/bills/model/bill-block'
import { textOf, type JsonMap } from '@/core/json'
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
  if (isSame(field.loadedValue)) putBack(field)
  else field.workOut(converted)
}

/** It counts as no change any more, but others may follow from it. */
function putBack(field: FormField) {
  field.setFieldValue(field.loadedValue)
  field.row.announceChange({ field })
}

/**
 * Whether something has changed in a part of a stored bill. It can come with changes from an older version of it: what
 * follows from them does so anew.
 */
export const hasChangesIn = (part: BillBlock | undefined) =>
  !!part && part.bill.id > 0 && part.isModified

interface FollowingField {
  find: () => FormField | undefined
  part: BillBlock | undefined
  resultOf: (records: readonly JsonMap[]) => unknown
}

/** Keeps a field at what follows from the rows of a part. What somebody writes there stays until that changes. */
export function followRows({ find, part, resultOf }: FollowingField) {
  if (!part) return
  const result = () => resultOf(part.recordsOf())
  // Rows that only come late have changed nothing.
  const hasNews = () => part.bill.id < 1 || result() !== resultOf(part.storedRecords)
  const write = () => {
    const field = find()
    // Rows that say nothing take back nothing that somebody has written.
    if (!field || (field.isChangedByUser && !textOf(result()))) return
    setWorkedOutValue(field, result())
    // An import can have brought just that, which goes with its rows all the same.
    if (field.assigned && !field.isChangedByUser && !field.isWorkedOut) field.workOut(field.value)
  }
  // What the user has written comes along with his changes of the rows.
  if (part.bill.id > 0 && hasNews() && !find()?.assigned) write()
  watch(result, () => {
    if (hasNews()) return write()
    const field = find()
    if (field?.isWorkedOut) putBack(field)
  })
}
