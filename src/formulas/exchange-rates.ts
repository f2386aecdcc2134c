import { isJsonMap, textOf, type JsonMap } from '@/core/json'
import { getPostDataList } from '@/core/requests'
import { session } from '@/core/session'
import { readNumber } from './language/values'

interface CurrencyRate {
  /** The ids of the currencies that it leads from and to. */
  currencyid: string
  changecurrencyid: string
  exchangerate: number
}

interface CurrencyRateStore {
  rates: readonly CurrencyRate[]
  loading?: Promise<readonly CurrencyRate[]>
}

let store: CurrencyRateStore = { rates: [] }

/** The rates of the signed-in user's company, fetched once. */
export async function loadCurrencyRates(): Promise<readonly CurrencyRate[]> {
  const { rates, loading } = store
  if (rates.length) return rates
  session.signOutListeners.add(forgetCurrencyRates)
  return loading ?? (store.loading = fetchCurrencyRates(store))
}

/** The latest rate between two currencies that are here; 1 without one. */
export function lookupExchangeRate(currencyId: string, targetCurrencyId: string): number {
  const rate = store.rates.findLast(
    (rate) => rate.currencyid === currencyId && rate.changecurrencyid === targetCurrencyId,
  )
  return rate?.exchangerate ?? 1
}

/** A load that is still under way fills the store that it began with. */
async function forgetCurrencyRates() {
  store = { rates: [] }
}

async function fetchCurrencyRates(target: CurrencyRateStore) {
  try {
    const list = await getPostDataList('common/change-rate')
    target.rates = (list ?? []).filter(isJsonMap).map(parseCurrencyRate)
    return target.rates
  } finally {
    target.loading = undefined
  }
}

function parseCurrencyRate(row: JsonMap): CurrencyRate {
  return {
    currencyid: textOf(row.currencyid) || '0',
    changecurrencyid: textOf(row.changecurrencyid) || '0',
    exchangerate: Number(readNumber(textOf(row.exchangerate)) ?? 0),
  }
}
