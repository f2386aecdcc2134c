/*
 * Moves stock from one warehouse to another, and lets such a bill be taken back. A sample bill
 * takes about a tenth of what an article has, names the warehouse of its home as the old one and
 * another as the new, and `details` gives each goods row the place that it leaves. `goodsMove`
 * joins these rows to their goods by guid and turns a move into two changes that cancel out, so
 * the total stock stays the same. `abandon` only resets the statuses of a bill, after it has asked
 * whether the goods are still there.
 */
import { formGroup, type Row } from '../forms/form.ts'
import { fields } from '../forms/vocabulary.ts'
import { homeOf, places, warehouses } from '../warehouses.ts'
import { billModule, type Part } from './bill.ts'
import { partOf, unitRateOf } from './goods.ts'
import { path, type StockChange } from './module.ts'
import { attachments } from './parts.ts'
import { series } from './sample-bills.ts'

const unseen = { is_visible: false }
const fixed = { is_readonly: true }

/** The places that the goods come from. */
const details: Part = ({ goodsOf }) =>
  formGroup(
    'detail',
    { zh: '货位明细', en: 'Locations' },
    635171,
    fields('id transferid recguid sourceguid inlocationid stocknum! num unitrate allownum', {
      transferid: ['transferid', 'transferid', 'int', unseen],
      inlocationid: ['货位', 'Location', 'Dict_Location', fixed],
      stocknum: ['调拨数量', 'To move', 'decimal'],
      num: ['数量', 'Quantity', 'decimal', unseen],
      allownum: ['可调拨数量', 'Can be moved', 'decimal', fixed],
    }),
    {
      master: 'transferid',
      structure: { catalog_id: 635107 },
      list: {
        card: [['inlocationid', 'stocknum'], ['allownum']],
        columns: ['inlocationid', 'stocknum', 'allownum'],
      },
      // One row for each goods row, under the same id. `sourceguid` must stay the guid of the
      // goods, as `goodsMove` finds them by it; the row's own guid gets a suffix to differ from
      // that.
      rows: (bill) =>
        goodsOf(bill).map(({ id, recguid, productid, num }) => ({
          id,
          transferid: bill.id,
          recguid: `${recguid}-place`,
          sourceguid: recguid,
          inlocationid: homeOf({ productid }).placeId,
          stocknum: num,
          num,
          unitrate: 1,
          allownum: num,
        })),
    },
  )

/** Goods leave their place for the first one of another warehouse, or of their own if they lie in none yet. */
function goodsMove(goods: Row[], detailsOf: Row[]): StockChange[] {
  return detailsOf.flatMap((detail) => {
    const row = goods.find(({ recguid }) => recguid === detail.sourceguid)
    // A place whose goods are no longer on the bill moves nothing.
    if (!row) return []
    // What came back may lie in no place yet.
    const from = places.find(({ id }) => id === Number(detail.inlocationid)) ?? {
      id: 0,
      warehouseId: Number(row.instorageid),
    }
    const target = Number(row.newstorageid)
    // Goods without a place have id 0, so they don't count as there even if the warehouse is the
    // right one: that is how they get their first place in it.
    const isThere = from.id > 0 && from.warehouseId === target
    // If the new warehouse is missing or has no places, `to` falls back to `from` itself, and the
    // comparison by identity below then yields no change.
    const to = (!isThere && places.find(({ warehouseId }) => warehouseId === target)) || from
    const lotNo = `${row.lotno ?? ''}`
    const change = ({ id, warehouseId }: typeof from, quantity: number) => ({
      row,
      warehouseId,
      placeId: id,
      lotNo,
      quantity,
    })
    // The places count in the unit of the goods row, the stock in that of the article: 5 at a rate
    // of 12 take 60 from one place and add 60 to the other.
    const quantity = Number(detail.stocknum) * unitRateOf(row)
    return to === from ? [] : [change(from, -quantity), change(to, quantity)]
  })
}

/**
 * With a single warehouse this gives back the same one.
 */
const otherWarehouse = (id: number) =>
  (warehouses.find((warehouse) => warehouse.id !== id) ?? { id }).id

export const abandon = path(
  { bill_id: 'integer' },
  ({ body, records, requireEditor, requireInStock }) => {
    // Both checks must come before `put`: whoever may not edit is refused before the bill is
    // looked up, and a bill whose goods have gone on keeps its statuses.
    requireEditor()
    const bill = records.find(body.bill_id)
    if (!bill) return { data: 1 }
    requireInStock(bill)
    // Writes a copy, so the record found stays untouched. `findTaker` passes over bills with
    // status '1', so this one no longer holds the goods that it took.
    records.put({ ...bill, approvestatus: '0', execstatus: '0', status: '1' })
    return { data: 0 }
  },
)

export const movement = billModule(6351, {
  caption: { zh: '库存调拨', en: 'Stock transfer' },
  prefix: 'DB',
  head: 'transferno writetime! transfertype opcode! opname remark',
  words: {
    transfertype: ['调拨类型', 'Kind', 'DictTransferType'],
    opcode: ['制单人', 'Made by'],
  },
  card: 'transferno, transfertype, opcode writetime',
  goods: {
    master: 'transferid',
    key: 'transferproductid',
    quantity: 'num',
    fields: `allownum instorageid newstorageid! lotno contracttype contractno contractid newcontracttype newcontractno
      newcontractid`,
    words: {
      num: ['调拨数量', 'To move', 'decimal'],
      // What can be moved is counted in pieces.
      goodsunit: ['单位', 'Unit', 'DictNumUnt', fixed],
      unitrate: ['每单位件数', 'Pieces per unit', 'decimal', { is_visible: false }],
      amount: ['库存数量', 'In stock', 'decimal', fixed],
      allownum: ['可调拨数量', 'Can be moved', 'decimal', fixed],
      instorageid: ['原仓库', 'From warehouse', 'DictStorage', fixed],
      newstorageid: ['新仓库', 'To warehouse', 'DictStorage'],
      contracttype: ['原合同类型', 'Kind of contract', 'Dict_ContractType', fixed],
      contractno: ['原合同号', 'From contract', 'text', { ...fixed, length: 50 }],
      newcontracttype: ['新合同类型', 'Kind of new contract', 'Dict_ContractType'],
      newcontractno: ['新合同号', 'To contract', 'text', { length: 50 }],
      newcontractid: ['newcontractid', 'newcontractid', 'int', unseen],
    },
    values: (row) => {
      const { warehouseId } = homeOf(row)
      // Rounded up, so that a small stock still moves something: of 95 pieces 10 move, of 3 pieces
      // 1. `amount` below reads the unreduced row and stays 95.
      const moved = Math.ceil(Number(row.num) / 10)
      return {
        ...partOf(row, moved),
        amount: row.num,
        allownum: moved,
        instorageid: warehouseId,
        newstorageid: otherWarehouse(warehouseId),
        contracttype: '2',
        newcontracttype: '2',
      }
    },
    parts: [details],
  },
  parts: [attachments()],
  settings: {
    imports: [
      {
        kind: 635110,
        from: 1700,
        menu: '库存产品调拨',
        goods: { amount: 'goodsnum', allownum: 'goodsnum' },
      },
      {
        kind: 63511,
        from: 6371,
        goods: { amount: 'amount', allownum: 'amount', locationid: 'locationid' },
      },
    ],
    stock: goodsMove,
    paths: { abandon },
  },
  bills: series({ count: 24, perDay: 1, isInternal: true }),
  values: () => ({ transfertype: '1' }),
})
