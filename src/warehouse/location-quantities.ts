// Before a save the places of all goods must add up to their quantity.
import { textOf } from '@/core/json'
import { translateKey } from '@/core/translations'
import type { BillBlock } from '@/bills/model/bill-block'
import type { BillModule, CheckResult } from '@/bills/model/module'
import { findEntriesOf } from '@/bills/rules/field-rules'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { readWarehouseParam, warehouseParams } from './parameters'
import { goingOut, placesBelow, sumByGoods, warehouseKey, type StockSide } from './places'

export const checkLocationQuantities =
  (side: StockSide): BillModule['checkBeforeSave'] =>
  async ({ blocks }): Promise<CheckResult> => {
    for (const block of blocks) {
      const places = placesBelow(block)
      if (!places?.isShownInEdit) continue
      // Those of goods that nobody has opened are not here yet.
      await places.load()
      const placed = sumByGoods(places)
      for (const goods of block.table.rows.values()) {
        const problem = await findProblem(goods, places, placed(goods.data), side)
        const field = problem && findFieldToMend(goods, problem, side)
        if (!field) continue
        const message = `${textOf(goods.data.goodscode)} ${translateKey(problem)}`.trim()
        return { block, field, message }
      }
    }
    return true
  }

const [none, tooFew] = ['public.stock_not_exist', 'warehouse.not_enough_in_stock'] as const

/** The key of what is to be told. */
async function findProblem(
  { data }: RecordRowModel,
  places: BillBlock,
  placed: number,
  side: StockSide,
) {
  const quantity = Number(data[side.quantity]) || 0
  if (!quantity) return 'warehouse.quantity_is_0'
  if (quantity === placed) return undefined
  // Goods that go out have taken all that lies in their warehouse.
  const isFromStock = side === goingOut && (await readWarehouseParam(warehouseParams.places))
  if (isFromStock && placed < quantity) return placed ? tooFew : none
  const isUnplaced = !places.recordsOf(data).length
  if (isUnplaced && (await hasNoPlaces(data[side.warehouse]))) return undefined
  return 'warehouse.quantity_does_not_match'
}

/** Some forms show the warehouse only for the whole bill. */
function findFieldToMend(goods: RecordRowModel, problem: string, side: StockSide) {
  const warehouse = [none, tooFew].some((one) => one === problem)
    ? goods.findFormField(side.warehouse)
    : undefined
  return warehouse?.is_visible ? warehouse : goods.findFormField(side.quantity)
}

async function hasNoPlaces(warehouse: unknown) {
  const key = warehouseKey(warehouse)
  return !!key && !(await findEntriesOf('Dict_Location', key)).length
}
