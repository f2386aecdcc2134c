/*
 * Defines module 6312, whose goods rows are shaped by storedRow and carry their own locations
 * part, with goodsCome as the stock setting.
 */
import { billModule } from './bill.ts'
import { attachments } from './parts.ts'
import { after } from './sample-bills.ts'
import { goodsCome, locations, storedRow } from './warehouse.ts'

/**
 * Sample bills are dated five days after approved bills of 6301, so a source from yesterday has
 * none yet.
 */
export const purchaseInbound = billModule(6312, {
  caption: { zh: '采购入库', en: 'Purchase inbound' },
  prefix: 'RK',
  head: 'instoreno instoredate! custname custid storageid stockno inopcode inopname remark',
  words: { custname: ['供应商', 'Supplier'] },
  card: 'instoreno, custname, storageid stockno, inopname instoredate',
  goods: {
    master: 'instoreid',
    quantity: 'num',
    fields: 'instorageid! lotno contractno',
    values: storedRow,
    parts: [locations('instoreid')],
  },
  parts: [attachments()],
  settings: {
    imports: [
      { kind: 631222, from: 6301 },
      { kind: 631228, from: 2101, menu: '直接入库' },
    ],
    stock: goodsCome,
  },
  bills: after(6301, { days: 5 }),
})
