/** Puts an item into the place of another one. */
export function moveTo<Item>(items: Item[], item: Item, target: Item) {
  const [from, to] = [items.indexOf(item), items.indexOf(target)]
  if (from < 0 || to < 0) return
  items.splice(from, 1)
  items.splice(to, 0, item)
}
