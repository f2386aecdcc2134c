// Bills can name all records, such as purchases, that their goods come from.
import { textOf } from '@/core/json'
import { joinNumbers } from '@/core/text/joined-numbers'
import { translateKey } from '@/core/translations'
import type { FormField } from '@/forms/record/form-field'
import { showWarningToast } from '@/ui/overlay'
import type { Bill } from '../model/bill'
import { sourceValue } from './compared-values'
import { hasGoods, lacksStoredGoods, type ImportNode } from './source-rows'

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
    if (hasGoods(bill) && lacksStoredGoods(bill)) tellToCheck(field)
  }
}

/** Those that the user has been told of. */
const told = new WeakSet<FormField>()

/** Only he knows which of the numbers are those of stored goods that he has taken out. */
function tellToCheck(field: FormField) {
  const isClear = numbersIn(field.value).length < 2 || field.isChangedByUser || !field.is_visible
  if (isClear || told.has(field)) return
  told.add(field)
  showWarningToast(translateKey('common.sums_to_check', `${field.label} ${field.text}`))
}

/** Another user has added goods of other records meanwhile: both lists hold. Undefined: the field is no list. */
export function joinLists(field: FormField, newer: FormField, bill: Bill) {
  if (!findLists(bill).includes(newer)) return undefined
  return () => listNumbers(newer, [...numbersIn(newer.value), ...numbersIn(field.value)])
}
