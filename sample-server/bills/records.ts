import type { BillModule, Row } from '../data/modules/module.ts'

/** What each module begins with: made once, however many servers run, and never changed. */
const beginnings = new Map<BillModule, Row[]>()

function beginningOf(module: BillModule): Row[] {
  const made = beginnings.get(module) ?? module.makeRecords()
  beginnings.set(module, made)
  return made
}

/** The records of one module on one server. */
export class ModuleRecords {
  private heads: Map<number, Row> | undefined
  private changedTables = new Map<string, Row[]>()

  constructor(readonly module: BillModule) {}

  /** The oldest first. */
  get all(): Row[] {
    return [...this.byId.values()]
  }

  find(id: number): Row | undefined {
    return this.byId.get(id)
  }

  idOf(row: Row): number {
    return Number(row[this.module.idField])
  }

  /** A table that nobody has written to is made anew each time. */
  rowsOf(table: string, head: Row): Row[] {
    const changed = this.changedTables.get(`${table} ${this.idOf(head)}`)
    return changed ?? this.module.tables[table]?.(head) ?? []
  }

  put(head: Row) {
    this.byId.set(this.idOf(head), head)
  }

  putRows(table: string, head: Row, rows: Row[]) {
    this.changedTables.set(`${table} ${this.idOf(head)}`, rows)
  }

  remove(id: number) {
    this.byId.delete(id)
  }

  get nextId(): number {
    return Math.max(0, ...this.byId.keys()) + 1
  }

  private get byId(): Map<number, Row> {
    this.heads ??= new Map(beginningOf(this.module).map((row) => [this.idOf(row), row]))
    return this.heads
  }
}
