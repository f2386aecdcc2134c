/*
 * Sets up parcels (module 400) with sample bills whose lines come from samples: one to three lines
 * by id, so id 7 gets 1 + 7 % 3 = 2, each with the quantity from makeLines replaced by 2 and its
 * price kept.
 */
import { billModule } from './bill.ts'
import { dollar, makeLines } from './goods.ts'
import { attachments } from './parts.ts'
import { series } from './sample-bills.ts'

/** Samples go in ones and twos. */
const samples = (id: number) =>
  makeLines({ id, rate: dollar, seed: 400, count: 1 + (id % 3) }).map((line) => ({
    ...line,
    quantity: 2,
  }))

export const express = billModule(400, {
  caption: { zh: '快递', en: 'Parcel' },
  prefix: 'EX',
  head: 'invoiceno! carrier senddate custname! country opcode weight freight remark',
  words: {
    invoiceno: ['快递单号', 'Parcel no.'],
    senddate: ['寄件日期', 'Sent on', 'date'],
    custname: ['收件客户', 'Recipient'],
    country: ['目的国', 'Destination'],
    opcode: ['寄件人', 'Sender'],
  },
  card: 'invoiceno, custname, carrier senddate, opcode freight',
  columns: 'invoiceno custname carrier senddate weight freight opcode',
  overview: 'invoiceno custname carrier senddate',
  goods: { master: 'expressid', withoutFormulas: true },
  parts: [attachments()],
  settings: { imports: [{ kind: 40005, from: 501 }] },
  bills: series({ count: 120, perDay: 1, lines: samples }),
  // The weight is a draw divided by 10: 37 gives 3.7. Without a partner the country stays
  // undefined.
  values: ({ random, partner }) => ({
    carrier: random.pick(['DHL', 'FedEx', 'SF Express', 'UPS']),
    country: partner?.country,
    weight: random.between(5, 200) / 10,
    freight: random.between(20, 400),
  }),
})
