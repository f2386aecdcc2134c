/*
 * Makes two kinds of bills about money besides the goods, one to pay and one to receive, which
 * share their head, card and overview. Both follow from bills of another module, and `values`
 * works out the amount: a commission read from the costs of the settlement, or a tax refund summed
 * over the goods. The table `lines` then repeats the head's amount as its one row.
 */
import type { Row } from '../forms/form.ts'
import { billModule } from './bill.ts'
import { round } from './goods.ts'
import { attachments, table } from './parts.ts'
import { after } from './sample-bills.ts'
import { settlement } from './settlement.ts'

const head =
  'reqno occurdate! custname! custid contractno opcode! opname moneykind! exchangerate amount remark'
const card = 'reqno, custname, moneykind amount, opcode occurdate'
const madeBy = ['制单人', 'Made by'] as const
const overview = 'reqno custname amount moneykind occurdate'

const lines = table('detail', {
  caption: { zh: '明细', en: 'Details' },
  form: 31,
  master: 'billid',
  fields: 'contractno amount remark',
  // A single row taken from the head, so details and bill agree on the sum.
  rows: ({ contractno, amount, remark }) => [{ contractno, amount, remark }],
})

/** Customers get a commission when they have paid. */
export const payable = billModule(3208, {
  caption: { zh: '其他应付款', en: 'Other payable' },
  prefix: 'OP',
  head,
  words: { opcode: madeBy },
  card,
  overview,
  parts: [lines, attachments()],
  settings: { isShared: true },
  bills: after(3102, { days: 20 }),
  // Takes the commission of the first cost row of the bill that this one follows; without such a
  // row the amount stays undefined.
  values: ({ source }) => ({
    amount: settlement.tables.cost?.(source)[0]?.commamt,
    remark: '佣金',
  }),
})

/** Exported goods get back the tax that was paid for them. */
const refundFor = ({ goodsnum, costprice, backrate }: Row) =>
  ((Number(goodsnum) * Number(costprice)) / 1.13) * (Number(backrate) / 100)

export const receivables = billModule(3209, {
  caption: { zh: '其他应收款', en: 'Other receivable' },
  prefix: 'OR',
  head,
  words: { opcode: madeBy, custname: ['付款单位', 'Payer'] },
  card,
  overview,
  parts: [lines, attachments()],
  settings: { isShared: true },
  bills: after(3101, { days: 20 }),
  // The payer isn't the customer of the bill before, so name and ids are replaced together. 100
  // pieces at 11.3 with a `backrate` of 13 give 1130 / 1.13 * 0.13 = 130. Rounding waits until all
  // rows are summed, so that their fractions don't add up to an error; without goods the amount is
  // 0.
  values: (_draft, goods) => ({
    custname: '宁波市税务局',
    custid: 0,
    _custname: 0,
    moneykind: '1',
    exchangerate: 1,
    amount: round(
      goods.reduce((sum, row) => sum + refundFor(row), 0),
      2,
    ),
    remark: '出口退税',
  }),
})
