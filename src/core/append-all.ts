/** Some phones take no more than 65536 arguments at once. */
const AT_ONCE = 10_000

/** Puts items at the end of a list, however many there are: `push(...items)` fails with all rows of a large bill. */
export function appendAll<Item>(list: Item[], items: readonly Item[]) {
  for (let start = 0; start < items.length; start += AT_ONCE) {
    list.push(...items.slice(start, start + AT_ONCE))
  }
}
