// Goods that go out are taken from the places where they lie.
import { addDecimals } from '@/core/decimals'
import { textOf, type JsonMap } from '@/core/json'
import type { UserSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import type { BillModule } from '@/bills/model/module'
import type { FieldRule, RuleContext } from '@/bills/rules/field-rules'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { changeRowsTogether } from '@/forms/record/row-models'
import { isWarehouseParamOn, warehouseParams } from './parameters'
import {
  checkLocationQuantities,
  chooseAgainOnFailure,
  goingOut,
  placesBelow,
  placesOf,
  sumOf,
  warehouseKey,
} from './places'

/** Spreads a quantity over places in their order, each as far as it goes: how much every one of them gives. */
export function spread(quantity: number, limits: readonly number[]) {
  let open = Math.max(quantity, 0)
  return limits.map((limit) => {
    const taken = Math.min(Math.max(limit, 0), open)
    open = addDecimals(open, -taken)
    return taken
  })
}

/** How much of the goods lies in each place of a warehouse right now. */
const loadStock = (
  session: UserSession,
  path: string,
  { data }: RecordRowModel,
  signal: AbortSignal,
) =>
  session.loadDataList(path, {
    data: {
      goods_code: textOf(data.goodscode),
      spec_no: textOf(data.specno),
      storage_id: Number(data[goingOut.warehouse]),
      lot_no: '',
      sku_no: '',
      contract_id: 0,
    },
    signal,
  })

/**
 * The places of goods follow from their warehouse and their quantity. One rule for both fields: of two quick changes only
 * the last one counts. `otherwise`: what follows where the warehouses have no places. `path`: who knows the stock.
 */
export const takeFromStock = (path: string, otherwise: FieldRule) =>
  chooseAgainOnFailure(async (change, context) => {
    const { row, block, signal } = context
    const isOtherWarehouse = change.field.definition.dataKey === goingOut.warehouse
    if (!(await isWarehouseParamOn(warehouseParams.places))) {
      if (isOtherWarehouse) await otherwise.run?.(change, context)
      return
    }
    const places = placesBelow(block)
    if (!places) return
    // Those that nobody has looked at yet are stored all the same.
    await places.load()
    if (signal.aborted) return
    const known = placesOf(places, row)
    const quantity = Number(row.data[goingOut.quantity]) || 0
    if (isOtherWarehouse) places.removeRecords(...known.map(({ recordId }) => recordId))
    else if (
      sumOf(
        known.map(({ data }) => data),
        'stocknum',
      ) === quantity
    )
      return
    await queryStockAmount(path, context)
  })

async function queryStockAmount(path: string, { row, block, bill, signal }: RuleContext) {
  const places = placesBelow(block)
  if (!places || !warehouseKey(row.data[goingOut.warehouse])) return
  const stock = await loadStock(bill.session, path, row, signal)
  if (signal.aborted) return
  const taken = spread(
    Number(row.data[goingOut.quantity]) || 0,
    stock.map(({ amount }) => Number(amount) || 0),
  )
  const toPlace = ({ locationid, amount, stdunit }: JsonMap, index: number) => ({
    locationid,
    stocknum: taken[index],
    goodsnum: taken[index],
    storagenum: Number(amount) || 0,
    storagestdunit: stdunit,
  })
  changeRowsTogether(() => {
    places.removeRecords(...placesOf(places, row).map(({ recordId }) => recordId))
    for (const place of stock.map(toPlace)) places.addRecord(place, row)
  })
}

/** Before a save: the places add up, and none gives more than has just been found there. */
export const checkTaken: BillModule['checkBeforeSave'] = async (bill) => {
  const checked = (await checkLocationQuantities(goingOut)?.(bill)) ?? true
  if (checked !== true) return checked
  for (const goods of bill.blocks) {
    const places = placesBelow(goods)
    for (const place of places?.table.rows.values() ?? []) {
      const { storagenum, stocknum } = place.data
      const field = place.findFormField('stocknum')
      if (!field || !place.isNew || storagenum === undefined) continue
      if (Number(stocknum) <= Number(storagenum)) continue
      const code = textOf(places?.ownerOf(place)?.data.goodscode)
      const message = `${code} ${translateKey('warehouse.more_than_stock')}`.trim()
      return { block: places, field, message }
    }
  }
  return true
}
