import type { PickOption } from './index'

/** The items whose key or text holds the search text. */
export function filterSelectionItems(items: readonly PickOption[], searchText: string) {
  const wanted = searchText.trim().toLowerCase()
  if (!wanted) return items
  return items.filter(({ key, text }) =>
    [key, text].some((part) => part.toLowerCase().includes(wanted)),
  )
}

/** The items of keys that are joined by ";", in their order. */
export function findItemsByKeys(items: readonly PickOption[], keys = '') {
  return keys
    .toLowerCase()
    .split(';')
    .flatMap((key) => (key && items.find((item) => item.key.toLowerCase() === key)) || [])
}
