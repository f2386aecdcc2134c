import { textOf, type JsonMap } from '@/core/json'
import type { EditRules } from '@/bills/model/edit-rules'
import type { FieldRule } from '@/bills/model/field-rule'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { joinNumbers } from '@/core/text/joined-numbers'
import { followRows } from './worked-out'

type NumbersOf = (goods: readonly JsonMap[]) => Iterable<string>

const ownNumbers: NumbersOf = (goods) =>
  new Set(goods.map((row) => textOf(row.salecontractno ?? row.contractno)))
/** What the customers call them. Goods without a contract can name that all the same. */
const customerNumbers: NumbersOf = (goods) =>
  new Set(goods.map(({ custcontractno }) => textOf(custcontractno)))

/** Where bills say which contracts their goods come from. */
const gathered: Readonly<Record<string, NumbersOf>> = {
  salecontractno: ownNumbers,
  contractno: ownNumbers,
  custcontractno: customerNumbers,
}

/** What an import brings joins the numbers of the goods that are there. Where it comes from can have more room for them. */
const joinImported = (numbersOf: NumbersOf): FieldRule => ({
  joins: true,
  run({ field }, { bill, isImported }) {
    if (!isImported) return
    const text = textOf(field.value)
    const numbers = new Set(numbersOf(bill.goods?.recordsOf() ?? []))
    // One that is there already can have a comma itself.
    if (!numbers.has(text)) for (const number of text.split(',')) numbers.add(number)
    const joined = joinNumbers(numbers, ',', field.definition.length)
    if (joined && joined !== text) field.workOut(joined)
  },
})

export const contractRules = Object.fromEntries(
  Object.entries(gathered).map(([name, numbersOf]) => [name, joinImported(numbersOf)]),
)

/** The fields of a head that name the contracts, each with what it says of the goods. */
export const contractFieldsOf = (head: RecordRowModel) =>
  Object.entries(gathered).flatMap(([name, numbersOf]) => {
    const field = head.findFormField(name)
    const resultOf = (goods: readonly JsonMap[]) =>
      joinNumbers(numbersOf(goods), ',', field?.definition.length)
    return field ? { field, resultOf } : []
  })

/** The head goes on naming the contracts when goods of others come, or go. */
export const followContracts: NonNullable<EditRules['follow']> = (head, { bill }) => {
  for (const { field, resultOf } of contractFieldsOf(head)) {
    followRows({ find: () => field, part: bill.goods, resultOf })
  }
}
