/*
 * Enters the stock that the company starts with, as bills of module 6341. The products are
 * flattened into one list of specs, which is dealt out over the ten bills, each spec with the same
 * number of cartons. The goods pass through storedRow and get their places by instoreno.
 */
import { products } from '../products.ts'
import { billModule } from './bill.ts'
import { attachments } from './parts.ts'
import { series } from './sample-bills.ts'
import { goodsCome, locations, storedRow } from './warehouse.ts'

const kinds = products.flatMap((product) => product.specs.map((spec) => ({ product, spec })))

/** One bill for each tenth of the range: what lay there when the company began to count. */
const bills = 10
const cartons = 400

export const initialInbound = billModule(6341, {
  caption: { zh: '期初入库', en: 'Initial stock' },
  prefix: 'QC',
  head: 'instoreno instoredate! storageid inopcode inopname remark',
  card: 'instoreno, storageid, inopname instoredate',
  goods: {
    master: 'instoreno',
    quantity: 'num',
    fields: 'instorageid! lotno',
    values: storedRow,
    parts: [locations('instoreno')],
  },
  parts: [attachments()],
  bills: series({
    count: bills,
    perDay: 1,
    endedBefore: 400,
    isInternal: true,
    // Entry 23 leaves a remainder of 3 and so lands in the bill with id 4. With 12 pieces to a
    // carton at 2.5 each, its quantity is 4800 and its amount 12000.
    lines: (id) =>
      kinds
        .filter((_, index) => index % bills === id - 1)
        .map(({ product, spec }) => ({
          product,
          spec,
          cartons,
          quantity: cartons * product.piecesPerCarton,
          price: product.costPrice,
          amount: cartons * product.piecesPerCarton * product.costPrice,
        })),
  }),
  settings: { stock: goodsCome },
})
