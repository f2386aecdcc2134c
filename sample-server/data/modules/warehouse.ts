// What the bills of the warehouse have in common.
import { formGroup, type Row } from '../forms/form.ts'
import { fields } from '../forms/vocabulary.ts'
import { homeOf } from '../warehouses.ts'
import type { Part } from './bill.ts'
import { quantityOf, round, sumOf, unitRateOf } from './goods.ts'
import type { BillModule, StockChange } from './module.ts'
import { isStory } from './sample-bills.ts'

/** What the goods of a bill say of their warehouse, whichever of these fields it has. */
export function storedRow(row: Row): Row {
  const { warehouseId } = homeOf(row)
  return { instorageid: warehouseId, outstorageid: warehouseId, lotno: '' }
}

/** What lists show of goods: one article can come from two warehouses. */
export const listOfGoods = (quantity: string, warehouse: string) => ({
  card: `goodscname, goodscode specno, ${quantity} goodsunit, ${warehouse} lotno`,
  columns: `goodscode specno goodscname ${quantity} goodsunit ${warehouse} lotno price amount`,
})

/** Where most goods of a bill lie: it stands for those that don't name a warehouse of their own. */
export function placeOfBill(goods: Row[]) {
  const places = goods.map(
    (row) => Number(row.instorageid ?? row.outstorageid) || homeOf(row).warehouseId,
  )
  const count = (id: number) => places.filter((place) => place === id).length
  return places.toSorted((a, b) => count(b) - count(a))[0]
}

/** Some of what was announced is inspected before it comes in. */
export const goesByInspection = (notice: Row) => !isStory(notice) && Number(notice.id) % 5 === 0

/** What two modules call the key of a place; the others call it "id". */
const placeIds: Partial<Record<number, string>> = {
  6316: 'instoreproductlocid',
  6334: 'outstoreproductlocid',
}

/** The places where the goods of a bill are put, or taken from. They belong to the goods by the guid of these. */
export const locations =
  (master: string): Part =>
  ({ moduleId, goodsOf }) => {
    const idField = placeIds[moduleId] ?? 'id'
    return formGroup(
      'location',
      { zh: '货位明细', en: 'Locations' },
      moduleId * 100 + 71,
      fields(
        `${idField} ${master} recguid instorageid locationid! stocknum! goodsnum unitrate storagenum`,
        {
          [idField]: [idField, idField, 'int', { is_visible: false }],
          [master]: [master, master, 'int', { is_visible: false }],
          stocknum: ['货位数量', 'Quantity', 'decimal'],
          goodsnum: ['数量', 'Quantity', 'decimal', { is_visible: false }],
          storagenum: ['现有库存', 'In stock', 'decimal', { is_readonly: true }],
        },
      ),
      {
        master,
        idField,
        structure: { catalog_id: moduleId * 100 + 7 },
        // Whoever takes goods out wants to know how many there are.
        list: {
          card: [['locationid', 'stocknum'], ...(master === 'outstoreid' ? [['storagenum']] : [])],
          columns: ['locationid', 'stocknum', ...(master === 'outstoreid' ? ['storagenum'] : [])],
        },
        rows: (bill) =>
          goodsOf(bill).map((row) => {
            const { warehouseId, placeId } = homeOf(row)
            const quantity = row.num ?? row.goodsnum
            return {
              [idField]: row.id,
              [master]: bill.id,
              recguid: row.recguid,
              instorageid: warehouseId,
              locationid: placeId,
              stocknum: quantity,
              goodsnum: quantity,
              unitrate: 1,
            }
          }),
      },
    )
  }

/** What a bill changes in each place: goods that have no place, or not all of them, lie in the warehouse itself. */
function changes(
  goods: Row[],
  placesOfGoods: Row[],
  quantityIn: (row: Row) => number,
): StockChange[] {
  return goods.flatMap((row) => {
    const own = placesOfGoods.filter(({ recguid }) => recguid === row.recguid)
    const unplaced = round(quantityOf(row) - sumOf(own, 'stocknum'), 3)
    const rest = { locationid: 0, stocknum: unplaced }
    return (unplaced ? [...own, rest] : own).map((part) => ({
      row,
      warehouseId: Number(row.instorageid ?? row.outstorageid),
      placeId: Number(part.locationid),
      lotNo: `${row.lotno ?? ''}`,
      quantity: quantityIn(part) * unitRateOf(row),
    }))
  })
}

/** A reversal takes back what has come in, whether its quantities are written below 0 or not. */
export const goodsCome: BillModule['stock'] = (goods, placesOfGoods, { billtype }) =>
  changes(goods, placesOfGoods, ({ stocknum }) =>
    Number(billtype) === 1 ? -Math.abs(Number(stocknum)) : Number(stocknum),
  )

export const goodsLeave: BillModule['stock'] = (goods, placesOfGoods) =>
  changes(goods, placesOfGoods, ({ stocknum }) => -Number(stocknum))
