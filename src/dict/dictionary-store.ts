import { textOf, type JsonMap } from '@/core/json'
import { preferences } from '@/platform/preferences'
import { quoteName } from '@/platform/sqlite'
import { DictionaryDefinition, type DictionaryItem } from './dictionary'
import { ServerTable } from '@/core/database/server-table'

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
} as const

const itemColumns = {
  key_field: 'text',
  value_field: 'text',
  sort_id: 'integer',
  filter_field: 'text',
} as const

/** The dictionaries that this device keeps of one server. */
export class DictionaryStore {
  private readonly list: ServerTable

  constructor(private readonly guid: string) {
    this.list = new ServerTable('DictList', listColumns, guid)
  }

  /**
   * In another language the server calls the entries otherwise, and their versions don't tell. Until they are here anew,
   * the old ones still serve while the server is away.
   */
  async followLanguage(languageCode: string) {
    const key = `${this.guid}|dictionary_language`
    if ((await preferences.get(key)) === languageCode) return
    const database = await this.list.getDatabase()
    await database.batch([['update DictList set edit_num = -1']])
    await preferences.set(key, languageCode)
  }

  async readStoredDictionaryDefinitions() {
    return (await this.list.readRows()).map((row) => new DictionaryDefinition(row))
  }

  async readDictionaryItems(dictionaryName: string): Promise<DictionaryItem[]> {
    return (await this.itemTable(dictionaryName).readRows()).map(parseItem)
  }

  async storeDictionary(definition: JsonMap, items: readonly DictionaryItem[]) {
    const name = textOf(definition.dict_name)
    const table = this.itemTable(name)
    await table.getDatabase()
    const database = await this.list.getDatabase()
    await database.batch([
      ['delete from DictList where dict_name = ? collate nocase', [name]],
      [`delete from ${quoteName(name)}`],
      table.insertion(
        items.map(({ key, value, filter }, sort_id) => ({
          key_field: key,
          value_field: value,
          filter_field: filter,
          sort_id,
        })),
      ),
      this.list.insertion([definition]),
    ])
  }

  private itemTable(dictionaryName: string) {
    return new ServerTable(dictionaryName, itemColumns, this.guid)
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
