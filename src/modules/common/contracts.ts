import { watch } from 'vue'
import { textOf, type JsonMap } from '@/core/json'
import { translateKey } from '@/core/translations'
import type { Bill } from '@/bills/model/bill'
import type { BillBlock } from '@/bills/model/bill-block'
import type { EditRules } from '@/bills/model/edit-rules'
import type { FieldRule } from '@/bills/model/field-rule'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { joinNumbers } from '@/core/text/joined-numbers'
import { showWarningToast } from '@/ui/overlay'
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
  recallSums(bill)
}

/**
 * Fees, discounts and the like are agreed for the goods that they came with. In a stored bill or a copy only the user knows
 * for which.
 */
export function recallSums(bill: Bill) {
  watch(
    () => countGoneContracts(bill),
    (count, before) => {
      const sums = count > before ? bill.blocks.flatMap(tellStored) : []
      if (sums.length) showWarningToast(translateKey('common.sums_to_check', sums.join(', ')))
    },
  )
}

/** Those of which all stored goods have been taken out. Goods that name none have gone with the last of all. */
function countGoneContracts({ goods, head }: Bill) {
  // A copy keeps nothing of what is taken out of it.
  if (head?.isCopy) return goods?.table.rows.size ? 0 : 1
  const removed = [...(goods?.table.removedRows.values() ?? [])].filter(({ isNew }) => !isNew)
  if (!removed.length) return 0
  const staying = new Set(ownNumbers(goods?.recordsOf() ?? []))
  const gone = new Set(ownNumbers(removed.map(({ data }) => data)))
  return [...gone].filter((number) => (number ? !staying.has(number) : !staying.size)).length
}

const tellStored = (block: BillBlock) => [...tellStoredFees(block), ...tellStoredSums(block)]

function tellStoredFees({ kind, isShownInEdit, table, caption }: BillBlock) {
  const isThere = [...table.rows.values()].some(({ isNew, isCopy }) => !isNew || isCopy)
  return kind.additions && isShownInEdit && isThere ? [caption] : []
}

function tellStoredSums({ isCard, kind, table }: BillBlock) {
  const cards = isCard ? [...table.rows.values()] : []
  return cards.flatMap(({ fields, data }) =>
    fields.flatMap((field) => {
      const isAgreed = kind.rows?.rules?.[field.definition.dataKey]?.isAgreedSum?.(data)
      const isLeft = isAgreed && !field.isChangedByUser && Number(field.loadedValue)
      return isLeft && field.is_visible ? [`${field.label} ${field.text}`] : []
    }),
  )
}
