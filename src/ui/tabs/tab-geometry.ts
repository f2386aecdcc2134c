/** A value for each tab, read at a position that runs between the tabs' indexes. */
export function valueBetween(values: readonly number[], position: number) {
  const last = values.length - 1
  const bounded = Math.min(Math.max(position, 0), Math.max(last, 0))
  const before = Math.floor(bounded)
  const from = values[before] ?? 0
  const to = values[Math.min(before + 1, last)] ?? from
  return from + (to - from) * (bounded - before)
}
