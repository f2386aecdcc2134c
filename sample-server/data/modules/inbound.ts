// What comes into the warehouse: one kind of bill for each way in.
import { products } from '../products.ts'
import type { Row } from '../forms/form.ts'
import { supplier, type OwnWords } from '../forms/vocabulary.ts'
import type { Text } from '../../texts.ts'
import { billModule } from './bill.ts'
import { partOf } from './goods.ts'
import type { ModuleId } from './catalogue.ts'
import type { Import, InPlace } from './imports.ts'
import { attachments } from './parts.ts'
import { after, isStory, series, type Origin } from './sample-bills.ts'
import { goesByInspection, goodsCome, listOfGoods, locations, storedRow } from './warehouse.ts'

/**
 * What sets one way in apart from the others. What is left out here falls back in inbound(): no
 * imports, nothing more in the head, and places that are keyed by instoreid.
 */
interface Inbound {
  caption: Text
  prefix: string
  /** What its head has besides. */
  head?: string
  /**
   * Spread after the shared words, so an entry here replaces the shared one of the same name.
   */
  words?: OwnWords
  /** What the warehouse calls this way in. */
  storeType: number
  /** The field of the places with the id of the bill. */
  placesKey?: string
  /** Goods that people write down themselves cost what the company pays for them, whatever their unit. */
  price?: 'costprice'
  /**
   * Gets the row as it was before storedRow, and has the last word on the fields of the stored
   * goods.
   */
  values?: (row: Row, source: Row) => Row
  imports?: Import[]
  bills: Origin
}

/**
 * Makes a whole bill module of the few things that differ. The order within head matters: its
 * first word also goes on the card behind the number, so 'custname custid stockno' shows custname
 * there.
 */
const inbound = (moduleId: ModuleId, bill: Inbound) =>
  billModule(moduleId, {
    caption: bill.caption,
    prefix: bill.prefix,
    head: `instoreno instoredate! instoretype billtype ${bill.head ?? ''} storageid inopname inopcode opcode! opname
      linkno remark`,
    words: {
      // Only those without a module of their own have to name it.
      instoretype: ['入库类型', 'Way in', 'Dict_InstoreType', { is_visible: moduleId === 6316 }],
      billtype: ['红字', 'Reversal', 'int', { dict_name: 'DictBoolean' }],
      linkno: ['关联单号', 'Belongs to', 'text', { length: 50 }],
      opcode: ['制单人', 'Made by'],
      ...bill.words,
    },
    card: `instoreno, ${bill.head ? `${bill.head.split(' ')[0]}, ` : ''}storageid, inopname instoredate`,
    overview: 'instoreno storageid instoredate',
    goods: {
      master: 'instoreid',
      key: 'instoreproductid',
      quantity: 'num',
      price: bill.price,
      ...listOfGoods('num', 'instorageid'),
      fields: 'instorageid! lotno skuno isgift contracttype contractno',
      words: {
        skuno: ['特征码', 'SKU', 'text', { length: 50 }],
        isgift: ['赠品', 'Gift', 'DictBoolean'],
        contracttype: ['合同类型', 'Kind of contract', 'Dict_ContractType'],
      },
      // Later spreads win, so a way in can change what storedRow and the defaults have set. With a
      // contractno the contracttype is '0', without one it is '2'.
      values: (row, _bill, source) => ({
        ...storedRow(row),
        isgift: '0',
        contracttype: row.contractno ? '0' : '2',
        ...bill.values?.(row, source),
      }),
      parts: [locations(bill.placesKey ?? 'instoreid')],
    },
    parts: [attachments()],
    settings: { imports: bill.imports ?? [], stock: goodsCome },
    bills: bill.bills,
    // The number becomes text for the dictionary field. It doesn't identify the module: 6311 and
    // 6313 both store '0', while 6312, 6314 and 6341 store '1'.
    values: () => ({ instoretype: `${bill.storeType}`, billtype: 0 }),
  })

/** Only a part of what went out comes back. */
const tenth = (row: Row) => partOf(row, Math.ceil(Number(row.num) / 10))

/**
 * Its second import takes from bills of its own module, and no more than other bills of that
 * module have left of them.
 */
export const productionInbound = inbound(6311, {
  caption: { zh: '生产入库', en: 'Production inbound' },
  prefix: 'SR',
  head: 'produceno contractno',
  storeType: 0,
  imports: [
    { kind: 631101, from: 2000, leftBy: [6311, 6321] },
    { kind: 631103, from: 6311, leftBy: [6311] },
  ],
  bills: after(2000, { days: 15, when: (order) => !isStory(order) }),
})

/**
 * The direct import from 2101 has to count 6301 too, because a notice has already taken on its
 * goods. The import from a notice needs only the two modules that come after one.
 */
export const purchaseInbound = inbound(6312, {
  caption: { zh: '采购入库', en: 'Purchase inbound' },
  prefix: 'RK',
  head: 'custname custid stockno',
  words: { custname: supplier },
  storeType: 1,
  placesKey: 'instoreno',
  imports: [
    { kind: 631222, from: 6301, leftBy: [6312, 6321] },
    { kind: 631223, from: 6312, leftBy: [6312] },
    { kind: 631228, from: 2101, leftBy: [6301, 6312, 6321], menu: '直接入库' },
  ],
  bills: after(6301, { days: 5, when: (notice) => !goesByInspection(notice) }),
})

// tenth rounds up, so 25 pieces come back as 3 and a single one still as 1: a row with a positive
// quantity doesn't shrink to nothing.
inbound(6313, {
  caption: { zh: '生产退料', en: 'Production return' },
  prefix: 'TL',
  price: 'costprice',
  storeType: 0,
  placesKey: 'instoreno',
  imports: [{ kind: 631301, from: 501 }],
  values: tenth,
  bills: series({ count: 24, perDay: 1, isInternal: true }),
})

// The samples follow the bills of 6331 whose id is divisible by eight, such as 8, 16 and 24,
// unless they belong to a story.
inbound(6314, {
  caption: { zh: '销售退货', en: 'Sales return' },
  prefix: 'TH',
  price: 'costprice',
  head: 'custname custid contractno',
  storeType: 1,
  placesKey: 'instoreno',
  imports: [{ kind: 631401, from: 501 }],
  values: tenth,
  bills: after(6331, { days: 12, when: (bill) => !isStory(bill) && Number(bill.id) % 8 === 0 }),
})

/** Those of the goods that have been found good, or bad: each has a guid of its own, by which it is counted. */
const checked =
  (column: string): InPlace =>
  (row) => {
    // Zero or a missing number yields an empty list, which drops the row. Otherwise the column is
    // added to the guid, so a row g with both good and bad pieces becomes g-eligiblenum and
    // g-uneligiblenum.
    const quantity = Number(row[column])
    return quantity ? { ...row, ...partOf(row, quantity), recguid: `${row.recguid}-${column}` } : []
  }
const accepted = checked('eligiblenum')
const rejected = checked('uneligiblenum')

// One inspection can be taken over twice, for its rejected and for its accepted goods. Both count
// against 6315, but under different guids, so neither uses up what is left of the other. The
// sample bills go through the same accepted as the import does, and so carry the guids by which
// that import counts.
inbound(6315, {
  caption: { zh: '质检入库', en: 'Checked inbound' },
  prefix: 'ZR',
  head: 'custname custid stockno',
  words: { custname: supplier },
  storeType: 8,
  imports: [
    {
      kind: 631501,
      from: 6321,
      menu: '不合格品入库',
      caption: { zh: '不合格品入库', en: 'Put rejected goods into stock' },
      inPlace: rejected,
      leftBy: [6315],
    },
    {
      kind: 631502,
      from: 6321,
      menu: '合格品入库',
      caption: { zh: '合格品入库', en: 'Put accepted goods into stock' },
      inPlace: accepted,
      leftBy: [6315],
    },
    { kind: 631523, from: 6315, leftBy: [6315] },
  ],
  bills: after(6321, { days: 5, inPlace: accepted }),
})

inbound(6316, {
  caption: { zh: '其他入库', en: 'Other inbound' },
  prefix: 'QR',
  price: 'costprice',
  storeType: 6,
  values: tenth,
  imports: [
    { kind: 631601, from: 501 },
    { kind: 631603, from: 6316, leftBy: [6316] },
  ],
  bills: series({ count: 30, perDay: 1, isInternal: true }),
})

/**
 * The position in this list decides which bill an entry goes to, so a change in the order of
 * products or specs moves stock between bills.
 */
const range = products.flatMap((product) => product.specs.map((spec) => ({ product, spec })))
/** One bill for each tenth of the range: what lay there when the company began to count. */
const firstBills = 10
const cartons = 400

inbound(6341, {
  caption: { zh: '期初入库', en: 'Opening stock' },
  prefix: 'QC',
  storeType: 1,
  placesKey: 'instoreno',
  bills: series({
    count: firstBills,
    perDay: 1,
    endedBefore: 400,
    isInternal: true,
    withPacking: true,
    // Deals the range out in turn: bill 1 gets the entries 0, 10, 20 and so on, bill 10 gets 9,
    // 19, 29. This relies on ids that run from 1 to firstBills.
    lines: (id) =>
      range
        .filter((_, index) => index % firstBills === id - 1)
        .map(({ product, spec }) => {
          // Stock is counted in pieces: with 24 to a carton, 400 cartons make 9600.
          const quantity = cartons * product.piecesPerCarton
          return { product, spec, quantity, price: product.costPrice }
        }),
  }),
})
