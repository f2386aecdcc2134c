import type { DictionaryItem } from '../dictionary'

/** Puts each entry behind the one that it belongs to, and tells how deep it lies. */
export function arrangeBranches(items: readonly DictionaryItem[]) {
  const depths = new Map<DictionaryItem, number>()
  const keys = new Set(items.map(({ key }) => key))
  const children = new Map<string, DictionaryItem[]>()
  for (const item of items) {
    const siblings = children.get(item.filter)
    if (siblings) siblings.push(item)
    else children.set(item.filter, [item])
  }
  const place = (item: DictionaryItem, depth: number) => {
    if (depths.has(item)) return
    depths.set(item, depth)
    for (const child of children.get(item.key) ?? []) place(child, depth + 1)
  }
  for (const item of items) if (!keys.has(item.filter)) place(item, 0)
  // What is left belongs to itself in a circle.
  for (const item of items) place(item, 0)
  return depths
}
