import type { FormField } from '@/forms/record/form-field'
import type { FieldValue } from '@/forms/fields/types'
import type { FieldChange, RecordRowModel } from '@/forms/record/record-row-model'

/** The numbers of goods that follow that of their contract, and what it was last. */
const followers = new WeakMap<RecordRowModel, { numbers: FormField[]; value: FieldValue }>()

/** The goods without a number of their own follow the customer's number of the contract, until they get one. */
export function passContractNoOn({ row, field: { value } }: FieldChange) {
  const known = followers.get(row)
  const all =
    known?.numbers ??
    row.childRows.flatMap((goods) => goods.findFormField('procustcontractno') ?? [])
  const numbers = all.filter((number) => (number.value || undefined) === known?.value)
  followers.set(row, { numbers, value: value || undefined })
  for (const number of numbers) number.setFormFieldValue(value)
}
