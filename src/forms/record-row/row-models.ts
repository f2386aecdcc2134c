import { shallowReactive } from 'vue'
import { Model } from '@/core/model'
import { RecordRowModel, type FormContent } from './record-row-model'

/** The records of one form that a page edits. */
export class RowModels extends Model {
  readonly rows: Map<number, RecordRowModel> = shallowReactive(new Map())
  readonly deletedIds = new Set<number>()
  private readonly createdListeners = new Set<(row: RecordRowModel) => void>()

  constructor(
    readonly formId: number,
    /** Asked for each new record: the layout may have changed since the last one. */
    private readonly contentOf: () => FormContent,
  ) {
    super()
  }

  /** Answers the record with its fields; undefined for one that was deleted, and for the id 0. */
  getOrCreateRowModel(id: number) {
    const known = this.rows.get(id)
    if (known || id === 0 || (id > 0 && this.deletedIds.has(id))) return known
    const row = new RecordRowModel(id, this.formId)
    this.rows.set(id, row)
    for (const listener of this.createdListeners) listener(row)
    row.rebuildFormFields(this.contentOf())
    return row
  }

  /** Tells of each new record before it has its fields. */
  onRowCreated(listener: (row: RecordRowModel) => void) {
    this.createdListeners.add(listener)
    return () => void this.createdListeners.delete(listener)
  }
}

/** New rows count down: -1, -2 ... */
export function nextDetailRowId(ids: Iterable<number>) {
  return Math.min(0, ...ids) - 1
}
