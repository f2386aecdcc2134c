// The warehouses, and what lies in them.
import { call, type Area } from '../calls.ts'
import { places, warehouseParameters } from '../data/warehouses.ts'
import type { Store } from '../store.ts'

const stockFields = {
  goods_code: 'text',
  spec_no: 'text?',
  storage_id: 'integer',
  lot_no: 'text?',
  sku_no: 'text?',
  contract_id: 'integer',
} as const

export default (store: Store): Area => {
  const amounts = call(stockFields, ({ body }) =>
    store.stock.entries
      .filter(
        ({ row, warehouseId, lotNo, quantity }) =>
          quantity > 0 &&
          row.goodscode === body.goods_code &&
          (!body.spec_no || row.specno === body.spec_no) &&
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
      })),
  )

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
  }
}
