/*
 * Asks suppliers for the price of goods and makes up what they answer. The answers are worked out
 * anew from the inquiry and its goods: answersTo decides who replies, and both the table of
 * suppliers and the table of their offers call it, which keeps the ids of the two in step. Prices
 * start from what the goods cost, with a markup for whoever doesn't get the order.
 */
import { formGroup, hidden, type Row } from '../forms/form.ts'
import { fields, names } from '../forms/vocabulary.ts'
import { supplierPartner } from '../partners.ts'
import { suppliers } from '../suppliers.ts'
import { billModule, type Part } from './bill.ts'
import { productOf, round, unitRateOf } from './goods.ts'
import { attachments } from './parts.ts'
import { after } from './sample-bills.ts'
import { takeOver } from './same-fields.ts'

/** By the inquiry, and the supplier or -1 for all of them. */
const request = { inquireid: 'integer', providerid: 'integer' } as const

/**
 * One supplier's reply, from which both tables are built: its id becomes the id of the feedback
 * row and the inquirertnid of the offers below that row.
 */
interface Answer {
  /**
   * Inquiry 7 and supplier 12 give 7012. This stays unambiguous as long as the ids of suppliers
   * are below 1000.
   */
  id: number
  supplierId: number
  /** The other ones are a little dearer than who gets the order in the end. */
  markup: number
}

/** What the company has added to its range comes from the first one. */
const makerOf = (row: Row) => productOf(row)?.supplierId ?? 1

/** Whoever has goods of the kind is asked for them, and one more of his trade. */
function answersTo(inquiry: Row, goods: Row[]): Answer[] {
  // The set names each maker once, in the order of the goods. The other one is the first in the
  // list of suppliers who makes none of them. Without goods there are no makers, and he alone
  // answers, at 1.08.
  const makers = [...new Set(goods.map(makerOf))]
  const other = suppliers.find(({ id }) => !makers.includes(id))?.id ?? 1
  return [...makers, other].map((supplierId) => ({
    id: Number(inquiry.id) * 1000 + supplierId,
    supplierId,
    markup: makers.includes(supplierId) ? 1 : 1.08,
  }))
}

const offeredFields = [
  ...hidden('int', 'id', 'inquireid', 'inquirertnid', 'productid', 'specid', 'sortid'),
  ...hidden('text', 'recguid', 'specguid', 'sourceguid'),
  ...fields(
    'providername goodscode! specno goodscname goodsspec goodsUnit! unitrate goodsNum! price! moneykind remark',
    {
      providername: ['供应商', 'Supplier', 'text', { is_readonly: true }],
      unitrate: ['每单位件数', 'Pieces per unit', 'decimal', { precision: 6 }],
      moneykind: ['币种', 'Currency', 'DictCurrency', { is_readonly: true }],
      remark: ['备注', 'Remarks', 'text', { length: 500 }],
    },
  ),
]
/**
 * In lower case, as the rows name their columns, although the fields above are declared as
 * goodsUnit and goodsNum.
 */
const offeredColumns = offeredFields.map(({ name }) => name.toLowerCase())

/** What each supplier offers the goods for that he has. */
const offers: Part = ({ goodsOf }) =>
  formGroup(
    'feedbackproduct',
    { zh: '厂商报价', en: 'Supplier quotation' },
    410041,
    offeredFields,
    {
      master: 'inquireid',
      parent: 'inquirertnid',
      fromParent: ['providername', 'moneykind'],
      path: 'inquire/get-feedback-detail',
      request,
      structure: { catalog_id: 410004 },
      list: {
        card: [['providername'], ['goodscname'], ['goodsnum', 'goodsunit', 'price', 'moneykind']],
        columns: names(
          'providername goodscname price moneykind goodsnum goodsunit goodscode specno remark',
        ),
      },
      // A markup above 1 marks the supplier who makes none of the goods: he quotes all of them,
      // the makers just their own. What follows takeOver replaces the copied values, so an offer
      // gets its own id and guid. A piece that costs 2.5, sold in units of 12, is offered by him
      // at 2.5 * 12 * 1.08 = 32.4. Answer 7012 numbers its offers from 7012001.
      rows: (inquiry, goods = goodsOf(inquiry)) =>
        answersTo(inquiry, goods).flatMap(({ id, supplierId, markup }) =>
          goods
            .filter((row) => markup > 1 || makerOf(row) === supplierId)
            .map((row, index) => ({
              ...takeOver(row, offeredColumns),
              id: id * 1000 + index + 1,
              inquireid: inquiry.id,
              inquirertnid: id,
              recguid: `offer-${id}-${row.recguid}`,
              sourceguid: '',
              __product_image_url: row.__product_image_url,
              providername: supplierPartner(supplierId)?.name,
              price: round(Number(row.costprice ?? 0) * unitRateOf(row) * markup, 2),
              moneykind: '1',
            })),
        ),
    },
  )

/** What a supplier has answered. */
const feedback: Part = (bill) =>
  formGroup(
    'feedback',
    { zh: '供应商', en: 'Supplier' },
    410031,
    [
      ...hidden('int', 'id', 'inquireid', 'providerid'),
      ...fields('providername returndate moneykind! remark recguid', {
        providername: ['供应商', 'Supplier', 'text', { is_readonly: true }],
        returndate: ['反馈日期', 'Answered on', 'date'],
      }),
    ],
    {
      master: 'inquireid',
      request,
      sub: [offers(bill)],
      // Goods that are handed in take precedence over those of the bill, here as in the offers.
      // Both have to see the same goods, or offers would point to a supplier who has no row here.
      rows: (inquiry, goods = bill.goodsOf(inquiry)) =>
        answersTo(inquiry, goods).map(({ id, supplierId }) => ({
          id,
          inquireid: inquiry.id,
          providerid: supplierPartner(supplierId)?.id,
          providername: supplierPartner(supplierId)?.name,
          returndate: inquiry.createtime,
          moneykind: '1',
          remark: '',
          recguid: `feedback-${id}`,
        })),
    },
  )

/**
 * The offers are there twice: as a part of the bill itself, and below each supplier through
 * feedback.
 */
export const inquiry = billModule(4100, {
  caption: { zh: '询价单', en: 'Inquiry' },
  prefix: 'IQ',
  head: 'inquireno custname! telno opcode opname deliverydate remark',
  words: { opcode: ['采购员', 'Buyer'] },
  card: 'inquireno, custname, opcode deliverydate',
  overview: 'inquireno custname deliverydate',
  goods: { master: 'inquireid', withoutFormulas: true },
  parts: [offers, attachments()],
  answers: feedback,
  settings: {
    imports: [{ kind: 410001, from: 501 }],
    tablesOfGoods: ['feedback', 'feedbackproduct'],
  },
  bills: after(1802, { days: 1 }),
})
