/** For each initial the first syllable's character, in the order in which Chinese is sorted. */
const initials = Object.entries({
  A: '吖',
  B: '八',
  C: '嚓',
  D: '咑',
  E: '妸',
  F: '发',
  G: '旮',
  H: '哈',
  J: '丌',
  K: '咔',
  L: '垃',
  M: '呣',
  N: '拏',
  O: '喔',
  P: '妑',
  Q: '七',
  R: '呥',
  S: '仨',
  T: '他',
  W: '屲',
  X: '夕',
  Y: '丫',
  Z: '帀',
}).toReversed()

let collator: Intl.Collator | undefined

/** The first letter of a Chinese character's usual reading. */
export function pinyinInitial(character: string): string {
  collator ??= new Intl.Collator('zh-Hans-u-co-pinyin')
  const { compare } = collator
  return initials.find(([, first]) => compare(first, character) <= 0)?.[0] ?? character
}
