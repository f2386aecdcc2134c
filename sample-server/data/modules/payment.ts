/*
 * Defines payments to suppliers, which request the whole price of a purchase and are paid in two
 * instalments. values sets the amount requested, and both detail tables derive their rows from the
 * bill: one shows the request, the other what has been paid by today. The export settlement reads
 * paid_detail and its paymoney by name, so these names have to stay in step with it.
 */
import type { Row } from '../forms/form.ts'
import { supplier } from '../forms/vocabulary.ts'
import { billModule } from './bill.ts'
import { bankAccounts } from '../company.ts'
import { round } from './goods.ts'
import { attachments, table } from './parts.ts'
import { after, dateAfter, today } from './sample-bills.ts'

/** Suppliers get a part in advance, and the rest a month later. */
function instalmentsOf({ reqmoney, occurdate, approvestatus, execstatus }: Row) {
  // A missing approvestatus becomes NaN, which isn't above 1, so such a bill counts as unpaid.
  const isPaid = Number(approvestatus) > 1 && execstatus !== '3'
  const requested = Number(reqmoney)
  // The second instalment is what is left after this one, not 70% rounded by itself, so the two
  // add up to the cent: 1000.01 gives 300 and 700.01.
  const advance = round(requested * 0.3, 2)
  // Cuts off the time, so that both dates count from the day of the request: 1 March leads to 3
  // and 31 March.
  const requestedOn = Date.parse(`${occurdate}`.slice(0, 10))
  // Instalments still to come are left out: ten days after the request, an approved bill shows the
  // advance alone.
  return [
    { paymoney: advance, paydate: dateAfter(requestedOn, 2) },
    { paymoney: round(requested - advance, 2), paydate: dateAfter(requestedOn, 30) },
  ].filter(({ paydate }) => isPaid && Date.parse(paydate) < today)
}

const requested = table('payment_detail', {
  caption: { zh: '申请明细', en: 'Requested for' },
  form: 31,
  master: 'billid',
  fields: 'stockno contractno chargetype amount remark',
  rows: ({ stockno, contractno, reqmoney }) => [
    { stockno, contractno, chargetype: '201', amount: reqmoney, remark: '' },
  ],
})

/**
 * The first account pays everything. If there were none, the bank fields of the rows would be
 * undefined.
 */
const [account] = bankAccounts

const paid = table('paid_detail', {
  caption: { zh: '实付明细', en: 'Amounts paid' },
  form: 41,
  master: 'paymentreqid',
  fields:
    'paydate! paybankid paybankname payaccount moneykind! rmbratio paymoney! opcode opname remark',
  words: {
    paydate: ['付款日期', 'Paid on', 'date'],
    paybankid: ['付款银行', 'Paid by', 'DictBankAcco'],
    paybankname: ['付款银行名称', 'Name of the bank', 'text', { is_visible: false }],
    payaccount: ['付款账号', 'Account no.', 'text', { length: 50 }],
    moneykind: ['币种', 'Currency', 'DictCurrency'],
    rmbratio: ['人民币汇率', 'Rate to CNY', 'decimal', { precision: 6 }],
    paymoney: ['实付金额', 'Amount paid', 'decimal'],
    opcode: ['付款人', 'Payer'],
    remark: ['备注', 'Remarks', 'text', { length: 200 }],
  },
  structure: { id_field_name: 'id' },
  // The instalments bring paymoney and paydate; the currency, rate and payer are those of the
  // bill. An unpaid bill has no rows.
  rows: (bill) =>
    instalmentsOf(bill).map((instalment) => ({
      ...instalment,
      paybankid: account?.id,
      paybankname: account?.bank.zh,
      payaccount: account?.number,
      moneykind: bill.moneykind,
      rmbratio: bill.rmbrate,
      opcode: bill.opcode,
      opname: bill.opname,
      remark: '',
    })),
})

/** Suppliers are paid for what has been bought. */
export const payment = billModule(3202, {
  caption: { zh: '付款', en: 'Payment' },
  prefix: 'PR',
  head: `paymentreqno occurdate! custname! custid linker opcode! opname stockno contractno moneykind! rmbrate reqmoney
    remark`,
  words: {
    custname: supplier,
    occurdate: ['申请日期', 'Requested on'],
    reqmoney: ['申请金额', 'Amount requested', 'decimal', { is_readonly: true }],
    opcode: ['制单人', 'Made by'],
  },
  card: 'paymentreqno, custname, reqmoney, opcode occurdate',
  overview: 'paymentreqno custname reqmoney moneykind occurdate',
  columns:
    'paymentreqno custname reqmoney moneykind occurdate opcode stockno contractno createtime',
  parts: [requested, paid, attachments()],
  settings: { isShared: true, paidTable: 'paid_detail' },
  bills: after(2101, { days: 7 }),
  values: ({ source }) => ({ reqmoney: source.totalprice }),
})
