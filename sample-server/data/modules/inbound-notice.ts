/*
 * Announces goods on their way to the warehouse, taking them from bills of module 2101 and naming
 * their supplier in the head. That import takes no more than 6301, 6312 and 6321 have left, while
 * leftnum is tied to the two that come after a notice, 6312 and 6321. The paths answer the app's
 * questions about a single notice, which they look up by bill_id.
 */
import { supplier } from '../forms/vocabulary.ts'
import { billModule } from './bill.ts'
import { findTaker, path } from './module.ts'
import { attachments } from './parts.ts'
import { after } from './sample-bills.ts'

const bill = { bill_id: 'integer' } as const

export const inboundNotice = billModule(6301, {
  caption: { zh: '入库通知', en: 'Inbound notice' },
  prefix: 'TZ',
  head: 'scheduleno senddate! custname custid stockno opcode! opname leftnum remark',
  words: {
    senddate: ['通知日期', 'Notice date', 'date'],
    custname: supplier,
    leftnum: ['未入库数量', 'Still to come', 'decimal', { is_readonly: true }],
  },
  card: 'scheduleno, custname, leftnum stockno, opcode senddate',
  goods: {
    master: 'scheduleid',
    key: 'scheduleproductid',
    price: 'costprice',
    fields: 'contractno',
  },
  parts: [attachments()],
  settings: {
    // Whoever is at the gate deals with them.
    isShared: true,
    imports: [
      { kind: 630101, from: 501 },
      { kind: 630102, from: 2101, leftBy: [6301, 6312, 6321] },
    ],
    remaining: { field: 'leftnum', later: [6312, 6321] },
    marks: { 4: { isCompleted: true }, 5: { isCompleted: false } },
    paths: {
      'left-num': path(bill, ({ body, records }) => ({
        data: records.find(body.bill_id)?.leftnum,
      })),
      'undo-complete': path(bill, ({ body, records }) => ({
        data: !!records.find(body.bill_id)?.isCompleted,
      })),
      'can-delete': path(bill, ({ body, records, recordsOf }) => {
        // Inspections are searched before inbound bills, so an inspection wins if both have taken
        // goods: in_use is 1 then, 2 for an inbound bill alone, and 0 with an empty use_no for
        // neither.
        const notice = records.find(body.bill_id)
        const goods = notice ? records.rowsOf('product', notice) : []
        const inspection = findTaker(recordsOf(6321), goods)
        if (inspection) return { in_use: 1, use_no: inspection.examineno }
        const inbound = findTaker(recordsOf(6312), goods)
        return { in_use: inbound ? 2 : 0, use_no: inbound?.instoreno ?? '' }
      }),
    },
  },
  bills: after(2101, { days: 20 }),
})
