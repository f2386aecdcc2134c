/*
 * Defines module 1600, a start of the chain: its sample bills follow from no other module but come
 * from series, one per day up to today. Only the goods lines and the end of validity are set
 * specially.
 */
import { billModule } from './bill.ts'
import { makeLines } from './goods.ts'
import { same } from './imports.ts'
import { attachments, costs, fees, income } from './parts.ts'
import { dateAfter, series } from './sample-bills.ts'

/** The quotation with 40 lines of goods. */
export const longQuotationId = 581

export const quotation = billModule(1600, {
  caption: { zh: '报价单', en: 'Quotation' },
  prefix: 'QT',
  head: `quotedno quoteddate! validdate custname! custid! linker telno opcode! opname
    moneykindid! exchangerate pricetermid paymode fctotalmoney remark`,
  words: { fctotalmoney: ['报价金额', 'Amount'] },
  card: 'quotedno, custname, fctotalmoney, opcode validdate',
  columns:
    'quotedno custname fctotalmoney quoteddate validdate opcode linker pricetermid createtime',
  overview: 'quotedno custname fctotalmoney moneykindid quoteddate',
  search: 'quotedno custname opcode quoteddate moneykindid fctotalmoney',
  quick: 'quotedno custname linker',
  goods: { master: 'quotedid', fields: 'hsno hsname hsename hsunit addrate backrate' },
  parts: [costs, income, fees, attachments()],
  settings: {
    imports: [
      { kind: 160003, from: 501 },
      {
        kind: 160006,
        from: 100,
        fields: { ...same('moneykindid', 'pricetermid'), paymode: 'settlemode' },
      },
      { kind: 160011, from: 100, table: 'contact', fields: { telno: 'linktel' } },
    ],
  },
  bills: series({
    count: 600,
    perDay: 1,
    // Replaces the default line maker of series, so the seed has to be passed again. An undefined
    // count leaves the number of lines to makeLines. Bill 581 of 600 is floor((600 - 581) / 1) =
    // 19 days old.
    lines: (id, rate) =>
      makeLines({ id, rate, seed: 1600, count: id === longQuotationId ? 40 : undefined }),
  }),
  // Counted from the creation time: a draw of 30 for a bill of 1 March gives 31 March, 00:00:00.
  values: ({ random, createdAt }) => ({
    validdate: dateAfter(createdAt, random.between(15, 45)),
  }),
})
