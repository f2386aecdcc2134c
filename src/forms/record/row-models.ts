import { shallowReactive } from 'vue'
import type { JsonMap } from '@/core/json'
import { Model } from '@/core/model'
import { RecordRowModel, type FormContent } from './record-row-model'

/** The tables whose listeners wait for the end of a larger change. */
let waitingTables: Set<RowModels> | undefined

/** For many records at once: whoever follows their tables hears of them once, when all have come or gone. */
export function changeRowsTogether<Result>(change: () => Result): Result {
  if (waitingTables) return change()
  const tables = new Set<RowModels>()
  waitingTables = tables
  try {
    return change()
  } finally {
    waitingTables = undefined
    for (const table of tables) table.announceRows()
  }
}

/** The records of one form that a page edits. */
export class RowModels extends Model {
  /** In the order in which they show. */
  readonly rows: Map<number, RecordRowModel> = shallowReactive(new Map())
  /** The records that the next save deletes where the server has them. */
  readonly removedRows: Map<number, RecordRowModel> = shallowReactive(new Map())
  private readonly createdListeners = new Set<(row: RecordRowModel) => void>()
  private readonly rowsListeners = new Set<(change: RowsChange) => void>()
  private lostRows = false
  /** The keys of new records count down from here. */
  private lowestId = 0

  constructor(
    readonly formId: number,
    /** Asked for each new record: the layout may have changed since the last one. */
    private readonly contentOf: () => FormContent,
    /** The field that holds the key of a record, in lower case. */
    private readonly keyField = 'id',
  ) {
    super()
  }

  /** Whether there is something to save. */
  get isModified() {
    return this.removedRows.size > 0 || [...this.rows.values()].some((row) => row.isModified)
  }

  /** Takes up the records as the server has them now: nothing counts as changed. */
  loadRows(records: readonly JsonMap[]) {
    const known = new Map(this.rows)
    this.lowestId = 0
    this.rows.clear()
    this.removedRows.clear()
    for (const record of records) {
      const given = this.idOf(record)
      const id = given ?? this.nextId
      // One without a key is told from the others by the one that it gets here.
      const isKeyed = Number(record[this.keyField]) === id
      const data = isKeyed ? record : { ...record, [this.keyField]: id }
      const row = known.get(id)
      if (row) {
        row.replaceFormData(data)
        this.rows.set(id, row)
        this.lowestId = Math.min(this.lowestId, id)
      } else this.createRow(id, data)
    }
    this.lostRows ||= [...known.keys()].some((id) => !this.rows.has(id))
    this.announceRows()
  }

  /** Answers the record with its fields; undefined for one that was removed, and for the id 0. */
  getOrCreateRowModel(id: number, data?: JsonMap) {
    const known = this.rows.get(id)
    if (known || id === 0 || this.removedRows.has(id)) return known
    const row = this.createRow(id, data)
    this.announceRows()
    return row
  }

  /** Puts a record in, or in the place of the one with its key. A new one gets a key of its own, and is to be saved. */
  putRowFromMap(record: JsonMap, { isNew = false } = {}) {
    const given = this.idOf(record)
    const id = given === undefined || (isNew && given >= 0) ? this.nextId : given
    const data = { ...record, [this.keyField]: id }
    const known = this.rows.get(id)
    known?.applyFormData(data)
    const row = known ?? this.getOrCreateRowModel(id, data)
    if (row) row.isUnsaved = isNew
    return row
  }

  removeListRow(...ids: readonly number[]) {
    for (const id of ids) this.takeOut(id)
    this.announceRows()
  }

  removeAllRows() {
    for (const id of this.rows.keys()) this.takeOut(id)
    this.announceRows()
  }

  /** Tells of each new record before it has its fields. */
  onRowCreated(listener: (row: RecordRowModel) => void) {
    this.createdListeners.add(listener)
    return () => void this.createdListeners.delete(listener)
  }

  /** Tells that records came or went. */
  onRowsChange(listener: (change: RowsChange) => void) {
    this.rowsListeners.add(listener)
    return () => void this.rowsListeners.delete(listener)
  }

  private createRow(id: number, data?: JsonMap) {
    const row = new RecordRowModel(id, this.formId)
    this.rows.set(id, row)
    this.lowestId = Math.min(this.lowestId, id)
    for (const listener of this.createdListeners) listener(row)
    row.rebuildFormFields({ ...this.contentOf(), data })
    return row
  }

  /** New records are simply gone if the server has never heard of them. */
  private takeOut(id: number) {
    const row = this.rows.get(id)
    if (!row) return
    this.rows.delete(id)
    this.lostRows = true
    if (id > 0 || row.mayBeStored) this.removedRows.set(id, row)
  }

  announceRows() {
    if (waitingTables) {
      waitingTables.add(this)
      return
    }
    const change = { lostRows: this.lostRows }
    this.lostRows = false
    for (const listener of this.rowsListeners) listener(change)
  }

  private get nextId() {
    return this.lowestId - 1
  }

  /** Some servers give 0 to what they have only worked out, and not stored. */
  private idOf(record: JsonMap) {
    const names = Object.keys(record)
    const find = (wanted: string) => names.find((name) => name.toLowerCase() === wanted)
    // Not all servers have a name of its own for the key of each table.
    const name = find(this.keyField) ?? find('id')
    const id = Number((name && record[name]) ?? NaN)
    return Number.isInteger(id) && id !== 0 ? id : undefined
  }
}

interface RowsChange {
  /** Whether records have gone. */
  lostRows: boolean
}

/** New rows count down: -1, -2 ... */
export function nextDetailRowId(ids: Iterable<number>) {
  return Math.min(0, ...ids) - 1
}
