import { LocalTable } from '.'
import { isTrue, textOf, type JsonMap } from '@/core/json'
import { insertion, type SqlRow } from '@/platform/sqlite'

type Columns = Record<string, 'text' | 'integer'>

/** Keeps rows as the server sends them, as far as it has columns for them. */
export class ServerTable extends LocalTable {
  constructor(
    tableName: string,
    private readonly serverColumns: Columns,
    guid: string,
  ) {
    const columns = Object.entries(serverColumns).map((column) => column.join(' '))
    super(tableName, columns.join(', '), guid)
  }

  /** Adds all of the rows at once, so that one transaction can hold it together with other statements. */
  insertion(rows: readonly JsonMap[]) {
    const lists = rows.map((row) =>
      Object.entries(this.serverColumns).map(([name, type]) => {
        const text = textOf(row[name])
        return type === 'text' ? text : Number(text) || Number(isTrue(text))
      }),
    )
    return insertion(this.tableName, Object.keys(this.serverColumns), lists)
  }

  /** All rows, in the order in which they were added. */
  async readRows(): Promise<SqlRow[]> {
    const database = await this.getDatabase()
    return database.readRows(this.tableName, Object.keys(this.serverColumns))
  }
}
