import { attachmentsOf } from '../bill-files.ts'
import { choice, field, hidden } from '../forms/form.ts'
import {
  attachmentGroup,
  costGroups,
  currencyFields,
  customerFields,
  dateAfter,
  makeLines,
  ownerFields,
  stateFields,
  tradeBill,
} from './trade-bills.ts'

/** The quotation with 40 lines of goods. */
export const longQuotationId = 581

export const quotation = tradeBill({
  moduleId: 1600,
  module: 'quotation',
  caption: { zh: '报价单', en: 'Quotation' },
  numberField: 'quotedno',
  listPath: 'query',
  approvalRights: {
    submit: 160001,
    comment: 0,
    approve: 0,
    returnToDraft: 0,
    resume: 160009,
    finish: 160009,
    revoke: 160002,
  },
  editRight: 160001,
  head: [
    field('text', 'quotedno', '报价单号', 'Quotation no.', { data_type: 15, length: 50 }),
    ...hidden('text', '__quotedno'),
    field('date', 'quoteddate', '报价日期', 'Quotation date', { required: true }),
    field('date', 'validdate', '有效期至', 'Valid until'),
    ...customerFields,
    field('text', 'telno', '联系电话', 'Phone', { length: 50 }),
    ...ownerFields,
    ...currencyFields,
    choice('pricetermid', '价格条款', 'Price terms', 'DictPriceTerm', { group: '条款' }),
    choice('paymode', '付款方式', 'Terms of payment', 'DictPayMode', { group: '条款' }),
    field('decimal', 'fctotalmoney', '报价金额', 'Amount', { is_readonly: true }),
    ...stateFields,
    field('memo', 'remark', '备注', 'Remarks'),
  ],
  overview: ['quotedno', 'custname', 'fctotalmoney', 'moneykindid', 'quoteddate'],
  list: {
    card: [['quotedno'], ['custname'], ['fctotalmoney'], ['opcode', 'validdate']],
    columns: [
      'quotedno',
      'custname',
      'fctotalmoney',
      'quoteddate',
      'validdate',
      'opname',
      'linker',
      'pricetermid',
      'createtime',
    ],
  },
  parts: { sub: [...costGroups(160031), attachmentGroup(1600)] },
  master: 'quotedid',
  searchFields: ['quotedno', 'custname', 'opcode', 'quoteddate', 'moneykindid', 'fctotalmoney'],
  quickFields: ['quotedno', 'custname', 'linker'],
  series: { count: 600, perDay: 1, prefix: 'QT' },
  linesOf: (id, rate) =>
    makeLines({ id, rate, seed: 1600, count: id === longQuotationId ? 40 : undefined }),
  valuesOf: ({ random, customer, createdAt }, amount) => ({
    fctotalmoney: amount,
    quoteddate: dateAfter(createdAt, 0),
    validdate: dateAfter(createdAt, random.between(15, 45)),
    telno: customer.contacts[0]?.phone ?? '',
    paymode: '电汇',
    remark: '',
  }),
  tables: () => ({ 'files 1600': attachmentsOf(1600) }),
})
