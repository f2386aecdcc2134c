// Bills can name all records, such as purchases, that their goods come from.
import { textOf } from '@/core/json'
import { joinNumbers } from '@/core/text/joined-numbers'
import type { FormField } from '@/forms/record/form-field'
import type { Bill } from '../model/bill'
import { hasGoods, sourceValue } from './mixed-goods'
import type { ImportNode } from './source-rows'

/** The fields with their numbers. */
const findLists = ({ head, model }: Bill): FormField[] =>
  Object.entries(model.module.head?.rules ?? {}).flatMap(
    ([name, { listsNumbers }]) => (listsNumbers && head?.findFormField(name)) || [],
  )

const numbersIn = (value: unknown) => textOf(value).split(',')

function listNumbers(field: FormField, numbers: readonly string[]) {
  const text = joinNumbers(new Set(numbers), ',', field.definition.length)
  if (text !== textOf(field.value)) field.setFormFieldValue(text)
}

/** What the records that come in replace only where there are no goods yet. */
export const findLasting = (bill: Bill, { table }: ImportNode) =>
  table === bill && hasGoods(bill) ? findLists(bill) : []

/** Goods of more records come in. */
export function addNumbers(bill: Bill, { rows, ...records }: ImportNode) {
  for (const field of findLists(bill)) {
    const values = rows.map((row) => sourceValue({ ...records, rows }, row, field))
    listNumbers(field, [field.value, ...values].flatMap(numbersIn))
  }
}

/**
 * Brings the numbers that have come into a field to a newer version of it, in which others have come in as well; undefined:
 * somebody has written them himself.
 */
export function addNumbersAgain(field: FormField, newer: FormField, bill: Bill) {
  if (field.isChangedByUser || !findLists(bill).includes(newer)) return undefined
  return () => {
    const [before, own, others] = [field.loadedValue, field.value, newer.value].map(numbersIn)
    const isThere = (number: string) => own?.includes(number) || !before?.includes(number)
    listNumbers(newer, [...(others ?? []).filter(isThere), ...(own ?? [])])
  }
}
