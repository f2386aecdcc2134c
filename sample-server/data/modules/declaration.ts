/*
 * Sets up the customs declaration (module 3101) purely by configuration: head, goods, parts,
 * imports and sample bills are handed to billModule, and nothing is computed here. Its sample
 * bills are derived from those of module 3001, which is also the first source to import from.
 */
import { billModule } from './bill.ts'
import { same } from './imports.ts'
import { attachments, costs, fees, income, sums } from './parts.ts'
import { after } from './sample-bills.ts'
import { carriage, contractWords, documents, entrustingWords } from './shipping.ts'

/**
 * The name declareid is given three times, for the goods, the carriage and the documents, and has
 * to stay the same in all of them. In an import's fields the declaration's own column stands on
 * the left and the customer's on the right: moneykind is taken from moneykindid.
 */
export const declaration = billModule(3101, {
  caption: { zh: '报关', en: 'Customs declaration' },
  prefix: 'CD',
  head: `invoiceno invoicedate! custname! custid! linker linkemail ContractNo CustContractNo opcode! opname moneykind!
    exchangerate rmbrate usdrate priceterm batchmode transfermode settlemode invoicemoney wtcustname wtid remark`,
  words: entrustingWords,
  card: 'invoiceno, custname, invoicemoney, opcode invoicedate',
  columns: 'invoiceno custname invoicemoney invoicedate opcode contractno createtime',
  overview: 'invoiceno custname invoicemoney moneykind invoicedate',
  goods: {
    master: 'declareid',
    fields: `salecontractno custcontractno salecontractid hscode billgoodsname billgoodsename addrate backrate`,
    words: contractWords,
  },
  parts: [carriage('declareid'), documents('declareid'), sums, costs, income, fees, attachments()],
  settings: {
    imports: [
      {
        kind: 310103,
        from: 3001,
        leftBy: [3101],
        with: ['cost', 'sums', 'fee'],
        menu: '生成报关',
      },
      { kind: 310105, from: 501 },
      {
        kind: 310110,
        from: 100,
        fields: { moneykind: 'moneykindid', priceterm: 'pricetermid', settlemode: 'settlemode' },
      },
      { kind: 310114, from: 100, table: 'contact', fields: same('linkemail') },
    ],
  },
  bills: after(3001, { days: 5 }),
})
