/*
 * Sets up the quality check (module 6321), with sample bills that follow those of module 6301
 * where goesByInspection lets them. Nothing is exported: the call to billModule is what importing
 * this module is for. The goods' values split each quantity into accepted and rejected, and the
 * report table then words its result from these two counts, so it needs rows that already have
 * them.
 */
import { supplier } from '../forms/vocabulary.ts'
import { billModule } from './bill.ts'
import { attachments, table } from './parts.ts'
import { after } from './sample-bills.ts'
import { goesByInspection } from './warehouse.ts'

/** What is looked at before it comes into the warehouse. */
billModule(6321, {
  caption: { zh: '质检单', en: 'Quality check' },
  prefix: 'ZJ',
  head: 'examineno examinedate! custname custid stockno opcode! opname remark',
  words: {
    examinedate: ['质检日期', 'Checked on', 'date'],
    custname: supplier,
    opcode: ['质检员', 'Quality inspector'],
  },
  card: 'examineno, custname, stockno, opcode examinedate',
  goods: {
    master: 'examineid',
    key: 'examineproductid',
    fields: 'eligiblenum uneligiblenum lotno contracttype contractno',
    words: {
      eligiblenum: ['合格数量', 'Accepted', 'decimal'],
      uneligiblenum: ['不合格数量', 'Rejected', 'decimal'],
      contracttype: ['合同类型', 'Kind of contract', 'Dict_ContractType'],
    },
    card: 'goodscname, goodscode specno, goodsnum goodsunit, eligiblenum uneligiblenum',
    columns: 'goodscode specno goodscname goodsnum goodsunit eligiblenum uneligiblenum',
    // Rejects something only where the id is divisible by 7: id 14 with 120 pieces rejects
    // ceil(120 / 50) = 3 and accepts 117, id 15 accepts all 120. Accepted is the remainder, so the
    // two add up to goodsnum.
    values: (row) => {
      const rejected = Number(row.id) % 7 ? 0 : Math.ceil(Number(row.goodsnum) / 50)
      return {
        eligiblenum: Number(row.goodsnum) - rejected,
        uneligiblenum: rejected,
        lotno: '',
        contracttype: row.contractno ? '0' : '2',
      }
    },
  },
  parts: [
    table('report', {
      caption: { zh: '质检报告', en: 'Reports' },
      form: 31,
      master: 'examineid',
      fields: 'goodscode goodscname result remark',
      words: { result: ['结论', 'Result', 'text', { length: 200 }] },
      // Gives one report per row of goods. A rejected count other than 0 decides first, then an
      // accepted one; with neither the result stays empty.
      rows: (_bill, goods) =>
        goods.map(({ recguid, goodscode, goodscname, eligiblenum, uneligiblenum }) => ({
          recguid: `report-${recguid}`,
          goodscode,
          goodscname,
          result: uneligiblenum ? '部分不合格' : eligiblenum ? '合格' : '',
          remark: '',
        })),
    }),
    attachments(),
  ],
  settings: {
    // What one has checked, another one puts away.
    isShared: true,
    tablesOfGoods: ['report'],
    imports: [
      { kind: 632101, from: 6301, leftBy: [6312, 6321], menu: '质检' },
      { kind: 632102, from: 2101, leftBy: [6301, 6312, 6321], menu: '质检' },
      { kind: 632105, from: 2000, leftBy: [6311, 6321], menu: '质检' },
    ],
  },
  bills: after(6301, { days: 5, when: goesByInspection }),
})
