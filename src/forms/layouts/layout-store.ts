import { LocalTable } from '@/core/database'
import { textOf, type JsonMap } from '@/core/json'
import { quoteName, type SqlRow, type SqlStatement } from '@/platform/sqlite'
import { buildFormIdKey } from './form-layout'

const versionColumns = {
  scheme_id: 'integer',
  now_scheme_id: 'integer',
  form_id_key: 'text',
  module_id: 'integer',
  form_id: 'integer',
  form_type: 'text',
  form_type_ex: 'integer',
  device_id: 'integer',
  edit_num: 'integer',
}

const fieldColumns = {
  scheme_id: 'integer',
  form_id_key: 'text',
  form_id: 'integer',
  device_id: 'integer',
  tag: 'integer',
  field_name: 'text',
  field_caption: 'text',
  field_type: 'text',
  dict_name: 'text',
  width: 'integer',
  height: 'integer',
  row_id: 'integer',
  col_id: 'integer',
  row_num: 'integer',
  col_num: 'integer',
  is_read_only: 'integer',
  group_name: 'text',
  sort_id: 'integer',
  form_type_ex: 'integer',
  is_must_input: 'integer',
  is_over_view: 'integer',
}

export interface StoredLayout {
  version: JsonMap
  fields: readonly JsonMap[]
}

/** The layouts that this device keeps of one scheme of one server. */
export class LayoutStore {
  private readonly versions: LocalTable
  private readonly fields: LocalTable

  constructor(
    tableName: string,
    private readonly schemeId: number,
    guid: string,
  ) {
    this.versions = new LocalTable('FormSetChange', columnsOf(versionColumns), guid)
    this.fields = new LocalTable(tableName, columnsOf(fieldColumns), guid)
  }

  /** By the keys of the forms. */
  async readVersions() {
    const database = await this.versions.getDatabase()
    const sql = 'select * from FormSetChange where now_scheme_id = ?'
    const rows = await database.query(sql, [this.schemeId])
    return new Map(rows.map((row) => [textOf(row.form_id_key), versionOf(row)]))
  }

  async readFields(keys: readonly string[]) {
    const rows = new Map<string, SqlRow[]>(keys.map((key) => [key, []]))
    const database = await this.fields.getDatabase()
    const sql = `select * from ${quoteName(this.fields.tableName)} where scheme_id = ? order by _id`
    for (const row of await database.query(sql, [this.schemeId])) {
      rows.get(textOf(row.form_id_key))?.push(row)
    }
    return rows
  }

  /** The versions are written last: they vouch for the fields being complete. */
  async storeLayouts(layouts: readonly StoredLayout[]) {
    const { schemeId, fields } = this
    const table = quoteName(fields.tableName)
    const [versionDatabase, fieldDatabase] = [
      await this.versions.getDatabase(),
      await fields.getDatabase(),
    ]
    const keys = layouts.map(({ version }) => buildFormIdKey(version))
    await versionDatabase.batch(
      keys.flatMap((key): SqlStatement[] => [
        ['delete from FormSetChange where now_scheme_id = ? and form_id_key = ?', [schemeId, key]],
        [`delete from ${table} where scheme_id = ? and form_id_key = ?`, [schemeId, key]],
      ]),
    )
    const fieldRows = layouts.flatMap((layout, index) =>
      layout.fields.map((field) => ({
        ...pickColumns(field, fieldColumns),
        scheme_id: schemeId,
        form_id_key: keys[index] ?? '',
      })),
    )
    await fieldDatabase.insertRows(fields.tableName, fieldRows)
    await versionDatabase.insertRows(
      'FormSetChange',
      layouts.map(({ version }, index) => ({
        ...pickColumns(version, versionColumns),
        now_scheme_id: schemeId,
        form_id_key: keys[index] ?? '',
      })),
    )
  }
}

/** Two layouts of a form are the same when this is. */
export function versionOf({ scheme_id, edit_num, device_id }: JsonMap) {
  return [scheme_id, edit_num, device_id].map((part) => textOf(part) || '0').join()
}

function columnsOf(columns: Record<string, string>) {
  return Object.entries(columns)
    .map((column) => column.join(' '))
    .join(', ')
}

function pickColumns(row: JsonMap, columns: Record<string, string>): SqlRow {
  return Object.fromEntries(
    Object.entries(columns).map(([name, type]) => {
      const text = textOf(row[name])
      return [name, type === 'text' ? text : Number(text) || 0]
    }),
  )
}
