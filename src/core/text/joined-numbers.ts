/** As many whole numbers as a text of that length holds, which 0 doesn't limit: nobody could save a longer one. */
export function joinNumbers(numbers: Iterable<string>, separator: string, length = 0) {
  let joined = ''
  for (const number of numbers) {
    const longer = [joined, number].filter(Boolean).join(separator)
    if (!length || longer.length <= length) joined = longer
  }
  return joined
}
