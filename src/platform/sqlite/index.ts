import { DamagedDatabase } from './damaged-database'
import type { EngineCall, SqliteEngine, SqlRow, SqlStatement, SqlValue } from './engine'
import { engineInWorker } from './engine-worker'

export type { SqlRow, SqlStatement, SqlValue }

interface SqliteOptions {
  version: number
  /** By version, what brings an older file up to it. A new file needs none of it. */
  upgrades?: Record<number, string[]>
}

type Engine = (call: EngineCall) => Promise<unknown>

let startEngine: () => Engine = engineInWorker
let engine: Engine | undefined

/** Lets unit tests run the engine beside them: they have no workers. */
export function installSqliteEngine(installed: Engine) {
  startEngine = () => installed
}

/** Loads the engine ahead of the first use. */
export function warmUpSqlite() {
  engine ??= startEngine()
}

/** Opens a database, or makes it. */
export async function openSqlite(name: string, { version, upgrades = {} }: SqliteOptions) {
  await run('open', name, version, upgrades)
  return new SqliteDatabase(name)
}

/** Removes a database and all it holds. */
export async function deleteSqlite(name: string) {
  await run('remove', name)
}

export class SqliteDatabase {
  /** The file was damaged and is gone: whoever opens the database anew gets an empty one. */
  isLost = false

  constructor(private readonly name: string) {}

  query(sql: string, values: SqlValue[] = []): Promise<SqlRow[]> {
    return this.watched(run('query', this.name, sql, [...values]))
  }

  /** Answers how many rows changed. */
  run(sql: string, values: SqlValue[] = []): Promise<number> {
    return this.watched(run('run', this.name, sql, [...values]))
  }

  /** Runs all of the statements or none. */
  batch(statements: SqlStatement[]): Promise<void> {
    const plain = statements.map(([sql, values = []]): SqlStatement => [sql, [...values]])
    return this.watched(run('batch', this.name, plain))
  }

  /** All rows of a table as they were added; much faster than a query when there are thousands. */
  async readRows(table: string, columns: string[]): Promise<SqlRow[]> {
    const values = `json_array(${columns.map(quoteName).join(', ')})`
    const [all] = await this.query(
      `select json_group_array(${values} order by rowid) lists from ${quoteName(table)}`,
    )
    const lists = JSON.parse(String(all?.lists)) as SqlValue[][]
    return lists.map((list) =>
      Object.fromEntries(columns.map((column, index) => [column, list[index] ?? null])),
    )
  }

  /** Lets go of the file. Whoever still works with the database opens it again. */
  close(): Promise<void> {
    return run('close', this.name)
  }

  private async watched<Result>(work: Promise<Result>) {
    try {
      return await work
    } catch (error) {
      this.isLost ||= error instanceof DamagedDatabase
      throw error
    }
  }
}

/** The statement that adds any number of rows, each a list of values in the order of the columns. */
export function insertion(
  table: string,
  columns: string[],
  rows: SqlValue[][],
): [sql: string, values: SqlValue[]] {
  const names = columns.map(quoteName).join(', ')
  const values = columns.map((_, index) => `value ->> ${index}`).join(', ')
  const sql = `insert into ${quoteName(table)} (${names}) select ${values} from json_each(?)`
  // One text gets through to the engine many times faster than thousands of values.
  return [sql, [JSON.stringify(rows)]]
}

/** A name as it stands in a statement. */
export function quoteName(name: string) {
  return `"${name.replaceAll('"', '""')}"`
}

function run<Method extends keyof SqliteEngine>(
  method: Method,
  ...args: Parameters<SqliteEngine[Method]>
) {
  engine ??= startEngine()
  return engine({ method, args }) as ReturnType<SqliteEngine[Method]>
}
