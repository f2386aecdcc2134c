import { textOf, type JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { perSession, type UserSession } from '@/core/session'
import { readNumber } from './language/values'

interface CurrencyRate {
  /** The ids of the currencies that it leads from and to. */
  currencyid: string
  changecurrencyid: string
  exchangerate: number
}

/** The rates of the signed-in user's company, fetched once. */
class CurrencyRateStore {
  private rates: readonly CurrencyRate[] = []
  private loading: Promise<void> | undefined
  /** Why there are none. */
  private failure: unknown

  constructor(private readonly session: UserSession) {}

  async loadCurrencyRates() {
    if (this.rates.length) return
    this.loading ??= this.fetchRates().finally(() => (this.loading = undefined))
    await this.loading
  }

  lookupExchangeRate(currencyId: string, targetCurrencyId: string): number {
    if (this.failure) {
      this.loadCurrencyRates().catch(debugLog)
      throw this.failure
    }
    const rate = this.rates.findLast(
      (rate) => rate.currencyid === currencyId && rate.changecurrencyid === targetCurrencyId,
    )
    return rate?.exchangerate ?? 1
  }

  private async fetchRates() {
    try {
      const list = await this.session.loadDataList('common/change-rate')
      this.rates = list.map(parseCurrencyRate)
      this.failure = undefined
    } catch (error) {
      this.failure = error
      throw error
    }
  }
}

const currencyRateStore = perSession((session) => new CurrencyRateStore(session))

export const loadCurrencyRates = () => currencyRateStore().loadCurrencyRates()

/**
 * The latest rate between two currencies; 1 where the company has none. Where the rates could not be loaded, it
 * throws the reason, and asks for them again.
 */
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
