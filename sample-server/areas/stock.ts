// The warehouses, and what lies in them.
import { searchFields, searchRecords } from '../bills/search.ts'
import { call, type Area } from '../calls.ts'
import { counting } from '../data/modules/counting.ts'
import { movement } from '../data/modules/movement.ts'
import type { BillModule, Row } from '../data/modules/module.ts'
import { sale } from '../data/modules/sale.ts'
import { places, warehouseParameters } from '../data/warehouses.ts'
import { queryRows } from '../lists.ts'
import type { Store } from '../store.ts'
import { requireModule, showRecord, visibleRows } from './bills.ts'

/**
 * In this call 0 as storage_id means any warehouse, as the field itself must be given.
 */
const stockFields = {
  goods_code: 'text',
  spec_no: 'text?',
  storage_id: 'integer',
  lot_no: 'text?',
  sku_no: 'text?',
  contract_id: 'integer',
} as const

/** What a row of goods says of itself that is to be moved. */
const movedFields = {
  instore_product_id: 'integer?',
  spec_id: 'integer?',
  goods_code: 'text',
  spec_no: 'text?',
  lot_no: 'text?',
  sku_no: 'text?',
  product_source: 'integer?',
  instorage_id: 'integer?',
  contract_id: 'integer?',
  contract_type: 'text?',
  location_id: 'integer',
  allow_num: 'number',
  loca_allow_num: 'number',
  trans_property: 'text?',
} as const

/**
 * The part that the bodies of three calls have in common, so that testOf can serve each of them.
 */
interface AskedGoods {
  goods_code: string
  spec_no?: string | null | undefined
}

export default (store: Store): Area => {
  /** Tells whether goods are those that a bill asks for: it may call them by a former number, and so may they. */
  const testOf = ({ goods_code, spec_no }: AskedGoods) => {
    const { numbers } = store.stock
    // The asked numbers are renewed once, here, and those of a row at every test. If A1 was
    // renamed B1, asking for either finds rows that bear either.
    const asked = numbers.renew({ goodscode: goods_code, specno: spec_no })
    return (row: Row) => {
      const { goodscode, specno } = numbers.renew(row)
      // Without a specification, every one of the article fits.
      return goodscode === asked.goodscode && (!asked.specno || specno === asked.specno)
    }
  }

  // Reads the entries of the stock, which part goods by warehouse, place and lot; one article can
  // therefore give several lines. Entries at zero or below are left out.
  const amounts = call(stockFields, ({ body }) => {
    const isAsked = testOf(body)
    return store.stock.entries
      .filter(
        ({ row, warehouseId, lotNo, quantity }) =>
          quantity > 0 &&
          isAsked(row) &&
          (!body.storage_id || warehouseId === body.storage_id) &&
          (!body.lot_no || lotNo === body.lot_no),
      )
      .map(({ row, warehouseId, placeId, lotNo, quantity }) => ({
        amount: quantity,
        contractid: 0,
        contracttype: 0,
        goodscode: row.goodscode,
        instorageid: warehouseId,
        locationid: placeId,
        lotno: lotNo,
        productsource: 0,
        producttype: 0,
        skuno: '',
        specno: row.specno,
        stdunit: row.stdunit,
      }))
  })

  // Makes the call that takes one row of goods out of a bill. `key` names the column that holds
  // the row's id in that module. The answer is 0 when the row is gone and 1 when no bill has it.
  const abandonDetail = (module: BillModule, key: string) =>
    call({ detail_id: 'integer' }, ({ body, account: { user } }) => {
      requireModule(user, module)
      const records = store.recordsOf(module)
      const isMeant = (row: Row) => row[key] === body.detail_id
      // The call names only the row, so the bill is found by searching the goods of all bills of
      // the module.
      const bill = records.all.find((head) => records.rowsOf('product', head).some(isMeant))
      if (!bill) return { data: 1 }
      const left = records.rowsOf('product', bill).filter((row) => !isMeant(row))
      // Shows the bill as it will be: the remaining goods, and every other table as it is stored.
      // The check compares this with the present state before anything is put, so a refusal leaves
      // the bill whole.
      const rowsOf = (table: string) => (table === 'product' ? left : records.rowsOf(table, bill))
      store.stock.check(records, { before: bill, after: { head: bill, rowsOf } })
      records.putRows('product', bill, left)
      records.put({ ...bill })
      return { data: 0 }
    })

  return {
    'store/location': call({}, () =>
      places.map(({ id, warehouseId, name }) => ({
        storageid: warehouseId,
        distinctid: id,
        distinctname: name,
      })),
    ),

    'store/parameter': call({}, () =>
      Object.entries(warehouseParameters).map(([id, isOn]) => ({
        param_id: Number(id),
        param_value: isOn ? '1' : '0',
      })),
    ),

    'store/amount': amounts,
    'otherOutstore/storage': amounts,

    // From which places goods can be moved: those of a contract lie in any warehouse.
    'transfer/storage-detail': call(movedFields, ({ body }) => {
      // Lists one line per entry, not per place, so two lots at the same place stay two lines. A
      // missing or zero warehouse or place sets no condition. The id of a line is only its
      // position in this answer, counted from 1.
      const isAsked = testOf(body)
      return store.stock.entries
        .filter(
          ({ row, warehouseId, placeId, lotNo, quantity }) =>
            quantity > 0 &&
            isAsked(row) &&
            (!body.lot_no || lotNo === body.lot_no) &&
            (!body.instorage_id || warehouseId === Number(body.instorage_id)) &&
            (!body.location_id || placeId === Number(body.location_id)),
        )
        .map(({ placeId, quantity }, index) => ({
          id: index + 1,
          inlocationid: placeId,
          stocknum: 0,
          num: 0,
          unitrate: 1,
          allownum: quantity,
          locaallownum: quantity,
        }))
    }),

    'transfer/abandon-detail': abandonDetail(movement, 'transferproductid'),
    'check/abandon-detail': abandonDetail(counting, 'checkproductid'),

    // Contracts under way that have sold the goods.
    'transfer/contract': call(
      { ...searchFields, goods_code: 'text', spec_no: 'text', contract_id: 'integer' },
      ({ body, account: { user } }) => {
        const records = store.recordsOf(sale)
        const isAsked = testOf(body)
        // Used twice: its length tells whether a contract has sold the goods, and its rows are
        // added up for the answer.
        const soldIn = (contract: Row) => records.rowsOf('product', contract).filter(isAsked)
        // Starts from the rows that this user may see, and leaves out the contract named in the
        // body.
        const running = visibleRows(records, user).filter(
          (row) => row.execstatus === '1' && row.id !== body.contract_id && soldIn(row).length,
        )
        // The sort stands after the spread of the body and so replaces any order that the body
        // asks for.
        const found = queryRows(searchRecords(records, running, body), {
          ...body,
          sort: [{ field_name: 'id', order: 1 }],
        })
        // leftnum adds up goodsnum over the matching rows of the contract: rows of 30 and 20 give
        // 50, and its other goods do not count.
        return found.map((contract) => ({
          ...showRecord(contract, sale, user),
          contractid: contract.id,
          leftnum: soldIn(contract).reduce((sum, { goodsnum }) => sum + Number(goodsnum), 0),
        }))
      },
    ),
  }
}
