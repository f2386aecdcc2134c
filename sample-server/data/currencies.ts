/*
 * Lists the currencies with their rates to CNY and gives each a number by its place in the list.
 * Records and dictionaries use that number in place of the code.
 */
import type { Text } from '../texts.ts'

export interface Currency {
  /** ISO 4217. */
  code: string
  name: Text
  /**
   * Differs between currencies: the yen has JP¥ because ¥ alone is the yuan.
   */
  symbol: string
  /** What one unit is worth in the company's own currency, CNY. */
  rate: number
}

/**
 * The order is the numbering: USD is 2 and EUR 3, so new currencies belong at the end. A code that
 * is not listed gives 0. An amount times `rate` is CNY: 1,000 JPY are 48.9.
 */
export const currencies: Currency[] = [
  { code: 'CNY', name: { zh: '人民币', en: 'Chinese Yuan' }, symbol: '¥', rate: 1 },
  { code: 'USD', name: { zh: '美元', en: 'US Dollar' }, symbol: '$', rate: 7.1648 },
  { code: 'EUR', name: { zh: '欧元', en: 'Euro' }, symbol: '€', rate: 8.2314 },
  { code: 'GBP', name: { zh: '英镑', en: 'Pound Sterling' }, symbol: '£', rate: 9.6725 },
  { code: 'JPY', name: { zh: '日元', en: 'Japanese Yen' }, symbol: 'JP¥', rate: 0.0489 },
  { code: 'HKD', name: { zh: '港元', en: 'Hong Kong Dollar' }, symbol: 'HK$', rate: 0.9135 },
  { code: 'AUD', name: { zh: '澳大利亚元', en: 'Australian Dollar' }, symbol: 'A$', rate: 4.6618 },
  { code: 'CAD', name: { zh: '加拿大元', en: 'Canadian Dollar' }, symbol: 'C$', rate: 5.2207 },
  { code: 'NZD', name: { zh: '新西兰元', en: 'New Zealand Dollar' }, symbol: 'NZ$', rate: 4.2873 },
  { code: 'CHF', name: { zh: '瑞士法郎', en: 'Swiss Franc' }, symbol: 'CHF', rate: 8.7931 },
  { code: 'SEK', name: { zh: '瑞典克朗', en: 'Swedish Krona' }, symbol: 'kr', rate: 0.7426 },
  { code: 'SGD', name: { zh: '新加坡元', en: 'Singapore Dollar' }, symbol: 'S$', rate: 5.5412 },
]

/** 1 is the company's own currency. */
export const currencyId = (code: string) =>
  currencies.findIndex((currency) => currency.code === code) + 1
