/*
 * Defines module 3102, which follows from module 3001 both in its main import and in its sample
 * bills, dated ten days after their source. Field words and several parts are shared with the
 * other shipping modules.
 */
import { billModule } from './bill.ts'
import { same } from './imports.ts'
import { attachments, costs, fees, income, sums } from './parts.ts'
import { after } from './sample-bills.ts'
import { carriage, contractWords, documents, entrustingWords } from './shipping.ts'

/**
 * 'billid' is the key column for the goods as well as for carriage and documents, so the three
 * have to change together. The opcode words stand after the spread to win over any in
 * entrustingWords.
 */
export const settlement = billModule(3102, {
  caption: { zh: '结汇', en: 'Settlement' },
  prefix: 'ST',
  head: `invoiceno invoicedate! custname! custid! linker linkemail ContractNo CustContractNo opcode! opname moneykind!
    exchangerate invoicemoney wtcustname wtid chgno remark`,
  words: { ...entrustingWords, opcode: ['制单人', 'Made by'] },
  card: 'invoiceno, custname, invoicemoney, opcode invoicedate',
  columns: 'invoiceno custname invoicemoney invoicedate opcode contractno createtime',
  overview: 'invoiceno custname invoicemoney moneykind invoicedate',
  goods: {
    master: 'billid',
    fields: 'salecontractno custcontractno salecontractid',
    words: contractWords,
  },
  parts: [carriage('billid'), documents('billid'), sums, costs, income, fees, attachments()],
  settings: {
    isShared: true,
    imports: [
      {
        kind: 310203,
        from: 3001,
        leftBy: [3102],
        with: ['cost', 'sums', 'fee'],
        menu: '生成结汇',
      },
      { kind: 310204, from: 501 },
      { kind: 310209, from: 100, fields: { moneykind: 'moneykindid' } },
      { kind: 310215, from: 100, table: 'contact', fields: same('linkemail') },
    ],
  },
  bills: after(3001, { days: 10 }),
  // A new settlement starts with the number 0 for its changes.
  values: () => ({ chgno: 0 }),
})
