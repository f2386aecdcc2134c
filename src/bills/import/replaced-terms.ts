// Terms of a bill, such as its discount rate, that more goods have replaced: without these goods they hold again.
import { textOf } from '@/core/json'
import { translateKey } from '@/core/translations'
import type { FormField } from '@/forms/record/form-field'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import type { Bill } from '../model/bill'
import { BillBlock } from '../model/bill-block'
import { isRate, putBack } from './brought-amounts'
import type { Leftover } from './goods-sources'
import { hasGoods, tellReplaced } from './mixed-goods'
import { findCard, keyOfRecord, type ImportNode } from './source-rows'

type Terms = ReadonlyMap<FormField, unknown>

interface Replacement {
  /** The record that the goods have come from, and those whose goods were there. */
  record: string
  others: readonly string[]
  former: Terms
  next: Terms
}

/** The last one in each card. */
const replacements = new WeakMap<RecordRowModel, Replacement>()

const valuesOf = (fields: readonly FormField[]): Terms =>
  new Map(fields.map((field) => [field, field.value]))

/** How amounts are counted comes before their rates: what others follow from is put back first. */
function ratesOf({ kind: { choices = {} } }: BillBlock, { fields }: RecordRowModel) {
  const isChoice = ({ definition }: FormField) => definition.dataKey in choices
  const rates = fields.filter(({ definition }) => isRate(definition.dataKey))
  return valuesOf([...fields.filter(isChoice), ...rates])
}

function agreedSumsOf({ kind }: BillBlock, { fields, data }: RecordRowModel) {
  const rules = kind.rows?.rules
  return valuesOf(
    fields.filter(({ definition }) => rules?.[definition.dataKey]?.isAgreedSum?.(data)),
  )
}

/** A record is about to come in beside the goods of others. Answers what to call when it has. */
export function watchTerms(node: ImportNode, bill: Bill, others: readonly string[]) {
  const cards = node.below.flatMap((part) => {
    const card = hasGoods(bill) && findCard(part)
    const { table } = part
    if (!card || !(table instanceof BillBlock)) return []
    return [{ table, card, rates: ratesOf(table, card), sums: agreedSumsOf(table, card) }]
  })
  return () => {
    for (const { table, card, rates, sums } of cards) {
      const next = ratesOf(table, card)
      const isReplaced = [...next].some(([field, value]) => rates.get(field) !== value)
      // Those that are still agreed as sums have only been added to.
      const added = agreedSumsOf(table, card)
      const former = new Map([...rates, ...[...sums].filter(([field]) => !added.has(field))])
      // The same terms are those of the new goods as well.
      if (isReplaced) replacements.set(card, { record: keyOfRecord(node), others, former, next })
      else replacements.delete(card)
    }
  }
}

/** What the goods of some records have replaced in a part, if nobody has changed it since. `staying`: the other records. */
export function findReplaced(
  block: BillBlock,
  records: readonly string[],
  staying: readonly string[],
): Leftover[] {
  const cards = block.isCard && hasGoods(block.bill) ? [...block.table.rows.values()] : []
  return cards.flatMap((card) => {
    const { record = '', others = [], former = [], next = [] } = replacements.get(card) ?? {}
    const isChanged = [...next].some(([field, value]) => field.value !== value)
    // Terms can have been those of goods that have gone as well.
    const isAgreed = others.every((one) => staying.includes(one))
    if (!records.includes(record) || isChanged || !isAgreed) return []
    const replaced = [...former].filter(([field, value]) => field.value !== value)
    return replaced.map(([field, value]) => ({
      text: field.is_visible ? tellFormer(block, field, value) : undefined,
      takeOut() {
        if (value === field.loadedValue) putBack(field)
        else field.setFormFieldValue(value)
      },
      keep: () => void replacements.delete(card),
    }))
  })
}

function tellFormer({ kind }: BillBlock, field: FormField, former: unknown) {
  const captions = kind.choices?.[field.definition.dataKey]
  const read = (value: unknown) => translateKey(captions?.[Number(value)] ?? '') || textOf(value)
  return tellReplaced(field, read(field.value), read(former))
}
