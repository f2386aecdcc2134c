/*
 * Sets up the fee bill (module 3207), whose sample total is worked out from the volume of the
 * goods and then split over two detail lines, so values has to fill hjfee before rows reads it.
 */
import { billModule } from './bill.ts'
import { round, sumOf } from './goods.ts'
import { attachments, table } from './parts.ts'
import { after } from './sample-bills.ts'

const perCubicMetre = 180

const lines = table('detail', {
  caption: { zh: '费用明细', en: 'Fees' },
  form: 31,
  master: 'billid',
  fields: 'chargetype contractno amount remark',
  // The second line takes what the first leaves, so both add up to hjfee: 1234.56 gives 987.65 and
  // 246.91.
  rows({ hjfee, contractno }) {
    const bySea = round(Number(hjfee) * 0.8, 2)
    return [
      { chargetype: '301', contractno, amount: bySea, remark: '海运费' },
      {
        chargetype: '301',
        contractno,
        amount: round(Number(hjfee) - bySea, 2),
        remark: '内陆拖车费',
      },
    ]
  },
})

/** What it has cost to send the goods. */
export const fee = billModule(3207, {
  caption: { zh: '费用登记', en: 'Fee' },
  prefix: 'FE',
  head: 'feeno contractno opcode! opname moneykind! exchangerate hjfee remark',
  words: {
    hjfee: ['合计费用', 'Sum of fees', 'decimal', { is_readonly: true }],
    opcode: ['制单人', 'Made by'],
  },
  card: 'feeno, contractno, hjfee, opcode createtime',
  overview: 'feeno contractno hjfee moneykind',
  parts: [lines, attachments()],
  settings: { isShared: true },
  bills: after(3001, { days: 4 }),
  // A volume of 2.5 gives 2.5 * 180 = 450; no goods give 0.
  values: (_draft, goods) => ({
    hjfee: round(sumOf(goods, 'goodsbulk') * perCubicMetre, 2),
    moneykind: '1',
    exchangerate: 1,
  }),
})
