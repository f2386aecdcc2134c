import type { DictionaryDefinition, DictionaryItem } from '@/dict/dictionary'

const captions = new WeakMap<readonly DictionaryItem[], Map<string, DictionaryItem[]>>()

/**
 * The key of the entry with this caption that belongs to one of the parents, or to any without a parent. None where it
 * could be several: entries such as "Other" stand under many parents.
 */
export function findKeyOfCaption(
  { items }: DictionaryDefinition,
  caption: string,
  parents: readonly string[],
): string | undefined {
  const all = captionsOf(items).get(caption) ?? []
  const wanted = parents.map((parent) => parent.toLowerCase())
  const own = wanted.length
    ? all.filter(({ filter }) => wanted.includes(filter.toLowerCase()))
    : all
  return own.length === 1 ? own[0]?.key : undefined
}

function captionsOf(items: readonly DictionaryItem[]) {
  const known = captions.get(items)
  if (known) return known
  const map = new Map<string, DictionaryItem[]>()
  for (const item of items) {
    const sharing = map.get(item.value)
    if (sharing) sharing.push(item)
    else map.set(item.value, [item])
  }
  captions.set(items, map)
  return map
}
