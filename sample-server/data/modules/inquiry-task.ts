import { billModule } from './bill.ts'
import { same } from './imports.ts'
import { attachments } from './parts.ts'
import { after } from './sample-bills.ts'

/** What a customer wants to know before he signs a contract. */
export const inquiryTask = billModule(1802, {
  caption: { zh: '询价任务', en: 'Inquiry task' },
  prefix: 'IT',
  head: `inquiretaskno orderdate! custname! custid! linker linkemail opcode! opname deliverydate remark`,
  card: 'inquiretaskno, custname, opcode deliverydate',
  overview: 'inquiretaskno custname orderdate',
  goods: {
    master: 'inquiretaskid',
    withoutFormulas: true,
    fields: 'supplyeropcode addexecopcode',
    words: {
      supplyeropcode: ['询价员', 'Asks the suppliers', 'user'],
      addexecopcode: ['协助人员', 'Helped by', 'user'],
    },
  },
  parts: [attachments()],
  settings: {
    imports: [
      { kind: 180201, from: 501 },
      { kind: 180206, from: 100 },
      { kind: 180207, from: 100, table: 'contact', fields: same('linkemail') },
    ],
  },
  bills: after(1700, { days: -30 }),
})
