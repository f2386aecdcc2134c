import sqlite3InitModule, { type Database } from '@sqlite.org/sqlite-wasm'
import { DamagedDatabase } from './damaged-database'
import { openDatabaseFiles, type DatabaseFiles } from './database-files'

export type SqlValue = string | number | null
export type SqlRow = Record<string, SqlValue>
export type SqlStatement = [sql: string, values?: SqlValue[]]

/** An operation of the engine on its way to the worker. */
export interface EngineCall {
  method: keyof SqliteEngine
  args: unknown[]
}

/** With a log beside the file a change costs a tenth, and a crash still leaves whole transactions. */
const FAST_AND_SAFE =
  'pragma locking_mode = exclusive; pragma journal_mode = wal; pragma synchronous = normal'
const FILES_LOST = [10, 14]
const DAMAGED = [11, 26]

/** Runs the statements of all databases, one operation after the other. */
export class SqliteEngine {
  private readonly connections = new Map<string, Database>()
  private last: Promise<unknown> = Promise.resolve()

  constructor(private readonly files: DatabaseFiles) {
    files.onTurnOver = () => void this.afterLast(async () => this.release())
  }

  static async start() {
    return new SqliteEngine(await openDatabaseFiles(await sqlite3InitModule()))
  }

  /** Opens a database at a version. A damaged file, or one of a later version, gives way to a new one. */
  open(name: string, version: number, upgrades: Record<number, string[]>) {
    return this.inTurn(() => {
      let found = Number(this.readPragma(name, 'user_version') ?? Infinity)
      if (found > version) {
        this.discard(name)
        found = 0
      }
      if (found === version) return
      const database = this.connect(name)
      database.transaction('IMMEDIATE', () => {
        for (const [step, statements] of Object.entries(upgrades)) {
          if (found === 0 || Number(step) <= found) continue
          for (const sql of statements) database.exec(sql)
        }
        database.exec(`pragma user_version = ${version}`)
      })
    })
  }

  close(name: string) {
    return this.inTurn(() => this.disconnect(name))
  }

  remove(name: string) {
    return this.inTurn(() => this.discard(name))
  }

  query(name: string, sql: string, values: SqlValue[]) {
    return this.work(name, (database) => database.selectObjects(sql, values) as SqlRow[])
  }

  run(name: string, sql: string, values: SqlValue[]) {
    return this.work(name, (database) => {
      const before = database.changes(true)
      database.exec(sql, { bind: values })
      return database.changes(true) - before
    })
  }

  batch(name: string, statements: SqlStatement[]) {
    return this.work(name, (database) => {
      database.transaction('IMMEDIATE', () => {
        for (const [sql, values] of statements) database.exec(sql, { bind: values })
      })
    })
  }

  /** A damaged file shows when something fails: to check a large one at each start would take half a second. */
  private work<Result>(name: string, operation: (database: Database) => Result) {
    return this.inTurn(() => {
      try {
        return operation(this.connect(name))
      } catch (error) {
        if (areFilesLost(error) || this.isWhole(name)) throw error
        this.discard(name)
        throw new DamagedDatabase(String(error))
      }
    })
  }

  private inTurn<Result>(operation: () => Result): Promise<Result> {
    return this.afterLast(async () => {
      await this.files.take()
      return operation()
    })
  }

  private afterLast<Result>(step: () => Promise<Result>): Promise<Result> {
    const result = this.last.then(step)
    this.last = result.catch(() => undefined)
    return result
  }

  private release() {
    for (const database of this.connections.values()) database.close()
    this.connections.clear()
    this.files.release()
  }

  private connect(name: string) {
    const open = this.connections.get(name)
    if (open) return open
    const database = this.files.open(pathOf(name))
    this.connections.set(name, database)
    database.exec(FAST_AND_SAFE)
    return database
  }

  private disconnect(name: string) {
    this.connections.get(name)?.close()
    this.connections.delete(name)
  }

  private discard(name: string) {
    this.disconnect(name)
    this.files.remove(pathOf(name))
  }

  private isWhole(name: string) {
    return this.readPragma(name, 'quick_check(1)') === 'ok'
  }

  /** Nothing if the file is damaged. */
  private readPragma(name: string, pragma: string) {
    try {
      return this.connect(name).selectValue(`pragma ${pragma}`)
    } catch (error) {
      if (DAMAGED.includes(resultCodeOf(error))) return undefined
      throw error
    }
  }
}

export function callEngine(engine: SqliteEngine, { method, args }: EngineCall): Promise<unknown> {
  return (engine[method] as (...args: unknown[]) => Promise<unknown>).apply(engine, args)
}

/** Every name has a file of its own, whatever characters it is made of. */
function pathOf(name: string) {
  return `/${encodeURIComponent(name)}.db`
}

/** Whether the system has closed the files under the engine. */
export function areFilesLost(error: unknown) {
  // Closed file handles throw errors of the browser right through the engine.
  return error instanceof DOMException || FILES_LOST.includes(resultCodeOf(error))
}

/** The primary result code; 0 for what is no error of the engine. */
function resultCodeOf(error: unknown) {
  const code = error instanceof Error && 'resultCode' in error ? Number(error.resultCode) : 0
  return code & 0xff
}
