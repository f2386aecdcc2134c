import { markRaw, shallowReactive, toRaw } from 'vue'
import { Model } from '@/core/model'
import type { PickOption } from './index'

/** A list to choose from: what of it the search leaves, and what is chosen, in the order of choosing. */
export class SelectionList extends Model {
  visibleItems: readonly PickOption[]
  private readonly items: readonly PickOption[]
  private readonly chosen = shallowReactive(new Set<PickOption>())

  constructor(items: readonly PickOption[], initialKeys = '') {
    super()
    this.items = this.visibleItems = markRaw([...toRaw(items)])
    for (const key of initialKeys.toLowerCase().split(';')) {
      const item = key && this.items.find((candidate) => candidate.key.toLowerCase() === key)
      if (item) this.chosen.add(item)
    }
  }

  get chosenItems() {
    return [...this.chosen]
  }

  /** Only the numbers are compared: items that the search hides may be among the chosen ones. */
  get looksAllChosen() {
    return this.chosen.size === this.visibleItems.length
  }

  isChosen(item: PickOption) {
    return this.chosen.has(item)
  }

  toggle(item: PickOption) {
    if (!this.chosen.delete(item)) this.chosen.add(item)
  }

  chooseOnly(item: PickOption) {
    this.chosen.clear()
    this.chosen.add(item)
  }

  /** Leaves the items whose key or text holds the search text; what is chosen stays. */
  filterSelectionItems(searchText: string) {
    const wanted = searchText.trim().toLowerCase()
    const found = this.items.filter(({ key, text }) =>
      [key, text].some((part) => part.toLowerCase().includes(wanted)),
    )
    this.visibleItems = markRaw(found)
  }

  /** The visible items take the place of whatever was chosen before. */
  selectAll() {
    if (!this.visibleItems.length) return
    this.chosen.clear()
    for (const item of this.visibleItems) this.chosen.add(item)
  }

  selectNone() {
    this.chosen.clear()
  }

  selectInvert() {
    for (const item of this.visibleItems) this.toggle(item)
  }
}
