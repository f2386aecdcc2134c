// Goods can change after they were summed up: the papers would still tell of the former ones.
import { addDecimals, sumDecimals } from '@/core/decimals'
import { textOf, type JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { translateKey } from '@/core/translations'
import { showConfirmDialog } from '@/ui/dialogs'
import { askMeanwhile } from '@/ui/overlay/run-operation'
import type { BillBlock } from '../../model/bill-block'
import { LONGEST_CHECK } from '../../model/block-type'
import { loadSumConditions, type SumScheme } from './sum-conditions'
import { buildSummaryRows, type SumConditionField } from './summary-rows'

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
  const rows = goods.recordsOf()
  // Nobody compares what he may not see.
  const fields = (conditions?.fields ?? []).filter(
    ({ to_field_name, from_field_name }) =>
      sums.every((row) => to_field_name in row) && rows.every((row) => from_field_name in row),
  )
  const isOutdated =
    fields.some((field) => field.is_sum && isOtherSum(field, sums, goods)) ||
    (hasOtherNames(fields, goods) && !isSumOf(rows, block, fields, conditions?.schemes ?? []))
  if (!isOutdated) return true
  const question = translateKey('common.summary_outdated', block.caption)
  return (await askMeanwhile(() => showConfirmDialog(question))) === 'yes'
}

function isOtherSum(
  { to_field_name, from_field_name }: SumConditionField,
  sums: readonly JsonMap[],
  goods: BillBlock,
) {
  const total = totalOf(goods.recordsOf(), from_field_name)
  // Somebody has saved them with another sum before, and means it.
  if (total === totalOf(goods.storedRecords, from_field_name)) return false
  const difference = addDecimals(totalOf(sums, to_field_name), -total)
  return Math.abs(difference) > sums.length * ROUNDING
}

const totalOf = (rows: readonly JsonMap[], name: string) =>
  sumDecimals(rows.map((row) => Number(row[name]) || 0))

/** Whether goods have got another code or name since the last save, or whatever else a summary tells of them. */
function hasOtherNames(fields: readonly SumConditionField[], goods: BillBlock) {
  const told = fields.filter(({ is_sum }) => !is_sum)
  const [now, before] = [goods.recordsOf(), goods.storedRecords].map((rows) =>
    JSON.stringify(rows.map((row) => told.map((field) => textOf(row[field.from_field_name])))),
  )
  return now !== before
}

/** Whether the summary is what one of the schemes makes of the goods: nothing tells which one it was. */
function isSumOf(
  goods: readonly JsonMap[],
  { table }: BillBlock,
  fields: readonly SumConditionField[],
  schemes: readonly SumScheme[],
) {
  const rows = [...table.rows.values()]
  const told = fields.filter(({ is_sum }) => !is_sum)
  // What somebody has written in the summary is meant so, but says nothing of its other rows.
  const written = rows.filter((row) =>
    told.some(({ to_field_name }) => row.findFormField(to_field_name)?.isChangedByUser),
  )
  const groupings = schemes.map((scheme) => scheme.fields)
  if (!schemes.some(({ isDefault }) => isDefault)) groupings.push([])
  return groupings.some((groupedBy) => {
    const made = buildSummaryRows(goods, fields, groupedBy)
    const isThere = (wanted: JsonMap) =>
      rows.some(({ data }) => fields.every((field) => isSame(field, data, wanted)))
    const others = made.filter((wanted) => !isThere(wanted))
    return made.length === rows.length && others.length <= written.length
  })
}

function isSame({ to_field_name, is_sum }: SumConditionField, row: JsonMap, wanted: JsonMap) {
  const [value, other] = [row[to_field_name], wanted[to_field_name]]
  if (!is_sum) return textOf(value) === textOf(other)
  return Math.abs(addDecimals(Number(value) || 0, -(Number(other) || 0))) <= ROUNDING
}
