import { LocalTable } from '@/core/database'
import { textOf, type JsonMap } from '@/core/json'
import { quoteName, type SqlRow } from '@/platform/sqlite'
import { DictionaryDefinition, type DictionaryItem } from './dictionary'

const listColumns = {
  dict_name: 'text',
  dict_cname: 'text',
  table_name: 'text',
  comm_dict: 'integer',
  dict_type: 'integer',
  key_field: 'text',
  value_field: 'text',
  save_mode: 'integer',
  edit_num: 'integer',
  use_sysNo: 'integer',
  sys_no: 'integer',
  now_version: 'integer',
  filter_field: 'text',
}

const itemColumns = 'key_field text, value_field text, sort_id integer, filter_field text'

/** The dictionaries that this device keeps of one server. */
export class DictionaryStore {
  private readonly list: LocalTable

  constructor(private readonly guid: string) {
    const columns = Object.entries(listColumns).map((column) => column.join(' '))
    this.list = new LocalTable('DictList', columns.join(', '), guid)
  }

  async readStoredDictionaryDefinitions() {
    const database = await this.list.getDatabase()
    const rows = await database.query('select * from DictList')
    return rows.map((row) => new DictionaryDefinition(row))
  }

  async readDictionaryItems(dictionaryName: string): Promise<DictionaryItem[]> {
    const database = await this.itemTable(dictionaryName).getDatabase()
    const rows = await database.query(`select * from ${quoteName(dictionaryName)} order by _id`)
    return rows.map(parseItem)
  }

  /** The definition is written last: it vouches for the entries being complete. */
  async storeDictionary(definition: JsonMap, items: readonly DictionaryItem[]) {
    const name = textOf(definition.dict_name)
    const table = this.itemTable(name)
    const list = await this.list.getDatabase()
    const database = await table.getDatabase()
    await list.run('delete from DictList where dict_name = ? collate nocase', [name])
    await table.clearLocalTable()
    await database.insertRows(
      name,
      items.map((item, sort_id) => ({
        key_field: item.key,
        value_field: item.value,
        filter_field: item.filter,
        sort_id,
      })),
    )
    await list.insertRows('DictList', [toListRow(definition)])
  }

  private itemTable(dictionaryName: string) {
    return new LocalTable(dictionaryName, itemColumns, this.guid)
  }
}

/** An entry as the server sends it in short, and as it is stored. */
export function parseItem(row: JsonMap): DictionaryItem {
  return {
    key: textOf(row.key_field),
    value: textOf(row.value_field),
    filter: textOf(row.filter_field),
  }
}

function toListRow(definition: JsonMap): SqlRow {
  return Object.fromEntries(
    Object.entries(listColumns).map(([name, type]) => {
      const text = textOf(definition[name])
      return [name, type === 'text' ? text : Number(text) || 0]
    }),
  )
}
