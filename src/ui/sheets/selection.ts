import { shallowReactive } from 'vue'
import { Model } from '@/core/model'

/** What is chosen of a list, in the order of choosing. What the list hides for now stays as it is. */
export class Selection<Item> extends Model {
  private readonly chosen = shallowReactive(new Map<unknown, Item>())

  /** `namesOf` answers what an item is known by; with one name in common two items are the same. */
  constructor(
    private readonly namesOf: (item: Item) => readonly unknown[],
    items: Iterable<Item> = [],
  ) {
    super()
    this.selectAll(items)
  }

  get chosenItems(): Item[] {
    return [...this.chosen.values()]
  }

  isChosen(item: Item) {
    return this.chosen.size > 0 && this.namesOf(item).some((name) => this.chosen.has(name))
  }

  areAllChosen(shown: readonly Item[]) {
    return shown.length > 0 && shown.every((item) => this.isChosen(item))
  }

  toggle(item: Item) {
    if (this.isChosen(item)) this.selectNone([item])
    else this.selectAll([item])
  }

  chooseOnly(item: Item) {
    this.chosen.clear()
    this.selectAll([item])
  }

  selectAll(shown: Iterable<Item>) {
    for (const item of shown) {
      if (!this.isChosen(item)) this.chosen.set(this.namesOf(item)[0], item)
    }
  }

  selectNone(shown: Iterable<Item>) {
    for (const item of shown) for (const name of this.namesOf(item)) this.chosen.delete(name)
  }

  selectInvert(shown: Iterable<Item>) {
    for (const item of shown) this.toggle(item)
  }
}
