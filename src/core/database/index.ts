import { onceFor } from '@/core/once'
import { deleteSqlite, openSqlite, quoteName, type SqliteDatabase } from '@/platform/sqlite'

const DEFAULT_NAME = '/ZARNRUN.db'
const VERSION = 3
// Form layouts kept before version 3 lack a column; they are fetched again.
const UPGRADES = { 3: ['drop table if exists FormSetChange'] }

const databases = new Map<string, Promise<SqliteDatabase>>()

/** The database of a server connection, named by the connection's guid. All who ask share it. */
export async function openLocalDatabase(name?: string | null): Promise<SqliteDatabase> {
  const key = name || DEFAULT_NAME
  const opening = onceFor(databases, key, () =>
    openSqlite(key, { version: VERSION, upgrades: UPGRADES }),
  )
  const database = await opening
  if (!database.isLost) return database
  if (databases.get(key) === opening) databases.delete(key)
  return openLocalDatabase(name)
}

/** Closes what is open; the next use opens it again. */
export async function closeLocalDatabase() {
  const open = [...databases.values()]
  databases.clear()
  await Promise.allSettled(open.map(async (opening) => (await opening).close()))
}

/** Removes the database of a server connection. */
export async function deleteLocalDatabaseFile(name: string) {
  databases.delete(name)
  await deleteSqlite(name)
}

/** A table that comes into being when it is first used. */
export class LocalTable {
  private createdIn: SqliteDatabase | undefined

  constructor(
    readonly tableName: string,
    private readonly columns: string,
    private readonly databaseName?: string | null,
  ) {}

  async getDatabase(): Promise<SqliteDatabase> {
    const database = await openLocalDatabase(this.databaseName)
    if (this.createdIn === database) return database
    const columns = `_id integer primary key autoincrement, ${this.columns}`
    await database.run(`create table if not exists ${quoteName(this.tableName)} (${columns})`)
    this.createdIn = database
    return database
  }
}
