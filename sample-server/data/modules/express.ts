import { choice, field, formGroup, record } from '../forms/form.ts'
import { billBoxes, type BillModule, type Row } from './module.ts'
import {
  dateAfter,
  dollar,
  goodsFields,
  goodsList,
  makeBills,
  makeLines,
  stateFields,
  summaryOf,
  toGoods,
} from './trade-bills.ts'

const carriers = ['DHL', 'FedEx', 'SF Express', 'UPS']

/** Samples go in ones and twos. */
const linesOf = (id: number) =>
  makeLines({ id, rate: dollar, seed: 400, count: 1 + (id % 3) }).map((line) => ({
    ...line,
    cartons: 1,
    quantity: 2,
    amount: 2 * line.price,
  }))

export const express: BillModule = {
  moduleId: 400,
  module: 'express',
  idField: 'id',
  numberField: 'invoiceno',
  timeField: 'createtime',
  approvalType: 40001,
  approvalRights: {
    submit: 40009,
    approve: 0,
    returnToDraft: 0,
    resume: 40013,
    finish: 40012,
    revoke: 40005,
  },
  editRight: 40009,
  main: formGroup(
    'main',
    { zh: '快递', en: 'Parcel' },
    40011,
    [
      field('text', 'invoiceno', '快递单号', 'Parcel no.', { required: true, length: 50 }),
      field('text', 'carrier', '快递公司', 'Carrier', { length: 50 }),
      field('date', 'senddate', '寄件日期', 'Sent on'),
      ...record('custname', '收件客户', 'Recipient', 'DictCustFast', { required: true }),
      choice('country', '目的国', 'Destination', 'DictCountry'),
      field('user', 'opcode', '寄件人', 'Sender', { required: true }),
      field('decimal', 'weight', '重量', 'Weight', { precision: 3 }),
      field('decimal', 'freight', '运费', 'Freight'),
      ...stateFields,
      field('memo', 'remark', '备注', 'Remarks'),
    ],
    {
      overview: ['invoiceno', 'custname', 'carrier', 'senddate'],
      list: {
        card: [['invoiceno'], ['custname'], ['carrier', 'senddate'], ['opcode', 'freight']],
        columns: ['invoiceno', 'custname', 'carrier', 'senddate', 'weight', 'freight', 'opcode'],
      },
      structure: { catalog_id: 400, log_kind: 40001, func_id: 40001 },
      sub: [
        formGroup('product', { zh: '产品明细', en: 'Goods' }, 40021, goodsFields('expressid'), {
          master: 'expressid',
          list: goodsList,
          structure: { catalog_id: 40002, log_kind: 40001, func_id: 40002 },
        }),
        formGroup('attachment', { zh: '附件', en: 'Attachments' }, 0, [], {
          structure: { catalog_id: 400 },
        }),
      ],
    },
  ),
  listPath: 'query',
  boxes: billBoxes,
  searchFields: ['invoiceno', 'custname', 'carrier', 'opcode', 'senddate'],
  searchTables: { product: ['goodscode', 'goodscname'] },
  quickFields: ['invoiceno', 'custname'],
  makeRecords: () =>
    makeBills(
      { count: 120, perDay: 1, seed: 400, numberField: 'invoiceno', prefix: 'EX' },
      ({ id, random, customer, createdAt }) => ({
        ...summaryOf(linesOf(id)).pictures,
        carrier: random.pick(carriers),
        senddate: dateAfter(createdAt, 0),
        country: customer.country,
        weight: random.between(5, 200) / 10,
        freight: random.between(20, 400),
        remark: '',
      }),
    ),
  tables: { product: (head: Row) => toGoods(linesOf(Number(head.id)), head, 'expressid') },
}
