// What the codes on boxes and papers stand for in the warehouse.
import { articleOf } from '../bills/article-numbers.ts'
import { call, type Area } from '../calls.ts'
import { quantityOf } from '../data/modules/goods.ts'
import { inboundNotice } from '../data/modules/inbound-notice.ts'
import { purchaseInbound } from '../data/modules/inbound.ts'
import type { BillModule, Row } from '../data/modules/module.ts'
import { outboundNotice, saleOutbound } from '../data/modules/outbound.ts'
import { barcodesOf, product } from '../data/modules/product.ts'
import { storage } from '../data/modules/storage.ts'
import { homeOf } from '../data/warehouses.ts'
import type { Store } from '../store.ts'
import { findRecord, requireModule } from './bills.ts'

/** From which bills the company lets goods be scanned, and the import that takes them over. */
const ways: { module: BillModule; from: BillModule; importKind: number }[] = [
  { module: purchaseInbound, from: inboundNotice, importKind: 631222 },
  { module: saleOutbound, from: outboundNotice, importKind: 633136 },
]

export default (store: Store): Area => {
  const { numbers } = store.stock
  const stock = store.recordsOf(storage)
  // Finds the rows that a scanned code stands for. The code must equal a barcode or number as a
  // whole, case included. The barcodes are gathered anew on each call, so changes to products take
  // effect at once.
  const withCode = (rows: Row[], code: string) => {
    const barcodes = barcodesOf(store.recordsOf(product))
    return rows.filter((row) => {
      // What is printed on old papers and boxes still holds.
      const present = numbers.renew(row)
      const { specno, goodscode } = present
      const barcode = barcodes.get(articleOf(present))
      // The barcode belongs to the present numbers, while the row's own numbers are tried beside
      // them. A row that was written before a renaming is thus found by its old and its new
      // number.
      return [barcode, specno, goodscode, row.specno, row.goodscode].includes(code)
    })
  }

  /** Where an article lies; one that is new in the warehouse has its place, too. */
  const placesOf = (row: Row) => {
    // The row is renewed first, so a notice written under a former number finds stock that lies
    // under the present one.
    const article = articleOf(numbers.renew(row))
    const found = stock.all.filter(
      (place) => articleOf(place) === article && Number(place.amount) > 0,
    )
    // Used only when no place holds any of the article: the row itself then stands in as a single
    // place with amount 0 and no lot. The scanner gets at least one location in either case.
    const { warehouseId, placeId } = homeOf(row)
    const home: Row = {
      ...row,
      instorageid: warehouseId,
      locationid: placeId,
      lotno: '',
      amount: 0,
    }
    return (found.length ? found : [home]).map((place) => ({
      amount: place.amount,
      contractid: 0,
      contracttype: 2,
      goodscode: place.goodscode,
      instorageid: place.instorageid,
      locationid: place.locationid,
      lotno: place.lotno,
      productsource: 0,
      producttype: 0,
      skuno: '',
      specno: place.specno,
      stdunit: place.stdunit,
    }))
  }

  // These calls are the same for all bills; the loop below adds two more to this object for each
  // of the ways.
  const area: Area = {
    'init/bill': call({ value: 'text' }, () => null),
    'init/code': call({ value: 'text', id: 'integer' }, () => []),

    'transfer/code': call({ value: 'text', module_id: 'integer' }, ({ body }) => ({
      data: withCode(stock.all, body.value).filter(({ amount }) => Number(amount) > 0),
      select_fields: Object.entries({
        instorageid: '仓库',
        locationid: '货位',
        lotno: '批号',
        amount: '数量',
      }).map(([field_name, field_caption]) => ({ query_kind: 0, field_name, field_caption })),
    })),

    'otherOutstore/query-store': call(
      { value: 'text', page_size: 'integer', page_index: 'integer' },
      ({ body }) =>
        withCode(stock.all, body.value)
          .filter(({ amount }) => Number(amount) > 0)
          .slice(0, body.page_size),
    ),
  }

  for (const { module, from, importKind } of ways) {
    const sources = store.recordsOf(from)
    // Status '1' is what deleting a record sets, so bills in the trash cannot be scanned.
    const isUnderWay = ({ status }: Row) => status !== '1'

    area[`${module.module}/bill`] = call({ value: 'text' }, ({ body, account: { user } }) => {
      requireModule(user, module)
      const bill = sources.all.find(
        (row) => isUnderWay(row) && row[from.numberField] === body.value,
      )
      // The ids of the import and its detail are built from its kind: 631222 gives 63122201 and
      // 63122202. The id of the bill found here is what the code call below expects as its id. An
      // unknown number is answered with null.
      return bill
        ? {
            moduleid: from.moduleId,
            configname: from.main.caption.zh,
            importkind: importKind,
            importid: importKind * 100 + 1,
            importdetailid: importKind * 100 + 2,
            fieldnameno: from.numberField,
            fieldnamebarcode: 'barcode',
            fieldnamenum: 'goodsnum',
            fieldnamedestnum: 'num',
            extrafield: '',
            id: bill[from.idField],
            master_Field_name: 'id',
          }
        : null
    })

    area[`${module.module}/code`] = call(
      { value: 'text', id: 'integer' },
      ({ body, account: { user } }) => {
        const bill = findRecord(sources, user, body.id)
        // If the bill is not found, there are no rows and the answer is an empty list, not a
        // refusal.
        const rows = bill ? sources.rowsOf('product', bill) : []
        // The import of the same kind decides how the remainder is measured: its leftBy makes the
        // function that tells what of a row is still to be taken over.
        const taken = module.imports?.find(({ kind }) => kind === importKind)
        const leftOf = store.leftBy(taken?.leftBy)
        return withCode(rows, body.value)
          .map((row) => ({
            master_id: `${row.scheduleproductid ?? row.id}`,
            source_guid: row.recguid,
            field_name_num: leftOf([row]).reduce((sum, left) => sum + quantityOf(left), 0),
            locations: placesOf(row),
          }))
          .toSorted((a, b) => Number(!a.field_name_num) - Number(!b.field_name_num))
      },
    )
  }
  return area
}
