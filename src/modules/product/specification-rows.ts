import { watch } from 'vue'
import { isTrue, type JsonMap } from '@/core/json'
import { translateKey } from '@/core/translations'
import type { Bill } from '@/bills/model/bill'
import type { BillBlock } from '@/bills/model/bill-block'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { showInfoToast } from '@/ui/overlay'

const specificationsOf = ({ blocks }: Bill) => blocks.find(({ name }) => name === 'spec')

/** A product has at least one specification. */
export const whySpecificationsStay = (rows: readonly JsonMap[], { table }: BillBlock) =>
  rows.length === table.rows.size ? `${translateKey('product.cannot_be_deleted')}!` : undefined

/** One of its specifications is always the default: if that one goes, the one before it takes its place, or the first. */
export function keepDefaultSpecification(bill: Bill) {
  const specifications = specificationsOf(bill)
  if (!specifications) return
  const former: RecordRowModel[] = []
  const findDefault = () =>
    [...specifications.table.rows.values()].find(({ data }) => isTrue(data.isdefault))
  watch(findDefault, (current, before) => {
    if (before) former.unshift(before)
    if (current) return
    const rows = [...specifications.table.rows.values()]
    const next = former.slice(1).find((row) => rows.includes(row)) ?? rows[0]
    next?.findFormField('isdefault')?.setFormFieldValue('1')
  })
}

/** Asked before a product is saved. Some companies hide the specifications, and then nobody has got those of a stored one. */
export function hasSpecification(bill: Bill) {
  const specifications = specificationsOf(bill)
  const isKnown = bill.id < 1 || specifications?.isLoaded
  const isEmpty = isKnown && specifications?.table.rows.size === 0
  if (isEmpty) showInfoToast(`${translateKey('product.cannot_be_empty')}!`)
  return !isEmpty
}
