/*
 * Gathers what an export contract has earned and cost from the bills of other modules, and works
 * out its profit in CNY. One table of sums serves both ends: listSum turns a sum into rows in the
 * currency of the bills, which the settlement shows as its parts, while worthOf adds up the same
 * rows at their exchange rates. Goods that no purchase covers are valued by costOfStock. The other
 * modules are looked up when a sum is asked for, not while this one loads.
 */
import type { Row } from '../forms/form.ts'
import { billModule } from './bill.ts'
import type { ModuleId } from './catalogue.ts'
import { quantityOf, round } from './goods.ts'
import { moduleOf } from './module.ts'
import { attachments, table } from './parts.ts'
import { after } from './sample-bills.ts'

interface Sum {
  caption: [zh: string, en: string]
  /** The module whose bills it lists, the field with their amount, and the table that has it if not their head. */
  from?: ModuleId
  amount?: string
  rows?: string
}

/**
 * The order counts: parts takes its form numbers from it, 31 for the first and 49 for the tenth,
 * so a sum put in the middle would renumber those after it. A sum without from lists no bills.
 */
const sums: Record<string, Sum> = {
  'exchange-actual': {
    caption: ['实际收汇', 'Received'],
    from: 3201,
    amount: 'shouhuimoney',
  },
  'trade-payable': { caption: ['应付货款', 'Purchases'], from: 2101, amount: 'totalprice' },
  'trade-actual': {
    caption: ['实付货款', 'Purchases paid'],
    from: 3202,
    amount: 'paymoney',
    rows: 'paid_detail',
  },
  'fee-payable': { caption: ['应付费用', 'Fees'], from: 3207, amount: 'hjfee' },
  'fee-actual': { caption: ['实付费用', 'Fees paid'], from: 3207, amount: 'hjfee' },
  invoice: { caption: ['发票', 'Invoices'], from: 3103, amount: 'noticemoney' },
  tax: { caption: ['退税', 'Tax refund'], from: 3209, amount: 'amount' },
  other: { caption: ['其他', 'Others'], from: 3208, amount: 'amount' },
  claim: { caption: ['索赔', 'Claims'] },
  'inventory-cost': { caption: ['库存成本', 'Goods from stock'] },
}

/** What the bills of a contract say, each in its own currency. */
function listSum({ from, amount = '', rows }: Sum, contractno: unknown): Row[] {
  const module = from && moduleOf(from)
  // The contract may stand in either field. Bills of status '1' drop out of the lists and the
  // profit alike, as both come through here.
  const bills = (module?.makeRecords() ?? []).filter(
    (bill) => bill.status !== '1' && [bill.contractno, bill.salecontractno].includes(contractno),
  )
  // With rows set, a bill gives one row for each line of that table: two instalments share the
  // number, company and rate of their payment and differ in amount. A missing rate counts as 1.
  return bills.flatMap((bill) =>
    (rows ? (module?.tables[rows]?.(bill) ?? []) : [bill]).map((row) => ({
      remark: bill[module?.numberField ?? ''],
      custname: bill.custname ?? bill.producername,
      moneykind: bill.moneykind,
      exchangerate: bill.exchangerate ?? bill.rmbrate ?? 1,
      amount: row[amount],
    })),
  )
}

/** In CNY. */
const worthOf = (name: string, contractno: unknown) => {
  const rows = sums[name] ? listSum(sums[name], contractno) : []
  // An amount of 500 at a rate of 7.1 adds 3550.
  return rows.reduce((sum, row) => sum + Number(row.amount) * Number(row.exchangerate), 0)
}

/** What the goods have cost that nobody has bought for the contract: they were made, or lay in the warehouse. */
const costOfStock = (goods: Row[], contractno: unknown) => {
  const cost = goods.reduce((sum, row) => sum + quantityOf(row) * Number(row.costprice), 0)
  // If the goods cost 1000 and 600 was purchased, 400 came from stock. Purchases of 1200 would
  // give -200, hence the floor of 0.
  return Math.max(round(cost - worthOf('trade-payable', contractno), 2), 0)
}

const parts = Object.entries(sums).map(([name, sum], index) => {
  const [zh, en] = sum.caption
  return table(name.replace('-', ''), {
    caption: { zh, en },
    form: 31 + index * 2,
    master: 'dtlid',
    path: `payCent/${name}`,
    fields: 'remark custname moneykind exchangerate amount',
    words: {
      remark: ['单据号', 'Bill', 'text', { length: 50 }],
      custname: ['往来单位', 'Company', 'text'],
    },
    rows({ contractno }, goods) {
      if (name !== 'inventory-cost') return listSum(sum, contractno)
      const amount = costOfStock(goods, contractno)
      return amount ? [{ remark: contractno, moneykind: '1', exchangerate: 1, amount }] : []
    },
  })
})

/** What an export has brought in, when all of it is paid. */
export const payCent = billModule(4500, {
  caption: { zh: '出口结算', en: 'Export settlement' },
  prefix: 'ES',
  head: 'jsdno jsdate! custname! custid contractno opcode! opname moneykind! lramt remark',
  words: {
    jsdate: ['结算日期', 'Settled on', 'date'],
    lramt: ['利润', 'Profit', 'decimal', { is_readonly: true }],
    opcode: ['制单人', 'Made by'],
  },
  card: 'jsdno, custname, lramt, opcode jsdate',
  overview: 'jsdno custname contractno lramt moneykind',
  goods: { master: 'dtlid' },
  parts: [...parts, attachments()],
  settings: { isShared: true },
  bills: after(3102, {
    days: 25,
    when: ({ contractno }) => worthOf('exchange-actual', contractno) > 0,
  }),
  values({ source: { contractno } }, goods) {
    const worth = (name: string) => worthOf(name, contractno)
    const income = worth('exchange-actual') + worth('tax')
    // The two make up the larger of purchases and cost of the goods: 600 + 400 = 1000, or 1200 +
    // 0.
    const bought = worth('trade-payable') + costOfStock(goods, contractno)
    // The sums already paid are shown but not counted, since they would charge the same purchases
    // and fees twice.
    const costs = bought + worth('fee-payable') + worth('other')
    return { moneykind: '1', lramt: round(income - costs, 2) }
  },
})
