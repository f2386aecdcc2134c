// What the bills have in common with which goods leave the country.
import type { Row } from '../forms/form.ts'
import type { OwnWords } from '../forms/vocabulary.ts'
import { same, type Import } from './imports.ts'
import { table } from './parts.ts'

/** Where the goods of a bill come from. */
export const contractWords: OwnWords = {
  salecontractid: ['销售合同', 'Sales contract', 'int', { is_visible: false }],
}

/** An import from contracts fills these in the goods: they stand in the head of a contract. */
const contractOfGoods = {
  ...same('contractno', 'custcontractno'),
  salecontractid: 'contractid',
}

/** Contracts are planned first, or shipped at once. */
export const shippedGoods = {
  from: 1700,
  goods: contractOfGoods,
  leftBy: [3000, 3001],
  with: ['cost', 'fee'],
} satisfies Partial<Import>

export const contractOf = (_row: Row, bill: Row, { contractid }: Row) => ({
  contractno: bill.salecontractno,
  custcontractno: bill.custcontractno,
  salecontractid: contractid,
})

const transport: OwnWords = {
  freightmode: ['运费支付', 'Freight paid', 'text', { length: 50 }],
  carriagemode: ['运费支付', 'Freight paid', 'text', { length: 50 }],
}

/** The space on a ship that is ordered for the goods. */
export const booking = table('booking', {
  caption: { zh: '订舱信息', en: 'Booking' },
  form: 71,
  master: 'carrydetailid',
  fields: 'freightmode remark',
  words: transport,
  rows: () => [{ freightmode: 'Freight Prepaid', remark: '' }],
})

/** How the goods travel, as the papers have it. */
export const carriage = (master: string) =>
  table('shipping', {
    caption: { zh: '运输信息', en: 'Transport' },
    form: 71,
    master,
    fields: 'carriagemode remark',
    words: transport,
    rows: () => [{ carriagemode: 'Freight Prepaid', remark: '' }],
  })

/** Whom the shipping documents name. */
export const documents = (master: string) =>
  table('head_info', {
    caption: { zh: '单证抬头', en: 'Documents' },
    form: 81,
    master,
    path: 'common/head-info-data',
    fields: `custid tidanheadpeoplekind tidanheadpeople tidannotifierkind tidannotifier finalcustid finalcustaddr
      productaddrcertmankind productaddrcertman senderheadkind custheadkind custheadkindname senderhead factgeterhead`,
    words: {
      tidanheadpeoplekind: ['提单收货人类型', 'Consignee is', 'int'],
      tidanheadpeople: ['提单收货人', 'Consignee', 'memo'],
      tidannotifierkind: ['提单通知人类型', 'Notify party is', 'int'],
      tidannotifier: ['提单通知人', 'Notify party', 'memo'],
      finalcustid: ['最终客户', 'Final customer', 'int'],
      finalcustaddr: ['最终客户地址', "Final customer's address", 'memo'],
      productaddrcertmankind: ['产地证申请人类型', 'Applicant for the certificate is', 'int'],
      productaddrcertman: ['产地证申请人', 'Applicant for the certificate', 'memo'],
      senderheadkind: ['发货人（公司）', 'Sender (company)', 'DictCompanyEx'],
      custheadkind: ['发货人（客户）', 'Sender (customer)', 'DictCustFast'],
      custheadkindname: ['发货客户', 'Sending customer', 'text', { is_visible: false }],
      senderhead: ['发货人', 'Sender', 'memo'],
      factgeterhead: ['实际收货人', 'Received by', 'memo'],
    },
    rows: ({ custid, custname }) => [
      {
        custid,
        tidanheadpeoplekind: 1,
        tidanheadpeople: 'TO ORDER',
        tidannotifierkind: 3,
        tidannotifier: custname,
        finalcustid: custid,
        finalcustaddr: '',
        productaddrcertmankind: 0,
        productaddrcertman: '',
        senderheadkind: '1',
        custheadkind: '',
        custheadkindname: '',
        senderhead: 'Ningbo Lanxu Import & Export Co., Ltd.',
        factgeterhead: custname,
      },
    ],
  })

/** Customers who have others ship for them. */
export const entrustingWords: OwnWords = {
  wtcustname: ['委托客户', 'Entrusting customer', 'text'],
  wtid: ['委托客户', 'Entrusting customer', 'int', { is_visible: false }],
}
