import type { BillModule, Records, Row } from '../data/modules/module.ts'
import type { User } from '../data/users.ts'

/** The records of one module on one server. */
export class ModuleRecords implements Records {
  /** Whether a user sees a record of somebody else because that one shares its customer with him. */
  isSharedWith: (user: User, row: Row) => boolean = () => false
  private stored: Map<number, Row> | undefined
  private changedTables = new Map<string, Row[]>()
  /** The goods that were there when somebody wrote a table that follows from them. */
  private writtenAbout = new Map<string, Set<unknown>>()
  /** Below each record. */
  private lastRowIds = new Map<number, number>()
  /** Below each record, too. */
  private goneNumbers = new Map<number, Set<string>>()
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
    if (changed) {
      const present = this.presentRows(table, head, changed)
      return [...present, ...this.laterRows(table, head, present)]
    }
    const { tables, tablesOfGoods = [] } = this.module
    if (!this.isSample(head) && !tablesOfGoods.includes(table)) return []
    return tables[table]?.(head, this.writtenRows('product', head)) ?? []
  }

  put(head: Row) {
    this.byId.set(this.idOf(head), head)
  }

  putRows(table: string, head: Row, rows: Row[]) {
    const key = `${table} ${this.idOf(head)}`
    this.changedTables.set(key, rows)
    if (!this.module.tablesOfGoods?.includes(table)) return
    this.writtenAbout.set(key, new Set(this.rowsOf('product', head).map(({ recguid }) => recguid)))
  }

  /** Without what was written about goods that are gone: the guids of such rows end in those of the goods. */
  private presentRows(table: string, head: Row, written: Row[]): Row[] {
    const known = this.writtenAbout.get(`${table} ${this.idOf(head)}`)
    if (!known) return written
    const present = new Set(this.rowsOf('product', head).map(({ recguid }) => recguid))
    const gone = [...known].filter((guid) => !present.has(guid))
    return written.filter(({ recguid }) => !gone.some((guid) => `${recguid}`.endsWith(`-${guid}`)))
  }

  /** What goods bring into a written table that have come since. */
  private laterRows(table: string, head: Row, written: Row[]): Row[] {
    const known = this.writtenAbout.get(`${table} ${this.idOf(head)}`)
    const goods = known && this.rowsOf('product', head).filter(({ recguid }) => !known.has(recguid))
    if (!goods?.length) return []
    const guids = new Set(written.map(({ recguid }) => recguid))
    const made = this.module.tables[table]?.(head, goods) ?? []
    const ids = new Set(written.map(({ id }) => Number(id)))
    return made
      .filter(({ recguid }) => !guids.has(recguid))
      .map((row) => {
        const id = ids.has(Number(row.id)) ? Math.max(...ids) + 1 : Number(row.id)
        ids.add(id)
        return { ...row, id }
      })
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

  /** What rows below a record were called: bills still name them so, and no new one may be taken for them. */
  goneNumbersOf(head: Row) {
    const numbers = this.goneNumbers.get(this.idOf(head)) ?? new Set()
    this.goneNumbers.set(this.idOf(head), numbers)
    return numbers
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
