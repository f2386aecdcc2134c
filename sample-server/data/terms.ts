/*
 * Holds the fixed lists of delivery and payment terms, with names in both languages. A customer
 * refers to a payment term by id, and `paymentTermOf` turns that into the Chinese name, or into an
 * empty text if there is no customer or no such term.
 */
import type { Text } from '../texts.ts'

interface TradeTerm {
  code: string
  /**
   * Begins with the code in both languages, so it can be shown on its own.
   */
  name: Text
}

export const tradeTerms: TradeTerm[] = [
  { code: 'EXW', name: { zh: 'EXW 工厂交货', en: 'EXW Ex Works' } },
  { code: 'FCA', name: { zh: 'FCA 货交承运人', en: 'FCA Free Carrier' } },
  { code: 'FAS', name: { zh: 'FAS 船边交货', en: 'FAS Free Alongside Ship' } },
  { code: 'FOB', name: { zh: 'FOB 船上交货', en: 'FOB Free On Board' } },
  { code: 'CFR', name: { zh: 'CFR 成本加运费', en: 'CFR Cost and Freight' } },
  { code: 'CIF', name: { zh: 'CIF 成本、保险费加运费', en: 'CIF Cost, Insurance and Freight' } },
  { code: 'CPT', name: { zh: 'CPT 运费付至', en: 'CPT Carriage Paid To' } },
  { code: 'CIP', name: { zh: 'CIP 运费和保险费付至', en: 'CIP Carriage and Insurance Paid To' } },
  { code: 'DAP', name: { zh: 'DAP 目的地交货', en: 'DAP Delivered at Place' } },
  { code: 'DPU', name: { zh: 'DPU 目的地卸货后交货', en: 'DPU Delivered at Place Unloaded' } },
  { code: 'DDP', name: { zh: 'DDP 完税后交货', en: 'DDP Delivered Duty Paid' } },
]

/**
 * With a deposit of 20 and 30 days, an amount of 10,000 splits into 2,000 before shipment and
 * 8,000 thirty days after it.
 */
interface PaymentTerm {
  /**
   * What `paymentTermId` of a customer is compared with, so renumbering would give customers other
   * terms.
   */
  id: number
  name: Text
  /** Per cent of the amount that is due before shipment. */
  deposit: number
  /** Days after shipment until the rest is due. */
  days: number
}

/**
 * Days can be set where the name tells none: 10 for the letter of credit at sight, 15 for D/P.
 */
export const paymentTerms: PaymentTerm[] = [
  { id: 1, name: { zh: '100% 预付电汇', en: 'T/T 100% in advance' }, deposit: 100, days: 0 },
  {
    id: 2,
    name: { zh: '30% 定金，余款见提单副本付清', en: 'T/T 30% deposit, balance against B/L copy' },
    deposit: 30,
    days: 0,
  },
  {
    id: 3,
    name: {
      zh: '20% 定金，余款发货后 30 天',
      en: 'T/T 20% deposit, balance 30 days after shipment',
    },
    deposit: 20,
    days: 30,
  },
  { id: 4, name: { zh: '发货后 30 天', en: 'O/A 30 days' }, deposit: 0, days: 30 },
  { id: 5, name: { zh: '发货后 60 天', en: 'O/A 60 days' }, deposit: 0, days: 60 },
  { id: 6, name: { zh: '发货后 90 天', en: 'O/A 90 days' }, deposit: 0, days: 90 },
  { id: 7, name: { zh: '即期信用证', en: 'L/C at sight' }, deposit: 0, days: 10 },
  { id: 8, name: { zh: '60 天远期信用证', en: 'L/C 60 days after sight' }, deposit: 0, days: 60 },
  { id: 9, name: { zh: '付款交单', en: 'D/P at sight' }, deposit: 0, days: 15 },
  { id: 10, name: { zh: '60 天承兑交单', en: 'D/A 60 days' }, deposit: 0, days: 60 },
]

/** Records keep what is shown. */
export const paymentTermOf = (customer?: { paymentTermId?: number }) =>
  paymentTerms.find(({ id }) => id === customer?.paymentTermId)?.name.zh ?? ''
