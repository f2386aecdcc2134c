import { addDecimals, settleDecimal } from '@/core/decimals'
import { textOf, type JsonMap } from '@/core/json'
import { newDatedGuid } from '@/core/text/dated-guid'

/** A field of the summary, and the one of the goods that it comes from. */
export interface SumConditionField {
  to_field_name: string
  from_field_name: string
  is_sum: boolean
  /** Whether the goods take back what the summary says. */
  is_update: boolean
}

/** The goods that a row of the summary stands for, by their guids. */
export function goodsOf({ product_rec_guid, recguid }: JsonMap) {
  return Array.isArray(product_rec_guid) ? product_rec_guid.map(textOf) : [textOf(recguid)]
}

/** Puts goods together that are alike in some of their fields. */
export function buildSummaryRows(
  goods: readonly JsonMap[],
  fields: readonly SumConditionField[],
  groupedBy: readonly string[],
): JsonMap[] {
  const groups = new Map<string, JsonMap>()
  for (const row of goods) {
    const key = JSON.stringify(groupedBy.map((name) => textOf(row[name.toLowerCase()])))
    const known = groups.get(key)
    if (known) addGoods(known, row, fields)
    else groups.set(key, startSummary(row, fields))
  }
  return [...groups.values()].map((summary) => ({ ...summary, ...pricesOf(summary) }))
}

function startSummary(row: JsonMap, fields: readonly SumConditionField[]): JsonMap {
  const taken = fields
    .map(({ to_field_name, from_field_name }) => [to_field_name, row[from_field_name]] as const)
    .filter(([, value]) => value !== undefined && value !== null)
  return {
    ...row,
    ...Object.fromEntries(taken),
    product_rec_guid: goodsOf(row),
    recguid: newDatedGuid(),
  }
}

function addGoods(summary: JsonMap, row: JsonMap, fields: readonly SumConditionField[]) {
  for (const { to_field_name, from_field_name, is_sum } of fields) {
    if (!is_sum) continue
    const sum = numberOf(summary[to_field_name])
    summary[to_field_name] = addDecimals(sum, numberOf(row[from_field_name]))
  }
  summary.product_rec_guid = [...goodsOf(summary), textOf(row.recguid)]
}

/** What one piece weighs and takes, and what one of the goods costs. */
function pricesOf(summary: JsonMap) {
  const share = (of: string, among: string) => {
    const [whole, count] = [numberOf(summary[of]), numberOf(summary[among])]
    return whole > 0 && count > 0 ? settleDecimal(whole / count) : 0
  }
  return {
    goodsbulk: share('totalbulk', 'piecenum'),
    netweight: share('totalnet', 'piecenum'),
    grossweight: share('totalgross', 'piecenum'),
    declareprice: share('ftotalprice', 'goodsnum'),
  }
}

const numberOf = (value: unknown) => Number(textOf(value)) || 0
