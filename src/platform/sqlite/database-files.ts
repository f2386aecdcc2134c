import type { Database, SAHPoolUtil, Sqlite3Static } from '@sqlite.org/sqlite-wasm'

/** Where the database files lie. */
export interface DatabaseFiles {
  /** Called when another page waits for the files and they should be released soon. */
  onTurnOver: () => void
  /** Makes sure that this page has the files; it must have answered before each use. */
  take(): Promise<void>
  /** Lets other pages use the files; no database may be open any more. */
  release(): void
  open(path: string): Database
  remove(path: string): void
}

const POOL = 'erp-databases'
/** How long a page keeps the files while another one waits. */
const TURN = 100
/** What one operation may add: a database and its journals. */
const SPARE_FILES = 4

/** The browser's private files or, where it has none, files that live as long as the page. */
export async function openDatabaseFiles(sqlite3: Sqlite3Static): Promise<DatabaseFiles> {
  const available: Partial<Navigator> = globalThis.navigator ?? {}
  if (!available.storage || !available.locks) return new MemoryFiles(sqlite3)
  const files = new SharedFiles(sqlite3)
  try {
    await files.take()
    return files
  } catch (error) {
    console.warn('No private files, the databases stay in memory', error)
    return new MemoryFiles(sqlite3)
  }
}

/** Only one page can have the private files open, so the pages take turns. */
class SharedFiles implements DatabaseFiles {
  onTurnOver = () => {}
  private pool: SAHPoolUtil | undefined
  private endTurn: (() => void) | undefined
  private turnStart = 0
  private readonly calls = new BroadcastChannel(POOL)

  constructor(private readonly sqlite3: Sqlite3Static) {
    this.calls.addEventListener('message', () => this.giveWay())
  }

  async take() {
    if (!this.endTurn) await this.startTurn()
    await this.pool?.reserveMinimumCapacity(this.pool.getFileCount() + SPARE_FILES)
  }

  release() {
    try {
      this.pool?.pauseVfs()
    } finally {
      this.endTurn?.()
      this.endTurn = undefined
    }
  }

  open(path: string) {
    return new this.sqlite3.oo1.DB(path, 'c', POOL)
  }

  remove(path: string) {
    for (const file of [path, `${path}-journal`, `${path}-wal`]) this.pool?.unlink(file)
  }

  private async startTurn() {
    // oxlint-disable-next-line unicorn/require-post-message-target-origin -- only this origin hears it
    this.calls.postMessage('')
    const endTurn = await new Promise<() => void>((resolve) => {
      void navigator.locks.request(POOL, () => new Promise<void>((end) => resolve(end)))
    })
    try {
      this.pool = await (this.pool?.unpauseVfs() ?? this.openPool())
    } catch (error) {
      endTurn()
      throw error
    }
    this.endTurn = endTurn
    this.turnStart = Date.now()
    // Those who called before this page had the files are still waiting.
    const { pending = [] } = await navigator.locks.query()
    if (pending.some(({ name }) => name === POOL)) this.giveWay()
  }

  private openPool() {
    const options = {
      name: POOL,
      // Without it a failure deletes all databases.
      preserveOnInitFailure: true,
    }
    return this.sqlite3.installOpfsSAHPoolVfs(options)
  }

  private giveWay() {
    if (this.endTurn) setTimeout(() => this.onTurnOver(), this.turnStart + TURN - Date.now())
  }
}

class MemoryFiles implements DatabaseFiles {
  onTurnOver = () => {}

  constructor(private readonly sqlite3: Sqlite3Static) {}

  async take() {}

  release() {}

  open(path: string) {
    return new this.sqlite3.oo1.DB(path, 'c')
  }

  remove(path: string) {
    // An empty file is an empty database.
    this.sqlite3.capi.sqlite3_js_posix_create_file(path, new Uint8Array())
  }
}
