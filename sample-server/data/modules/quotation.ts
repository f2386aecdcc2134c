import { attachmentsOf } from '../bill-files.ts'
import { choice, field, formGroup, hidden } from '../forms/form.ts'
import { billBoxes, type BillModule, type Row } from './module.ts'
import {
  costGroups,
  currencyFields,
  customerFields,
  dateAfter,
  goodsFields,
  goodsList,
  makeBills,
  makeCosts,
  makeFees,
  makeLines,
  ownerFields,
  stateFields,
  summaryOf,
  toGoods,
} from './trade-bills.ts'

/** The quotation with 40 lines of goods. */
export const longQuotationId = 581

const linesOf = (id: number, rate: number) =>
  makeLines({ id, rate, seed: 1600, count: id === longQuotationId ? 40 : undefined })

const goodsOf = (quotation: Row) =>
  toGoods(linesOf(Number(quotation.id), Number(quotation.exchangerate)), quotation, 'quotedid')

export const quotation: BillModule = {
  moduleId: 1600,
  module: 'quotation',
  idField: 'id',
  numberField: 'quotedno',
  timeField: 'createtime',
  approvalType: 160001,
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
  main: formGroup(
    'main',
    { zh: '报价单', en: 'Quotation' },
    160011,
    [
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
    {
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
      structure: { catalog_id: 1600, log_kind: 160001, func_id: 160001 },
      sub: [
        formGroup('product', { zh: '产品明细', en: 'Goods' }, 160021, goodsFields('quotedid'), {
          master: 'quotedid',
          list: goodsList,
          structure: { catalog_id: 160002, log_kind: 160001, func_id: 160002 },
        }),
        ...costGroups(160031),
        formGroup('attachment', { zh: '附件', en: 'Attachments' }, 0, [], {
          structure: { catalog_id: 1600 },
        }),
      ],
    },
  ),
  listPath: 'query',
  boxes: billBoxes,
  searchFields: ['quotedno', 'custname', 'opcode', 'quoteddate', 'moneykindid', 'fctotalmoney'],
  searchTables: { product: ['goodscode', 'goodscname'] },
  quickFields: ['quotedno', 'custname', 'linker'],
  makeRecords: () =>
    makeBills(
      { count: 600, perDay: 1, seed: 1600, numberField: 'quotedno', prefix: 'QT' },
      ({ id, random, customer, rate, createdAt }) => {
        const { amount, pictures } = summaryOf(linesOf(id, rate))
        return Object.assign(pictures, {
          fctotalmoney: amount,
          quoteddate: dateAfter(createdAt, 0),
          validdate: dateAfter(createdAt, random.between(15, 45)),
          telno: customer.contacts[0]?.phone ?? '',
          paymode: '电汇',
          remark: '',
        })
      },
    ),
  tables: {
    product: goodsOf,
    cost: (head) => makeCosts(head, goodsOf(head), makeFees(head)),
    fee: makeFees,
    'files 1600': attachmentsOf(1600),
  },
}
