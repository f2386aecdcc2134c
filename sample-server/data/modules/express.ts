import { choice, field, record } from '../forms/form.ts'
import {
  attachmentGroup,
  dateAfter,
  dollar,
  makeLines,
  stateFields,
  tradeBill,
} from './trade-bills.ts'

const carriers = ['DHL', 'FedEx', 'SF Express', 'UPS']

export const express = tradeBill({
  moduleId: 400,
  module: 'express',
  caption: { zh: '快递', en: 'Parcel' },
  numberField: 'invoiceno',
  listPath: 'query',
  approvalRights: {
    submit: 40009,
    approve: 0,
    returnToDraft: 0,
    resume: 40013,
    finish: 40012,
    revoke: 40005,
  },
  editRight: 40009,
  head: [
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
  overview: ['invoiceno', 'custname', 'carrier', 'senddate'],
  list: {
    card: [['invoiceno'], ['custname'], ['carrier', 'senddate'], ['opcode', 'freight']],
    columns: ['invoiceno', 'custname', 'carrier', 'senddate', 'weight', 'freight', 'opcode'],
  },
  parts: { sub: [attachmentGroup(400)] },
  master: 'expressid',
  searchFields: ['invoiceno', 'custname', 'carrier', 'opcode', 'senddate'],
  quickFields: ['invoiceno', 'custname'],
  series: { count: 120, perDay: 1, prefix: 'EX' },
  // Samples go in ones and twos.
  linesOf: (id) =>
    makeLines({ id, rate: dollar, seed: 400, count: 1 + (id % 3) }).map((line) => ({
      ...line,
      cartons: 1,
      quantity: 2,
      amount: 2 * line.price,
    })),
  valuesOf: ({ random, customer, createdAt }) => ({
    carrier: random.pick(carriers),
    senddate: dateAfter(createdAt, 0),
    country: customer.country,
    weight: random.between(5, 200) / 10,
    freight: random.between(20, 400),
    remark: '',
  }),
})
