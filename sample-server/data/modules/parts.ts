// What bills of many modules have besides their goods.
import { attachmentsOf } from '../bill-files.ts'
import { formGroup, hidden, type FormGroup, type Row } from '../forms/form.ts'
import { fields, type OwnWords } from '../forms/vocabulary.ts'
import { Random } from '../random.ts'
import type { Text } from '../../texts.ts'
import type { Part } from './bill.ts'
import { round, sumOf } from './goods.ts'

/** The files of a bill. */
export const attachments =
  (structure = {}): Part =>
  ({ moduleId }) => ({ ...attachmentGroup(moduleId, structure), rows: attachmentsOf(moduleId) })

/**
 * Has no rows of its own: `attachments` adds them, and without them `tablesOf` keeps no file table
 * for the group. With rows, that table is named after `catalog_id`, so a structure that replaces
 * the id moves the files to another name.
 */
export const attachmentGroup = (catalog_id: number, structure = {}) =>
  formGroup('attachment', { zh: '附件', en: 'Attachments' }, 0, [], {
    structure: { catalog_id, ...structure },
  })

interface Table {
  caption: Text
  /** Its first form, behind the module's number; the next is the one to edit. */
  form: number
  /** The field with the id of the bill, and the fields that a row shows. */
  master: string
  fields: string
  words?: OwnWords
  /** Where it is loaded, and what is asked for, as a group of forms has them. */
  path?: string | null
  request?: FormGroup['request']
  structure?: Record<string, unknown>
  isReported?: boolean
  rows: (bill: Row, goods: Row[]) => Row[]
}

/** A table that only one module has. */
export const table =
  (
    name: string,
    { caption, form, master, fields: shown, words, rows, structure, ...more }: Table,
  ): Part =>
  ({ moduleId, goodsOf }) => {
    // Form 31 of module 3208 becomes 320831. This is also the catalogue number, unless `structure`
    // brings its own.
    const number = moduleId * 100 + form
    const own = [
      ...hidden('int', 'id', master),
      ...hidden('text', 'recguid'),
      ...fields(shown, words),
    ]
    return formGroup(name, caption, number, own, {
      master,
      structure: { catalog_id: number, ...structure },
      ...more,
      // Goods are only looked up if the caller hands none over. Ids follow from bill and position,
      // so they are the same at each call: the second row of bill 12 is 12002. Up to 1000 rows
      // they can't run into those of the next bill. The row is spread last and may set an id or
      // guid itself.
      rows: (bill, goods = goodsOf(bill)) =>
        rows(bill, goods).map((row, index) => ({
          id: Number(bill.id) * 1000 + index + 1,
          [master]: bill.id,
          recguid: `${name}-${moduleId}-${bill.id}-${index + 1}`,
          ...row,
        })),
    })
  }

const costFields = [
  ...hidden('int', 'id', 'contractid'),
  ...fields(`recguid productsum contractfeesum caldiscounttype discountrate discountamt calcommtype commrate
    commamt commmoneyone commmoneytwo claimfeetype contractamt`),
]

/** What a bill costs and brings. */
export const costs: Part = ({ moduleId, goodsOf }) =>
  formGroup('cost', { zh: '成本收益', en: 'Costs' }, moduleId * 100 + 31, costFields, {
    master: 'contractid',
    structure: { catalog_id: moduleId * 100 + 31 },
    path: 'common/cost',
    rows(bill) {
      const goods = goodsOf(bill)
      // The fees are made anew here instead of being read from the table of `fees`. Both agree
      // because `makeFees` gives the same rows for the same bill and goods.
      return makeCosts(bill, goods, { feeRows: makeFees(bill, goods), commrate: 3 })
    },
  })

/**
 * Shares the fields of the costs but has no rows, so no table is kept for it.
 */
export const income: Part = ({ moduleId }) =>
  formGroup('income', { zh: '收益', en: 'Income' }, moduleId * 100 + 41, costFields, {
    styles: [1, 3],
  })

const feeWords: OwnWords = { remark: ['备注', 'Remarks', 'text', { length: 200 }] }

export const fees: Part = ({ moduleId, goodsOf }) =>
  formGroup(
    'fee',
    { zh: '费用', en: 'Fees' },
    moduleId * 100 + 51,
    fields('id mainid contractid recguid chargetype! contractno moneykind! amount! remark', {
      ...feeWords,
      moneykind: ['币种', 'Currency', 'DictCurrency'],
      amount: ['金额', 'Amount', 'decimal'],
    }),
    {
      master: 'mainid',
      list: {
        card: [['chargetype'], ['moneykind', 'amount'], ['remark']],
        columns: ['chargetype', 'moneykind', 'amount', 'remark'],
      },
      structure: { catalog_id: moduleId * 100 + 51 },
      path: 'common/fee',
      rows: (bill) => makeFees(bill, goodsOf(bill)),
    },
  )

/** Suppliers are paid what their goods cost, without a commission or fees. */
export const supplierCosts: Part = (bill) => ({
  ...costs(bill),
  // Without options there are no fees and the rate is 0, so `contractamt` is simply the sum of the
  // goods.
  rows: (head) => makeCosts(head, bill.goodsOf(head)),
})

/**
 * An empty list, not a missing function: the table 'fee' still exists and can be asked for.
 */
export const supplierFees: Part = (bill) => ({ ...fees(bill), rows: () => [] })

/** One card with the sums of the goods; its first two fields say whose it is. */
export const sums: Part = ({ moduleId, goodsOf }) =>
  formGroup(
    'bill_sum',
    { zh: '合计', en: 'Sums' },
    moduleId * 100 + 61,
    fields('id moduleid billid sumkind tnum tnummemo tqty tqtymemo tnw tgw tmeas'),
    {
      master: 'billid',
      structure: { catalog_id: moduleId * 100 + 6 },
      path: 'common/bill-sum-data',
      rows: ({ id }) => {
        // The goods are found by the bill's id alone; nothing else of the head is needed.
        const goods = goodsOf({ id })
        // One line for each goods row in their order, with a break after the last one, too: 3 and
        // 4 give "3\n4\n". The sums beside it come from the same rows.
        const listed = (column: string) => goods.map((row) => `${row[column]}\n`).join('')
        return [
          {
            id,
            moduleid: moduleId,
            billid: id,
            sumkind: '1',
            tnum: sumOf(goods, 'piecenum'),
            tnummemo: listed('piecenum'),
            tqty: sumOf(goods, 'goodsnum'),
            tqtymemo: listed('goodsnum'),
            tnw: sumOf(goods, 'netweight'),
            tgw: sumOf(goods, 'grossweight'),
            tmeas: sumOf(goods, 'goodsbulk'),
          },
        ]
      },
    },
  )

function makeCosts(
  head: Row,
  goods: Row[],
  { feeRows = [], commrate = 0 }: { feeRows?: Row[]; commrate?: number } = {},
): Row[] {
  const productsum = sumOf(goods, 'amount')
  const contractfeesum = sumOf(feeRows, 'amount')
  // The commission is a percentage of goods and fees together, and is taken off both: goods of
  // 1000 and fees of 200 at 3 % give 36, which leaves 1164 as `contractamt`.
  const commamt = round(((productsum + contractfeesum) * commrate) / 100, 2)
  return [
    {
      id: head.id,
      contractid: head.id,
      recguid: `cost-${head.id}`,
      productsum,
      contractfeesum,
      caldiscounttype: 0,
      discountrate: 0,
      discountamt: 0,
      calcommtype: 0,
      commrate,
      commamt,
      commmoneyone: 0,
      commmoneytwo: 0,
      claimfeetype: 0,
      contractamt: round(productsum + contractfeesum - commamt, 2),
    },
  ]
}

/** What follows from a contract has its fees. */
function makeFees(head: Row, [first]: Row[]): Row[] {
  // The contract of the first goods row speaks for the whole bill; a bill without goods, or whose
  // goods name none, counts as its own contract.
  const contractid = Number(first?.salecontractid ?? head.id)
  // Seeded by the contract and not by the bill, so that all bills that follow from contract 40
  // draw the same fees as it does. The number of fees is drawn first, then their amounts; another
  // order of draws would change the sample data.
  const random = new Random(contractid * 17)
  // At most two fees, so ten ids for each bill are enough: bill 12 has 120 and 121. A draw of 0
  // leaves the bill without fees.
  return ['301', '302'].slice(0, random.between(0, 2)).map((chargetype, index) => ({
    id: Number(head.id) * 10 + index,
    mainid: head.id,
    contractid,
    recguid: `fee-${head.id}-${index}`,
    chargetype,
    contractno: head.contractno ?? head.salecontractno ?? head.quotedno,
    moneykind: head.moneykindid ?? head.moneykind,
    amount: random.between(8, 60) * 10,
    remark: '',
  }))
}
