import type { BillModule, Records, Row } from '../data/modules/module.ts'
import type { User } from '../data/users.ts'

/** The records of one module on one server. */
export class ModuleRecords implements Records {
  /** Whether a user sees a record of somebody else because that one shares its customer with him. */
  isSharedWith: (user: User, row: Row) => boolean = () => false
  private heads: Map<number, Row> | undefined
  private changedTables = new Map<string, Row[]>()
  /** Below each record. */
  private lastRowIds = new Map<number, number>()

  constructor(
    readonly module: BillModule,
    /** Gives what a record tells of the bills that came after it. */
    private readonly completer?: () => (row: Row) => Row,
  ) {}

  /** The oldest first. */
  get all(): Row[] {
    const rows = [...this.byId.values()]
    return this.completer ? rows.map(this.completer()) : rows
  }

  find(id: number): Row | undefined {
    const row = this.byId.get(id)
    return row && this.completer ? this.completer()(row) : row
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

  private get byId(): Map<number, Row> {
    this.heads ??= new Map(this.module.makeRecords().map((row) => [this.idOf(row), row]))
    return this.heads
  }
}
