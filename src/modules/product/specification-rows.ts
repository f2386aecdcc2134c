import { watch } from 'vue'
import { isTrue, type JsonMap } from '@/core/json'
import { translateKey } from '@/core/translations'
import type { Bill } from '@/bills/model/bill'
import type { BillBlock } from '@/bills/model/bill-block'
import type { CheckResult } from '@/bills/model/module'
import type { RecordRowModel } from '@/forms/record/record-row-model'

/** A product has at least one specification. */
export const whySpecificationsStay = (rows: readonly JsonMap[], { table }: BillBlock) =>
  rows.length === table.rows.size ? `${translateKey('product.cannot_be_deleted')}!` : undefined

export const isDefault = ({ data }: RecordRowModel) => isTrue(data.isdefault)

/** The others stop being the default. */
export function makeOnlyDefault(chosen: RecordRowModel, rows: Iterable<RecordRowModel>) {
  if (!isDefault(chosen)) chosen.findFormField('isdefault')?.workOut('1')
  for (const row of rows) {
    // Those that nobody has opened hold it as a text.
    if (row !== chosen && isDefault(row)) row.findFormField('isdefault')?.workOut('0')
  }
}

/** One of its specifications is always the default: if that one goes, the one before it takes its place, or the first. */
export function keepDefaultSpecification(bill: Bill) {
  const specifications = bill.findBlock('spec')
  if (!specifications) return
  settleDefault(specifications)
  const former: RecordRowModel[] = []
  const listRows = () => [...specifications.table.rows.values()]
  const findDefault = () => listRows().find(isDefault)
  watch(findDefault, (current, before) => {
    if (before) former.unshift(before)
    if (current) return
    const rows = listRows()
    const next = former.slice(1).find((row) => rows.includes(row)) ?? rows[0]
    if (next) makeOnlyDefault(next, rows)
  })
}

/** Changes can come from an older version of the product: somebody else may have chosen another one since. */
function settleDefault({ table }: BillBlock) {
  if (!table.isModified) return
  const rows = [...table.rows.values()]
  const defaults = rows.filter(isDefault)
  const isOwnChoice = (row: RecordRowModel) => row.isNew || row.findFormField('isdefault')?.assigned
  const chosen = defaults.find(isOwnChoice) ?? defaults[0] ?? rows[0]
  if (chosen) makeOnlyDefault(chosen, defaults)
}

/** Asked before a product is saved. Some companies hide the specifications, and then nobody has got those of a stored one. */
export function checkSpecifications(bill: Bill): CheckResult {
  const block = bill.findBlock('spec')
  const isKnown = bill.id < 1 || block?.isLoaded
  if (!block || !isKnown || block.table.rows.size) return true
  return { block, message: `${translateKey('product.cannot_be_empty')}!` }
}
