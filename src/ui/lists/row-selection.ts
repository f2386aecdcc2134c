import { Model } from '@/core/model'

/** The rows of a list that are chosen together, by their positions. Before rows go or move, the mode must be left. */
export class RowSelectionController extends Model {
  /** A tap on a row chooses it. */
  mode = false
  private readonly selected = new Set<number>()

  enterMultiSelectMode() {
    this.mode = true
  }

  exitMultiSelectMode() {
    this.selected.clear()
    this.mode = false
  }

  selectAllRows(count: number) {
    for (let index = 0; index < count; index += 1) this.selected.add(index)
  }

  deselectAllRows() {
    this.selected.clear()
  }

  toggleRow(index: number) {
    if (!this.selected.delete(index)) this.selected.add(index)
  }

  isSelected(index: number) {
    return this.selected.has(index)
  }

  /** In the order in which they were chosen. */
  getSelectedRowIndexes() {
    return [...this.selected]
  }
}
