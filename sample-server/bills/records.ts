import type { BillModule, Records, Row } from '../data/modules/module.ts'
import type { User } from '../data/users.ts'

/** The records of one module on one server. */
export class ModuleRecords implements Records {
  /** Whether a user sees a record of somebody else because that one shares its customer with him. */
  isSharedWith: (user: User, row: Row) => boolean = () => false
  private stored: Map<number, Row> | undefined
  private changedTables = new Map<string, Row[]>()
  /** Below each record. */
  private lastRowIds = new Map<number, number>()
  private lastRemovedId = 0
  private sampleIds: Set<number> | undefined

  constructor(
    readonly module: BillModule,
    /** Gives what a record tells of the bills that came after it. */
    private readonly completer?: () => (row: Row) => Row,
  ) {}

  /** The oldest first. */
  get all(): Row[] {
    return this.completer ? this.heads.map(this.completer()) : this.heads
  }

  /** All of them, without what they tell of later bills. */
  get heads(): Row[] {
    return [...this.byId.values()]
  }

  find(id: number): Row | undefined {
    const row = this.byId.get(id)
    return row && this.completer ? this.completer()(row) : row
  }

  idOf(row: Row): number {
    return Number(row[this.module.idField])
  }

  /** A table that nobody has written to is made anew each time, if there is anything that it could be made from. */
  rowsOf(table: string, head: Row): Row[] {
    const changed = this.writtenRows(table, head)
    if (changed) return changed
    const { tables, tablesOfGoods = [] } = this.module
    if (!this.isSample(head) && !tablesOfGoods.includes(table)) return []
    return tables[table]?.(head, this.writtenRows('product', head)) ?? []
  }

  put(head: Row) {
    this.byId.set(this.idOf(head), head)
  }

  putRows(table: string, head: Row, rows: Row[]) {
    this.changedTables.set(`${table} ${this.idOf(head)}`, rows)
  }

  remove(id: number) {
    this.byId.delete(id)
    this.lastRemovedId = Math.max(this.lastRemovedId, id)
  }

  /** The id of a record that is gone never comes back: others may still name it. */
  get nextId(): number {
    return Math.max(this.lastRemovedId, ...this.byId.keys()) + 1
  }

  /** For a new row below a record. The id of one that is gone never comes back. */
  newRowId(head: Row): number {
    const id = this.lastRowIdOf(head) + 1
    this.noteRowIds(head, [id])
    return id
  }

  noteRowIds(head: Row, ids: Iterable<number>) {
    this.lastRowIds.set(this.idOf(head), Math.max(this.lastRowIdOf(head), ...ids))
  }

  private lastRowIdOf(head: Row) {
    return this.lastRowIds.get(this.idOf(head)) ?? this.idOf(head) * 1000
  }

  private writtenRows(table: string, head: Row) {
    return this.changedTables.get(`${table} ${this.idOf(head)}`)
  }

  /** Whether the sample company has it from the beginning, with rows that nobody has written. */
  private isSample(head: Row) {
    this.sampleIds ??= new Set(this.module.makeRecords().map((row) => this.idOf(row)))
    return this.sampleIds.has(this.idOf(head))
  }

  private get byId(): Map<number, Row> {
    this.stored ??= new Map(this.module.makeRecords().map((row) => [this.idOf(row), row]))
    return this.stored
  }
}
