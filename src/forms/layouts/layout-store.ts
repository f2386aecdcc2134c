/*
 * Keeps form layouts in the device's SQLite database, the versions in FormSetChange and the fields
 * in a table that the caller names. Both are bound to one scheme and matched by the key that
 * buildFormIdKey writes. LayoutScheme reads the versions first, to tell which layouts are still
 * current, and then asks for the fields of those keys. A store replaces both kinds of rows in one
 * batch, so that a version stands beside the fields it came with.
 */
import { textOf, type JsonMap } from '@/core/json'
import { ServerTable } from '@/core/database/server-table'
import { quoteName, type SqlRow, type SqlStatement } from '@/platform/sqlite'
import { buildFormIdKey } from './form-layout'

/**
 * scheme_id is what the server's row says and counts when versions are compared; now_scheme_id is
 * the scheme this store works for, by which the rows are found again. The two may differ.
 */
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
} as const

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
} as const

export interface StoredLayout {
  version: JsonMap
  fields: readonly JsonMap[]
}

/** The layouts that this device keeps of one scheme of one server. */
export class LayoutStore {
  private readonly versions: ServerTable
  private readonly fields: ServerTable

  constructor(
    tableName: string,
    private readonly schemeId: number,
    guid: string,
  ) {
    this.versions = new ServerTable('FormSetChange', versionColumns, guid)
    this.fields = new ServerTable(tableName, fieldColumns, guid)
  }

  /** By the keys of the forms. */
  async readFormSetChangeRows(deviceId: number): Promise<Map<string, JsonMap>> {
    const database = await this.versions.getDatabase()
    const sql = 'select * from FormSetChange where now_scheme_id = ? and device_id = ?'
    const rows = await database.query(sql, [this.schemeId, deviceId])
    return new Map(rows.map((row) => [textOf(row.form_id_key), row]))
  }

  async readFormSetRows(keys: readonly string[]) {
    // A wanted key begins with an empty list, so a kept layout without fields still gets an
    // answer. Rows of other forms find no list and are passed over.
    const rows = new Map<string, SqlRow[]>(keys.map((key) => [key, []]))
    const database = await this.fields.getDatabase()
    const sql = `select * from ${quoteName(this.fields.tableName)} where scheme_id = ? order by _id`
    for (const row of await database.query(sql, [this.schemeId])) {
      rows.get(textOf(row.form_id_key))?.push(row)
    }
    return rows
  }

  async storeFormLayoutFields(layouts: readonly StoredLayout[]) {
    const { schemeId, versions, fields } = this
    const table = quoteName(fields.tableName)
    const keyed = layouts.map((layout) => ({ ...layout, key: buildFormIdKey(layout.version) }))
    await fields.getDatabase()
    const database = await versions.getDatabase()
    // The deletes come first, or they would take the new rows with them. They name no device: the
    // fields are read back without asking for one, so those of a phone and a tablet would mix
    // under one key. Scheme and key are written behind the spread, to win over what the server's
    // row carries.
    await database.batch([
      ...keyed.flatMap(({ key }): SqlStatement[] => [
        ['delete from FormSetChange where now_scheme_id = ? and form_id_key = ?', [schemeId, key]],
        [`delete from ${table} where scheme_id = ? and form_id_key = ?`, [schemeId, key]],
      ]),
      fields.insertion(
        keyed.flatMap((layout) =>
          layout.fields.map((row) => ({ ...row, scheme_id: schemeId, form_id_key: layout.key })),
        ),
      ),
      versions.insertion(
        keyed.map(({ version, key }) => ({
          ...version,
          now_scheme_id: schemeId,
          form_id_key: key,
        })),
      ),
    ])
  }
}
