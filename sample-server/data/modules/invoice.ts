/*
 * Tells suppliers what to invoice for goods that come from bills of module 3101, and shows which
 * of their invoices have arrived. Arrivals are worked out from the id, amount and date of the
 * notice by arrivalsOf; the list and its summary both call it and therefore agree. The import
 * takes only what other notices have left, and keeps the customer's contact and currency out of
 * the head.
 */
import type { Row } from '../forms/form.ts'
import { ownMoney } from '../forms/vocabulary.ts'
import { supplierPartner } from '../partners.ts'
import { billModule, type Part } from './bill.ts'
import { productOf, round, sumOf } from './goods.ts'
import { same } from './imports.ts'
import { attachments, supplierCosts, table } from './parts.ts'
import { after, dateAfter, today } from './sample-bills.ts'
import { contractWords } from './shipping.ts'

/** Most suppliers have sent their invoices, some of them two for one notice. */
function arrivalsOf({ id, noticemoney, noticedate }: Row): Row[] {
  // The remainder of the id decides: notice 3 has one invoice, notice 4 has two and notice 5 none.
  // An id that isn't a number finds no entry and counts as none.
  const count = [1, 2, 0][Number(id) % 3] ?? 0
  const half = round(Number(noticemoney) / 2, 2)
  // The second amount is what the first leaves, not another rounded half. Whichever way half of
  // 100.01 is rounded, the two add up to 100.01 again.
  const amounts = count === 2 ? [half, round(Number(noticemoney) - half, 2)] : [noticemoney]
  // Notice 4 gets the detailids 4001 and 4002, and invoice numbers that end in 00000040 and
  // 00000041. The factor of ten keeps them apart from those of the next notice.
  const arrivals = amounts.slice(0, count).map((vatmoney, index) => ({
    detailid: Number(id) * 1000 + index + 1,
    vatinvno: `2633${`${Number(id) * 10 + index}`.padStart(8, '0')}`,
    vatmoney,
    receivedate: dateAfter(Date.parse(`${noticedate}`), 6 + index),
  }))
  // What would arrive after today hasn't come yet, so a recent notice may show one of its two
  // invoices or none. As this happens here, the summary leaves them out as well.
  return arrivals.filter(({ receivedate }) => Date.parse(receivedate) <= today)
}

/**
 * Shared by the list and the summary, so both call a column the same. The summary has no detailid,
 * since it stands for several arrivals.
 */
const vatWords = {
  detailid: ['到票', 'Arrival', 'int', { is_visible: false }],
  vatinvno: ['增值税发票号', 'VAT invoice no.', 'text', { length: 200 }],
  vatmoney: ['增值税发票金额', 'Amount of the VAT invoice', 'decimal'],
  receivedate: ['收票日期', 'Received on', 'date'],
} as const

const arrivals = table('detail', {
  caption: { zh: '到票明细', en: 'Invoices received' },
  form: 71,
  master: 'noticeid',
  fields: 'detailid vatinvno vatmoney receivedate',
  words: vatWords,
  structure: { id_field_name: 'DetailID' },
  rows: arrivalsOf,
})

const ticket = table('ticket', {
  caption: { zh: '收票信息', en: 'Received in all' },
  form: 75,
  master: 'noticeid',
  fields: 'vatinvno vatmoney receivedate',
  words: vatWords,
  // There is one row even if nothing has arrived: its number is then an empty text and its date
  // undefined. Several numbers are joined by a slash, and the last arrival is also the latest,
  // because arrivalsOf builds them in order of their dates.
  rows(bill) {
    const received = arrivalsOf(bill)
    const last = received.at(-1)
    return [
      {
        vatinvno: received.map(({ vatinvno }) => vatinvno).join('/'),
        vatmoney: sumOf(received, 'vatmoney'),
        receivedate: last?.receivedate,
      },
    ]
  },
})

const issuer = table('head_info', {
  caption: { zh: '开票资料', en: 'Invoice to' },
  form: 81,
  master: 'billid',
  path: 'invoice/head-data',
  fields: 'companyid taxcode address tel bankid bankacco',
  words: {
    companyid: ['开票公司', 'Company', 'DictCompanyEx'],
    taxcode: ['税号', 'Tax number', 'text', { length: 50 }],
    tel: ['电话', 'Phone', 'text', { length: 50 }],
    bankid: ['开户银行', 'Bank', 'DictBankAcco'],
    bankacco: ['银行账号', 'Account no.', 'text', { length: 50 }],
  },
  // The form offers its fields, but no bill has anything filled in for them.
  rows: () => [],
})

const summary = table('declare_sum', {
  caption: { zh: '报关汇总', en: 'Customs summary' },
  form: 65,
  master: 'mainid',
  path: 'common/declare-sum-data',
  fields: 'hscode billgoodsname goodsnum piecenum ftotalprice declareprice',
  rows: () => [],
})

const fees = table('fee', {
  caption: { zh: '费用', en: 'Fees' },
  form: 51,
  master: 'mainid',
  fields: 'contractid srctype chargetype! typenamereg contractno moneykind! amount! remark',
  words: {
    srctype: ['来源', 'Comes from', 'int'],
    typenamereg: ['费用名称', 'Called', 'text', { length: 100 }],
    amount: ['金额', 'Amount', 'decimal'],
  },
  rows: () => [],
})

/**
 * Shows the same content as supplierCosts under another name. The name and caption have to follow
 * the spread, or those of supplierCosts would win.
 */
const income: Part = (bill) => ({
  ...supplierCosts(bill),
  name: 'income',
  caption: { zh: '收益', en: 'Income' },
})

/** Whoever has supplied all of the goods. */
function factoryOf(goods: Row[]): Row {
  // A name comes out only if a single known supplier remains: goods from 3 and 3 give the name of
  // supplier 3, goods from 3 and 5 an empty text. An unknown product counts as supplier 0, so it
  // empties the name both alone and beside a known one. No goods at all give an empty text too.
  const [supplier, ...others] = new Set(goods.map((row) => productOf(row)?.supplierId ?? 0))
  const signfactoryname = others.length || !supplier ? '' : supplierPartner(supplier)?.name
  return { signfactoryname }
}

/** Suppliers invoice what has been declared to the customs. */
export const invoice = billModule(3103, {
  caption: { zh: '开票通知', en: 'Invoice notice' },
  prefix: 'IV',
  head: `noticeno noticedate! producername! producerid! linker linkemail signfactoryname SaleContractNo CustContractNo
    opcode! opname invoicetype invoicingtype moneykind! exchangerate rmbrate usdrate noticemoney remark`,
  words: {
    moneykind: ownMoney,
    opcode: ['制单人', 'Made by'],
    producername: ['开票工厂', 'Invoicing factory', 'DictCustFast'],
    producerid: ['开票工厂', 'Invoicing factory', 'int', { is_visible: false }],
    linker: [
      '联系人',
      'Contact',
      'DictCustLinkerFast',
      { parent_field_name: '_producername', parent_dict_field_name: 'producerid' },
    ],
    signfactoryname: ['签约工厂', 'Contracted factory', 'text'],
    invoicetype: ['发票类型', 'Kind of invoice', 'text', { length: 50 }],
    invoicingtype: ['开票类型', 'Invoiced as', 'text', { length: 50 }],
  },
  card: 'noticeno, producername, noticemoney, opcode noticedate',
  columns: 'noticeno producername noticemoney noticedate opcode salecontractno createtime',
  overview: 'noticeno producername noticemoney moneykind noticedate',
  goods: {
    master: 'declareid',
    price: 'costprice',
    fields: `salecontractno custcontractno salecontractid hscode billgoodsname billgoodsename addrate backrate`,
    words: contractWords,
  },
  parts: [arrivals, ticket, issuer, income, summary, fees, attachments()],
  settings: {
    isShared: true,
    imports: [
      // The customer's currency and contact are none of the supplier's.
      {
        kind: 310301,
        from: 3101,
        isBought: true,
        leftBy: [3103],
        except: 'linker linkemail moneykind exchangerate rmbrate usdrate remark',
        fields: same('signfactoryname'),
        toldByGoods: factoryOf,
      },
      { kind: 310305, from: 501 },
      { kind: 310309, from: 100, ofSuppliers: true },
    ],
  },
  bills: after(3101, { days: 3, perSupplier: true }),
  // The samples are split by supplier, so one partner can stand for both the invoicing and the
  // contracted factory. His id is also needed in _producername, as the dictionary of linker names
  // that field as its parent.
  values: ({ partner }) => ({
    producername: partner?.name,
    _producername: partner?.id,
    producerid: partner?.id,
    signfactoryname: partner?.name,
    invoicetype: '增值税发票',
    invoicingtype: '采购发票',
  }),
})
