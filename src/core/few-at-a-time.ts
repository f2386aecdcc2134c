/** Does the same for each, a few at a time, and answers in their order. The first failure ends it. */
export async function fewAtATime<Item, Result>(
  items: readonly Item[],
  work: (item: Item) => Promise<Result>,
  lanes = 4,
): Promise<Result[]> {
  const results: Result[] = []
  const waiting = items.entries()
  const goOn = async () => {
    for (const [index, item] of waiting) results[index] = await work(item)
  }
  await Promise.all(Array.from({ length: lanes }, goOn))
  return results
}
