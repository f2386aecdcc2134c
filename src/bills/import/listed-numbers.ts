// Bills can name all records, such as purchases, that their goods come from.
import { textOf } from '@/core/json'
import { joinNumbers } from '@/core/text/joined-numbers'
import type { FormField } from '@/forms/record/form-field'
import type { Bill } from '../model/bill'
import { sourceValue } from './mixed-goods'
import type { ImportNode } from './source-rows'

/** The fields with their numbers. */
export const findLists = ({ head, model }: Bill): FormField[] =>
  Object.entries(model.module.head?.rules ?? {}).flatMap(
    ([name, { listsNumbers }]) => (listsNumbers && head?.findFormField(name)) || [],
  )

const numbersIn = (value: unknown) => textOf(value).split(',')

function listNumbers(field: FormField, numbers: readonly string[]) {
  const text = joinNumbers(new Set(numbers), ',', field.definition.length)
  if (text !== textOf(field.value)) field.setFormFieldValue(text)
}

const numbersOf = (records: ImportNode, field: FormField) =>
  records.rows.flatMap((row) => numbersIn(sourceValue(records, row, field)))

/** Goods of more records come in. */
export function addNumbers(bill: Bill, records: ImportNode) {
  for (const field of findLists(bill)) {
    listNumbers(field, [...numbersIn(field.value), ...numbersOf(records, field)])
  }
}

/** The goods of some records have gone. What a stored bill said when it was opened can be about others. */
export function dropNumbers(
  bill: Bill,
  gone: readonly ImportNode[],
  staying: readonly ImportNode[],
) {
  for (const field of findLists(bill)) {
    const former = gone.flatMap((records) => numbersOf(records, field))
    const others = staying.flatMap((records) => numbersOf(records, field))
    const isRight = (number: string) =>
      !former.includes(number) || [...others, ...numbersIn(field.loadedValue)].includes(number)
    listNumbers(field, numbersIn(field.value).filter(isRight))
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
