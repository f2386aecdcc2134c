// Goods can change after they were summed up: the papers would still tell of the former ones.
import { addDecimals, sumDecimals } from '@/core/decimals'
import type { JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { translateKey } from '@/core/translations'
import { showConfirmDialog } from '@/ui/dialogs'
import { askMeanwhile } from '@/ui/overlay/run-operation'
import type { BillBlock } from '../../model/bill-block'
import { LONGEST_CHECK } from '../../model/block-type'
import { loadSumConditions } from './sum-conditions'
import type { SumConditionField } from './summary-rows'

/** What the server stores of a sum is rounded. */
const ROUNDING = 0.005

/** Answers whether the bill may be saved with the sums that it has. */
export async function confirmSums(block: BillBlock, signal?: AbortSignal) {
  const { bill } = block
  const { goods } = bill
  const sums = block.recordsOf()
  if (!sums.length || !goods?.isModified) return true
  // A save that can't be sent either tells so itself.
  const conditions = await loadSumConditions(bill, { signal, timeout: LONGEST_CHECK }).catch(
    (error: unknown) => debugLog('confirmSums: ', error),
  )
  if (signal?.aborted) return false
  if (!conditions?.fields.some((field) => isOutdated(field, sums, goods))) return true
  const question = translateKey('common.summary_outdated', block.caption)
  return (await askMeanwhile(() => showConfirmDialog(question))) === 'yes'
}

function isOutdated(
  { is_sum, to_field_name, from_field_name }: SumConditionField,
  sums: readonly JsonMap[],
  block: BillBlock,
) {
  const goods = block.recordsOf()
  // Nobody compares what he may not see.
  const isKnown =
    sums.every((row) => to_field_name in row) && goods.every((row) => from_field_name in row)
  if (!is_sum || !isKnown) return false
  const total = totalOf(goods, from_field_name)
  // Somebody has saved them with another sum before, and means it.
  if (total === totalOf(block.storedRecords, from_field_name)) return false
  const difference = addDecimals(totalOf(sums, to_field_name), -total)
  return Math.abs(difference) > sums.length * ROUNDING
}

const totalOf = (rows: readonly JsonMap[], name: string) =>
  sumDecimals(rows.map((row) => Number(row[name]) || 0))
