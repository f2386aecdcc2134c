import { watch } from 'vue'
import { addDecimals } from '@/core/decimals'
import { isTrue, textOf } from '@/core/json'
import { parseNumberText } from '@/forms/fields/numbers'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import type { Bill } from '@/bills/model/bill'
import type { BillBlock } from '@/bills/model/bill-block'
import type { EditRules } from '@/bills/model/edit-rules'
import { hasChangesIn, setWorkedOutValue } from './worked-out'

const hidden = { hidden: true, readOnly: true }

/** The sums of a bill follow its goods as long as the user wants that; otherwise he writes them by hand. */
export const packingTotalRules: EditRules = {
  fields: { moduleid: hidden, billid: hidden },
  prepare: (row, { bill }) => fillPackingTotals(row, totalsFor(row, bill)),
  follow(row, { bill }) {
    watch(
      () => totalsFor(row, bill),
      (totals) => fillPackingTotals(row, totals),
      { immediate: hasChangesIn(bill.goods) },
    )
  },
}

function totalsFor(row: RecordRowModel, bill: Bill) {
  const goods = bill.goods
  return goods && isTrue(row.data.sumkind) ? computeDetailPackingTotals(goods) : undefined
}

/** Undefined is what the user may not see in the goods: it would count as nothing. */
type PackingTotals = Record<string, string | number | undefined>

function computeDetailPackingTotals({ table }: BillBlock): PackingTotals {
  const rows = [...table.rows.values()]
  const isKnown = (name: string) =>
    !rows.length || rows.some((row) => name in row.data || row.findFormField(name))
  const column = (name: string) =>
    isKnown(name) ? rows.map(({ data }) => textOf(data[name])) : undefined
  const sum = (name: string) =>
    column(name)?.reduce((total, text) => addDecimals(total, Number(text) || 0), 0)
  const list = (name: string) =>
    column(name)
      ?.map((text) => `${text}\n`)
      .join('')
  return {
    tnum: sum('piecenum'),
    tnummemo: list('piecenum'),
    tqty: sum('goodsnum'),
    tqtymemo: list('goodsnum'),
    tnw: sum('netweight'),
    tgw: sum('grossweight'),
    tmeas: sum('goodsbulk'),
  }
}

const totalFields = ['tnum', 'tnummemo', 'tqty', 'tqtymemo', 'tnw', 'tgw', 'tmeas']

/** Without totals the user writes them. */
function fillPackingTotals(row: RecordRowModel, totals?: PackingTotals) {
  for (const name of totalFields) {
    const field = row.findFormField(name)
    if (!field) continue
    field.is_readonly = !!totals
    const total = totals?.[name]
    // Who only looks at a record has changed nothing.
    const isOpen = field.value === undefined && (row.isNew || row.isModified)
    const isMissing = isOpen && !!textOf(total).trim()
    if (total === undefined) field.keepResult()
    else if (isMissing || linesOf(field.value) !== linesOf(total)) setWorkedOutValue(field, total)
  }
}

/** Other programs write the same lists with other line ends and decimals, and leave out what is 0. */
const linesOf = (list: unknown) =>
  textOf(list)
    .split('\n')
    .map((line) => (parseNumberText(line) ?? line.trim()) || '')
    .join('\n')
    .trimEnd()
