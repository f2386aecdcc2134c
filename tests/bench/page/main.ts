// What can only be measured in a browser and needs no screen of the app.
import { closeLocalDatabase } from '@/core/database'
import { DictionaryStore } from '@/dict/dictionary-store'
import { fillForm, openTable, pickEntry } from './forms'
import { scrollList } from './scroll-list'

const timed = async (work: () => Promise<unknown>) => {
  const start = performance.now()
  await work()
  return performance.now() - start
}

async function storeDictionary(count: number) {
  const items = Array.from({ length: count }, (_, index) => ({
    key: String(index),
    value: `宁波第 ${index} 号客户 Customer ${index}`,
    filter: `nbkh${index}`,
  }))
  const store = new DictionaryStore('bench')
  const definition = { dict_name: 'DictCustFast' }
  // Storing an empty dictionary first takes the cost of the first use, so that `written` covers
  // the entries alone.
  await store.storeDictionary(definition, [])
  const written = await timed(() => store.storeDictionary(definition, items))
  let stored: unknown[] = []
  const read = await timed(async () => (stored = await store.readDictionaryItems('DictCustFast')))
  // Fewer entries than were written would make the reading look faster than it is.
  if (stored.length !== count) throw new Error(`${stored.length} of ${count} entries came back`)
  await closeLocalDatabase()
  return { written, read }
}

const measurements = { fillForm, openTable, pickEntry, scrollList, storeDictionary }
export type Measurements = typeof measurements
// Playwright runs its functions in the page, where they reach only what is global. The exported
// type lets them be checked there.
Object.assign(window, { measurements })
