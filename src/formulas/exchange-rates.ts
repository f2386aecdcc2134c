import { textOf, type JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { once } from '@/core/once'
import { perSession, type UserSession } from '@/core/session'
import { reasonOf } from '@/core/text'
import { translateKey } from '@/core/translations'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { readNumber } from './language/values'

/** A rate that is not to be had, with the message for the user. */
export class ExchangeRateError extends Error {
  override name = 'ExchangeRateError'
}

interface CurrencyRate {
  /** The ids of the currencies that it leads from and to. */
  currencyid: string
  changecurrencyid: string
  exchangerate: number
}

/** Rates change each morning, and the app stays open for days. In milliseconds. */
const FRESH = 60_000

/** The rates of the signed-in user's company. */
class CurrencyRateStore {
  private rates: readonly CurrencyRate[] = []
  private loadedAt = -Infinity
  /** Why there are none. */
  private failure: unknown

  constructor(private readonly session: UserSession) {}

  async loadCurrencyRates() {
    if (Date.now() - this.loadedAt < FRESH) return
    await this.fetchRates()
  }

  lookupExchangeRate(currencyId: string, targetCurrencyId: string): number {
    // A currency that was taken back can be -1.
    if (Number(currencyId) <= 0 || currencyId === targetCurrencyId) return 1
    const rate = this.rates.findLast(
      (rate) => rate.currencyid === currencyId && rate.changecurrencyid === targetCurrencyId,
    )
    // One that nobody has set comes as 0, and would make every amount 0.
    if (rate?.exchangerate) return rate.exchangerate
    if (this.failure) throw new ExchangeRateError(reasonOf(this.failure))
    const names = [currencyId, targetCurrencyId].map(
      (id) =>
        dictionaryCache(this.session).getCachedDictionary('DictCurrency')?.captionsOf(id) ?? id,
    )
    throw new ExchangeRateError(translateKey('public.exchange_rate_missing', ...names))
  }

  private readonly fetchRates = once(async () => {
    try {
      const list = await this.session.loadDataList('common/change-rate')
      this.failure = undefined
      // An empty answer takes no rate away, and the next page asks again.
      if (!list.length) return
      const former = this.rates
      this.rates = list.map(parseCurrencyRate)
      if (JSON.stringify(former) !== JSON.stringify(this.rates)) await this.renewCurrencies()
      this.loadedAt = Date.now()
    } catch (error) {
      // Those of an hour ago are better than none.
      if (this.rates.length) return debugLog('common/change-rate: ', error)
      this.failure = error
      throw error
    }
  })

  /** Formulas also look the rates up in the dictionary, and both have to say the same. */
  private async renewCurrencies() {
    const dictionaries = dictionaryCache(this.session)
    const currencies = dictionaries.getCachedDictionary('DictCurrency')
    if (!currencies?.isFull || currencies.usesSystemNumbers) return
    currencies.isOutdated = true
    await dictionaries.loadFullDictionary(currencies)
  }
}

const currencyRateStore = perSession((session) => new CurrencyRateStore(session))

/** To be called when a page opens that needs rates, and again before it saves what lacks one. */
export const loadCurrencyRates = () => currencyRateStore().loadCurrencyRates()

/** The latest rate between two currencies. One that is not to be had is an `ExchangeRateError`. */
export function lookupExchangeRate(currencyId: string, targetCurrencyId: string) {
  return currencyRateStore().lookupExchangeRate(currencyId, targetCurrencyId)
}

function parseCurrencyRate(row: JsonMap): CurrencyRate {
  return {
    currencyid: textOf(row.currencyid) || '0',
    changecurrencyid: textOf(row.changecurrencyid) || '0',
    exchangerate: Number(readNumber(textOf(row.exchangerate)) ?? 0),
  }
}
