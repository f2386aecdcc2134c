const initials = 'ABCDEFGHJKLMNOPQRSTWXYZ'
/** The first character of each initial in the order in which Chinese is sorted. */
const firstCharacters = [...'吖八嚓咑妸发旮哈丌咔垃呣拏喔妑七呥仨他屲夕丫帀']

let collator: Intl.Collator | undefined
/** Begins with those that are sorted by another reading than their usual one. */
const known = new Map(
  Object.entries({ 长: 'C', 長: 'C', 厦: 'X', 廈: 'X', 曾: 'Z', 泊: 'B', 茄: 'Q' }),
)

/** The first letter of a Chinese character's usual reading. */
export function pinyinInitial(character: string): string {
  const initial = known.get(character) ?? findInitial(character)
  known.set(character, initial)
  return initial
}

function findInitial(character: string) {
  collator ??= new Intl.Collator('zh-Hans-u-co-pinyin')
  const { compare } = collator
  const index = firstCharacters.findLastIndex((first) => compare(first, character) <= 0)
  return initials[index] ?? character
}
