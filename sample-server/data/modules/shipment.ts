/*
 * Declares module 3001, the bills under which goods are shipped, as one object handed to
 * billModule. The goods rows and the documents part both get carrydetailid as their master key, so
 * the two names have to change together. Work can enter from modules 1700, 3000, 501 and 100, each
 * through its own import kind.
 */
import { billModule } from './bill.ts'
import { same } from './imports.ts'
import { attachments, costs, fees, income, sums } from './parts.ts'
import { after } from './sample-bills.ts'
import { booking, contractWords, documents, shippedGoods } from './shipping.ts'

/**
 * Import 300101 takes its source, 1700, and its leftBy list from shippedGoods, which is spread
 * first so that keys written after it win. That list names 3000 and 3001, while 300102 starts from
 * 3000 and so names only 3001.
 */
export const shipment = billModule(3001, {
  caption: { zh: '出运', en: 'Shipment' },
  prefix: 'SH',
  head: `carryinvoiceno carrydate! custname! custid! linker linkemail SaleContractNo CustContractNo opcode! opname
    moneykind! exchangerate usdrate priceterm paymode transmode batchmode transfermode fctotalmoney chgno remark`,
  card: 'carryinvoiceno, custname, fctotalmoney, opcode carrydate',
  columns: 'carryinvoiceno custname fctotalmoney carrydate opcode salecontractno createtime',
  overview: 'carryinvoiceno custname fctotalmoney moneykind carrydate',
  goods: {
    master: 'carrydetailid',
    fields: `contractno custcontractno salecontractid cdhsno cdhsname cdhsename cdhsunit cdaddrate cdbackrate`,
    words: contractWords,
  },
  parts: [booking, documents('carrydetailid'), sums, costs, income, fees, attachments()],
  settings: {
    imports: [
      { ...shippedGoods, kind: 300101, menu: '安排出运' },
      { kind: 300102, from: 3000, leftBy: [3001], with: ['cost', 'fee'] },
      { kind: 300103, from: 501 },
      {
        kind: 300109,
        from: 100,
        fields: { moneykind: 'moneykindid', priceterm: 'pricetermid', paymode: 'settlemode' },
      },
      { kind: 300128, from: 100, table: 'contact', fields: same('linkemail') },
    ],
  },
  bills: after(3000, { days: 5 }),
  // Without a partner, priceterm is undefined instead of an error. A draw of 0.03 gives chgno 1
  // and one of 0.04 gives 0, so about one bill in 25 gets 1.
  values: ({ partner, random }) => ({
    priceterm: partner?.tradeTerm,
    transmode: '海运',
    batchmode: '允许',
    transfermode: '允许',
    chgno: random.next() < 0.04 ? 1 : 0,
  }),
})
