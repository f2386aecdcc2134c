/*
 * Turns the balance of the warehouses into rows shaped like those of a bill. The rows are built
 * anew from the entries at each read, so nothing but the numbers given to keys is kept here.
 * Looking one up by number goes through the same list, which gives numbers to new entries too.
 */
import { unitRateOf } from '../data/modules/goods.ts'
import type { BillModule, Records, Row } from '../data/modules/module.ts'
import { barcodesOf } from '../data/modules/product.ts'
import { articleOf } from './article-numbers.ts'
import { ModuleRecords } from './records.ts'
import type { StockEntry } from './stock.ts'

/** What lies in the warehouses, as records that can be listed and taken over. */
export class StockRecords extends ModuleRecords {
  /** An article keeps its number in each place. */
  private readonly ids = new Map<string, number>()

  constructor(
    module: BillModule,
    private readonly entries: () => StockEntry[],
    private readonly products: Records,
  ) {
    super(module)
  }

  override get all(): Row[] {
    const barcodes = barcodesOf(this.products)
    return this.entries().map((entry) => ({
      ...this.toRow(entry),
      barcode: barcodes.get(articleOf(entry.row)) ?? '',
    }))
  }

  override find(id: number): Row | undefined {
    return this.all.find((row) => row.id === id)
  }

  private toRow({ key, row, warehouseId, placeId, lotNo, quantity }: StockEntry): Row {
    // Keys are never dropped from the map, so its size plus one is always a free number.
    const id = this.ids.get(key) ?? this.ids.size + 1
    this.ids.set(key, id)
    // Quantities are in pieces, so a price of 120 at a rate of 12 becomes 10.
    const rate = unitRateOf(row)
    return {
      ...row,
      unitrate: 1,
      price: Number(row.price ?? 0) / rate,
      id,
      recguid: `stock-${id}`,
      instorageid: warehouseId,
      storageid: warehouseId,
      locationid: placeId,
      lotno: lotNo,
      contracttype: '2',
      amount: quantity,
      goodsnum: quantity,
      num: quantity,
      goodsunit: row.stdunit || row.goodsunit,
      status: '0',
      approvestatus: '2',
      execstatus: '1',
      key,
    }
  }
}
