/*
 * Defines module 6331, the counterpart of the inbound module: same storedRow and locations, but
 * goodsLeave as the stock setting.
 */
import { billModule } from './bill.ts'
import { attachments } from './parts.ts'
import { after } from './sample-bills.ts'
import { goodsLeave, locations, storedRow } from './warehouse.ts'

/**
 * Sample bills come 35 days after approved contracts, so only contracts at least that old have
 * one.
 */
export const saleOutbound = billModule(6331, {
  caption: { zh: '销售出库', en: 'Sales outbound' },
  prefix: 'CK',
  head: 'outstoreno outstoredate! custname custid linker linktel contractno outopcode outopname remark',
  card: 'outstoreno, custname, contractno, outopname outstoredate',
  goods: {
    master: 'outstoreid',
    fields: 'outstorageid! lotno contractno',
    values: storedRow,
    parts: [locations('outstoreid')],
  },
  parts: [attachments()],
  settings: {
    imports: [{ kind: 633101, from: 1700, menu: '销售出库' }],
    stock: goodsLeave,
  },
  bills: after(1700, { days: 35 }),
})
