// Before a save the places of all goods must add up to their quantity.
import { translateKey } from '@/core/translations'
import type { BillBlock } from '@/bills/model/bill-block'
import type { BillModule, CheckResult } from '@/bills/model/module'
import { findEntriesOf } from '@/bills/rules/field-rules'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { readWarehouseParam, warehouseParams } from './parameters'
import {
  findMisplaced,
  goingOut,
  liesElsewhere,
  placesBelow,
  warehouseKey,
  type StockSide,
} from './places'

interface Leniency {
  /** The goods can be saved before all of them have their places. */
  mayLackPlaces?: boolean
}

export const checkLocationQuantities =
  (side: StockSide, { mayLackPlaces }: Leniency = {}): BillModule['checkBeforeSave'] =>
  async ({ blocks }): Promise<CheckResult> => {
    for (const block of blocks) {
      const places = placesBelow(block)
      if (!places?.isShownInEdit) continue
      // Those of goods that nobody has opened are not here yet.
      await places.load()
      // Held against goods that nobody has touched here, they would tell of what a colleague has done to both.
      if (!block.isModified) continue
      const stray = findStray(places, side)
      if (stray) return { block: places, ...stray }
      const mistake = await findMisplaced(block, places, async (goods, placed) => {
        const quantity = quantityOf(goods, side)
        // Articles are scanned before anybody says how many there are.
        const isOpen = goods.isNew && !quantity
        const isFit = mayLackPlaces && !isOpen && Math.abs(placed) <= Math.abs(quantity)
        const problem = isFit ? undefined : await findProblem(goods, places, placed, side)
        return { problem, field: problem && findFieldToMend(goods, problem, side) }
      })
      if (mistake) return mistake
    }
    return true
  }

/** One keeper can have moved goods while another one chose their place. */
function findStray(places: BillBlock, { warehouse }: StockSide) {
  const isStray = (place: RecordRowModel) => {
    const goods = places.ownerOf(place)
    const isChosen = place.isModified || goods?.findFormField(warehouse)?.assigned
    const chosen = isChosen && warehouseKey(goods?.data[warehouse])
    return !!chosen && liesElsewhere(place, chosen)
  }
  const place = [...places.table.rows.values()].find(isStray)
  const field = place?.findFormField('locationid')
  // The other warehouse often has a place of the same name.
  return field && { field, message: translateKey('warehouse.location_elsewhere', field.text) }
}

const [none, tooFew] = ['public.stock_not_exist', 'warehouse.not_enough_in_stock'] as const

const quantityOf = ({ data }: RecordRowModel, side: StockSide) => Number(data[side.quantity]) || 0

/** The key of what is to be told. */
async function findProblem(
  goods: RecordRowModel,
  places: BillBlock,
  placed: number,
  side: StockSide,
) {
  const { data } = goods
  const quantity = quantityOf(goods, side)
  if (!quantity) return 'warehouse.quantity_is_0'
  if (quantity === placed) return undefined
  // Goods that go out have taken all that lies in their warehouse.
  const isFromStock = side === goingOut && (await readWarehouseParam(warehouseParams.places))
  if (isFromStock && placed < quantity) return placed ? tooFew : none
  const isUnplaced = !places.recordsOf(data).length
  if (isUnplaced && !(await hasPlaces(data[side.warehouse]))) return undefined
  return 'warehouse.quantity_does_not_match'
}

/** Some forms show the warehouse only for the whole bill. */
function findFieldToMend(goods: RecordRowModel, problem: string, side: StockSide) {
  const warehouse = [none, tooFew].some((one) => one === problem)
    ? goods.findFormField(side.warehouse)
    : undefined
  return warehouse?.is_visible ? warehouse : goods.findFormField(side.quantity)
}

/** A company that does without places may still have some from before. */
async function hasPlaces(warehouse: unknown) {
  if (!(await readWarehouseParam(warehouseParams.places))) return false
  const key = warehouseKey(warehouse)
  return !key || !!(await findEntriesOf('Dict_Location', key)).length
}
