// What leaves the warehouse: notices of it, and one kind of bill for each way out.
import type { Row } from '../forms/form.ts'
import { supplier, type OwnWords } from '../forms/vocabulary.ts'
import type { Text } from '../../texts.ts'
import { billModule } from './bill.ts'
import type { ModuleId } from './catalogue.ts'
import { partOf, toPacking } from './goods.ts'
import { same, type Import } from './imports.ts'
import { path } from './module.ts'
import { attachments } from './parts.ts'
import { after, isStory, series, type Origin } from './sample-bills.ts'
import { listOfGoods, goodsLeave, locations, storedRow } from './warehouse.ts'

const goodsWords: OwnWords = {
  skuno: ['特征码', 'SKU', 'text', { length: 50 }],
  isgift: ['赠品', 'Gift', 'DictBoolean'],
  contracttype: ['合同类型', 'Kind of contract', 'Dict_ContractType'],
}

/** Goods that name no contract of their own leave for that of their bill. */
function contractOf(row: Row, bill: Row): Row {
  // An empty text counts as no contract, too, hence `||` and not `??`. The type follows from the
  // result: '0' with a contract number from either of them, '2' if both lack one.
  const contractno = row.contractno || bill.contractno
  return { contractno, contracttype: contractno ? '0' : '2' }
}

const headWords: OwnWords = {
  opcode: ['制单人', 'Made by'],
  linkname: [
    '联系人',
    'Contact',
    'DictCustLinkerFast',
    { parent_field_name: '_custname', parent_dict_field_name: 'custid' },
  ],
}

/** What a contract has sold leaves with a notice, or at once. */
const soldByContract = {
  from: 1700,
  goods: same('contractno'),
  leftBy: [6330, 6331],
} satisfies Partial<Import>

/**
 * `leftnum` falls with the bills of 6331 and 6334. The same two stand in `leftBy` of the imports
 * from 6330 further down; a new way out for notices has to be added in all of these places.
 */
export const outboundNotice = billModule(6330, {
  caption: { zh: '出库通知', en: 'Outbound notice' },
  prefix: 'CT',
  head: `scheduleno senddate! custname custid linkname linktel contractno opcode! opname tasktype leftnum isfinish
    remark`,
  words: {
    ...headWords,
    senddate: ['通知日期', 'Notice date', 'date'],
    leftnum: ['未出库数量', 'Still to go', 'decimal', { is_readonly: true }],
    isfinish: ['手动完成', 'Completed by hand', 'int', { is_visible: false }],
  },
  card: 'scheduleno, custname, leftnum contractno, opcode senddate',
  goods: {
    master: 'scheduleid',
    key: 'scheduleproductid',
    fields: 'lotno skuno isgift contracttype contractno',
    words: goodsWords,
    values: (row, head) => ({ lotno: '', isgift: '0', ...contractOf(row, head) }),
  },
  parts: [attachments()],
  settings: {
    // Whoever is at the gate deals with them.
    isShared: true,
    remaining: { field: 'leftnum', later: [6331, 6334] },
    imports: [
      { kind: 633001, from: 501 },
      { ...soldByContract, kind: 633002 },
    ],
    paths: {
      complete: path(
        { bill_id: 'integer', type: 'integer' },
        ({ body, records, requireEditor }) => {
          // The module is shared, so people who can't edit see the notices as well; this keeps
          // them from completing one.
          requireEditor()
          const notice = records.find(body.bill_id)
          // Type 0 completes the notice, any other number opens it again. An unknown id writes
          // nothing and is answered with false.
          if (notice) records.put({ ...notice, isfinish: body.type === 0 ? 1 : 0 })
          return !!notice
        },
      ),
    },
  },
  bills: after(1700, { days: 33 }),
  // Every seventh notice outside the story gets task type 1: id 14 does, id 15 doesn't.
  // `saleOutbound` leaves these out when it makes its sample bills.
  values: (draft) => ({ tasktype: !draft.isStory && draft.id % 7 === 0 ? 1 : 0, isfinish: 0 }),
})

interface Outbound {
  caption: Text
  prefix: string
  /** What its head has besides. */
  head?: string
  words?: OwnWords
  /** What the warehouse calls this way out. */
  outType?: number
  /** Goods that people write down themselves cost what the company pays for them, whatever their unit. */
  price?: 'costprice'
  /**
   * Gets the goods row as it came, and what it returns wins over the values that all ways out
   * share.
   */
  values?: (row: Row) => Row
  imports?: Import[]
  bills: Origin
}

/**
 * Builds every way out from the same head, goods, places and effect on the stock; `bill` adds what
 * differs. The first word of `bill.head` also becomes the second field of card and overview, so
 * the order of words there matters: 'custname custid' shows the customer, 'produceno' the order.
 * Its words come after the common ones and can replace them.
 */
const outbound = (moduleId: ModuleId, bill: Outbound) =>
  billModule(moduleId, {
    caption: bill.caption,
    prefix: bill.prefix,
    head: `outstoreno writetime! outtype billtype ${bill.head ?? ''} storageid outopname outopcode opcode opname remark`,
    words: {
      ...headWords,
      outtype: ['出库类型', 'Way out', 'int', { is_visible: false }],
      billtype: ['红字', 'Reversal', 'int', { is_visible: false }],
      ...bill.words,
    },
    card: `outstoreno, ${bill.head ? `${bill.head.split(' ')[0]}, ` : ''}storageid, outopname writetime`,
    overview: `outstoreno ${bill.head ? `${bill.head.split(' ')[0]} ` : ''}storageid outopname writetime`,
    goods: {
      master: 'outstoreid',
      price: bill.price,
      ...listOfGoods('goodsnum', 'outstorageid'),
      fields: 'outstorageid! lotno skuno contracttype contractno',
      words: goodsWords,
      // The order decides: the contract is put over the stored row, and the bill's own values over
      // both. `tenth` works on the original row, so with 95 pieces it hands on 10, whatever the
      // two before it have set.
      values: (row, head) => ({
        ...storedRow(row),
        ...contractOf(row, head),
        ...bill.values?.(row),
      }),
      parts: [locations('outstoreid')],
    },
    parts: [attachments()],
    settings: { imports: bill.imports ?? [], stock: goodsLeave },
    bills: bill.bills,
    // A way out that names no type gets 0, as the purchase return does.
    values: () => ({ outtype: bill.outType ?? 0, billtype: 0 }),
  })

/** Of most goods only some leave in these ways. */
const tenth = (row: Row) => partOf(row, Math.ceil(Number(row.goodsnum) / 10))

const ofCustomer = 'custname custid linkname linktel contractno'

/**
 * Goods come straight from a contract or by way of a notice. `leftBy` lists all modules that draw
 * on the same remainder: contracts are used up by notices and sales, notices by sales and other
 * outbound bills.
 */
export const saleOutbound = outbound(6331, {
  caption: { zh: '销售出库', en: 'Sales outbound' },
  prefix: 'CK',
  head: ofCustomer,
  outType: 0,
  imports: [
    { ...soldByContract, kind: 633101, menu: '销售出库' },
    { kind: 633102, from: 501 },
    { kind: 633136, from: 6330, leftBy: [6331, 6334] },
  ],
  bills: after(6330, { days: 5, when: ({ tasktype }) => tasktype !== 1 }),
})

// The import and the sample bills both pass `toPacking`, so that a bill made by hand from an order
// holds the same kind of goods as a sample one. Orders of the story get no sample bill.
outbound(6332, {
  caption: { zh: '生产领料', en: 'Production outbound' },
  prefix: 'LL',
  price: 'costprice',
  head: 'produceno',
  outType: 1,
  imports: [
    { kind: 633201, from: 2000, inPlace: toPacking, leftBy: [6332] },
    { kind: 633202, from: 501 },
  ],
  bills: after(2000, { days: 5, inPlace: toPacking, when: (order) => !isStory(order) }),
})

// Only every sixth receipt outside the story has a return, say 12 and 18, and just a tenth of its
// goods, rounded up, goes back. The words for `custname` are replaced, as the partner here is a
// supplier.
outbound(6333, {
  caption: { zh: '采购退货', en: 'Purchase return' },
  prefix: 'CR',
  price: 'costprice',
  head: 'custname custid stockno',
  words: { custname: supplier },
  values: tenth,
  imports: [{ kind: 633301, from: 501 }],
  bills: after(6312, { days: 6, when: (bill) => !isStory(bill) && Number(bill.id) % 6 === 0 }),
})

// Its sample bills come from a series and follow no notice, yet people can import notices here,
// which then count as taken just as by a sale.
outbound(6334, {
  caption: { zh: '其他出库', en: 'Other outbound' },
  prefix: 'QK',
  price: 'costprice',
  head: ofCustomer,
  outType: 2,
  values: tenth,
  imports: [
    { kind: 633401, from: 501 },
    { kind: 633403, from: 6371, isByGuid: true },
    { kind: 633414, from: 6330, leftBy: [6331, 6334] },
  ],
  bills: series({ count: 30, perDay: 1 }),
})
