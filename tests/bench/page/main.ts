// What can only be measured in a browser and needs no screen of the app.
import { closeLocalDatabase, LocalTable } from '@/core/database'
import { scrollList } from './scroll-list'

const columns = 'key_field text, value_field text, sort_id integer, filter_field text'

const timed = async (work: () => Promise<unknown>) => {
  const start = performance.now()
  await work()
  return performance.now() - start
}

async function storeDictionary(count: number) {
  const entries = Array.from({ length: count }, (_, index) => ({
    key_field: String(index),
    value_field: `宁波第 ${index} 号客户 Customer ${index}`,
    sort_id: index,
    filter_field: `nbkh${index}`,
  }))
  const table = new LocalTable('DictCustFast', columns, 'bench')
  await table.clearLocalTable()
  const database = await table.getDatabase()
  const written = await timed(() => database.insertRows('DictCustFast', entries))
  let rows: unknown[] = []
  const read = await timed(async () => (rows = await database.query('select * from DictCustFast')))
  if (rows.length !== count) throw new Error(`${rows.length} of ${count} rows came back`)
  await closeLocalDatabase()
  return { written, read }
}

const measurements = { scrollList, storeDictionary }
export type Measurements = typeof measurements
Object.assign(window, { measurements })
