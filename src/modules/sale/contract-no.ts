import type { FieldValue } from '@/forms/fields/types'
import type { FieldChange, RecordRowModel } from '@/forms/record/record-row-model'

const lastNumbers = new WeakMap<RecordRowModel, FieldValue>()

/** The goods follow the customer's number of the contract, unless somebody gave them another one. */
export function passContractNoOn({ row, field }: FieldChange) {
  const { value, loadedValue } = field
  const before = lastNumbers.get(row) ?? loadedValue
  lastNumbers.set(row, value)
  for (const goods of row.childRows) {
    const own = goods.findFormField('procustcontractno')
    if (own && (!own.value || own.value === before)) own.setFormFieldValue(value)
  }
}
