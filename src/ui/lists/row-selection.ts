import { Model } from '@/core/model'

export type RowKey = string | number

/** The rows of a list that are chosen together, by their keys: rows may come, go and move meanwhile. */
export class RowSelectionController extends Model {
  /** A tap on a row chooses it. */
  mode = false
  private readonly selected = new Set<RowKey>()

  /** `allKeys`: those of the rows that can be chosen. */
  constructor(private readonly allKeys: () => readonly RowKey[]) {
    super()
  }

  enterMultiSelectMode() {
    this.mode = true
  }

  exitMultiSelectMode() {
    this.selected.clear()
    this.mode = false
  }

  selectAllRows() {
    for (const key of this.allKeys()) this.selected.add(key)
  }

  deselectAllRows() {
    this.selected.clear()
  }

  /** Rows are being chosen, or have been in the boxes of a table. */
  get isActive() {
    return this.mode || this.selected.size > 0
  }

  get allSelected() {
    const keys = this.allKeys()
    return keys.length > 0 && keys.every((key) => this.selected.has(key))
  }

  toggleRow(key: RowKey) {
    if (!this.selected.delete(key)) this.selected.add(key)
  }

  /** For rows that have left the list. */
  deselectRow(key: RowKey) {
    this.selected.delete(key)
  }

  isSelected(key: RowKey) {
    return this.selected.has(key)
  }

  /** In the order in which they were chosen, without those of rows that the list no longer has. */
  getSelectedKeys() {
    const keys = new Set(this.allKeys())
    return [...this.selected].filter((key) => keys.has(key))
  }
}
