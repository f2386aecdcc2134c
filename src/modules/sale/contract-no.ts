import { textOf } from '@/core/json'
import type { RuleContext } from '@/bills/model/field-rule'
import type { FieldChange, RecordRowModel } from '@/forms/record/record-row-model'

/** The customer's number of each contract, as its goods last heard of it. */
const formerNumbers = new WeakMap<RecordRowModel, string>()
/** Whether goods take the number of their contract. Those that once had another one keep to themselves. */
const followers = new WeakMap<RecordRowModel, boolean>()

/** Whose number that is. */
const formerCustomers = new WeakMap<RecordRowModel, string>()

/** Goods know the number with which the contract opens, also if the user has brought it from an older version. */
export const rememberContractNo = (row: RecordRowModel) => {
  formerNumbers.set(row, textOf(row.data.custcontractno))
  formerCustomers.set(row, textOf(row.data.custid))
}

/** Another customer doesn't know the contract by the number of the former one, as in a copy. What was typed since stays. */
export function leaveContractNo({ row, field }: FieldChange, { isImported }: RuleContext) {
  const customer = textOf(field.value)
  const former = formerCustomers.get(row)
  // Whoever corrects his name has none for a moment.
  if (!customer) return
  formerCustomers.set(row, customer)
  const number = row.findFormField('custcontractno')
  if (isImported || !former || customer === former || !number || number.isChangedByUser) return
  const isBack = customer === textOf(field.loadedValue)
  number.setFormFieldValue(isBack ? number.loadedValue : undefined)
}

/** The customer's number of a contract goes to all goods that show it as it was, and to those without one. */
export function passContractNoOn({ row, field }: FieldChange, { bill }: RuleContext) {
  const former = formerNumbers.get(row)
  formerNumbers.set(row, textOf(field.value))
  for (const goods of bill.goods?.table.rows.values() ?? []) {
    const number = goods.findFormField('procustcontractno')
    const own = textOf(number?.value)
    const known = followers.get(goods)
    const follows = known !== false && (own === former || (known === undefined && !own))
    followers.set(goods, follows)
    if (follows) number?.setFormFieldValue(field.value)
  }
}
