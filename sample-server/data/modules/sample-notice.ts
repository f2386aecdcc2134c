import { billModule } from './bill.ts'
import { partOf } from './goods.ts'
import { attachments } from './parts.ts'
import { after } from './sample-bills.ts'

/** What samples have in common with each other and with the notices by which they are ordered. */
export const headOfSamples = `carrydate! custname! custid! linker linkemail opcode! opname moneykind! exchangerate usdrate
  remark`

export const sampleNotice = billModule(5500, {
  caption: { zh: '打样通知', en: 'Sample notice' },
  prefix: 'SN',
  head: `notifyno ${headOfSamples}`,
  words: { carrydate: ['打样日期', 'Sample date'] },
  card: 'notifyno, custname, opcode carrydate',
  overview: 'notifyno custname carrydate',
  goods: {
    master: 'billid',
    fields: 'cdhsno cdhsname cdhsename cdhsunit cdaddrate cdbackrate',
    // A customer wants to see one piece, and the company keeps another.
    values: (row) => partOf(row, 1 + (Number(row.id) % 2)),
  },
  parts: [attachments()],
  settings: { imports: [{ kind: 550002, from: 501 }] },
  bills: after(1700, { days: -20 }),
})
