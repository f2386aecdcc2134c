import { supplier } from '../forms/vocabulary.ts'
import { billModule } from './bill.ts'
import { attachments } from './parts.ts'
import { after } from './sample-bills.ts'

/** The server makes one for the goods of each supplier. */
export const generatedInquiry = billModule(4101, {
  caption: { zh: '普通询价', en: 'Generated inquiry' },
  prefix: 'IG',
  head: 'inquireno custname! telno opcode opname deliverydate remark',
  words: { custname: supplier, opcode: ['采购员', 'Buyer'] },
  card: 'inquireno, custname, opcode deliverydate',
  overview: 'inquireno custname deliverydate',
  goods: { master: 'inquireid', price: 'costprice', withoutFormulas: true },
  parts: [attachments()],
  settings: { imports: [{ kind: 410101, from: 501, goods: { price: 'costprice' } }] },
  bills: after(1802, { days: 1, perSupplier: true }),
})
