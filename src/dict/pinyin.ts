/**
 * Answers what spells Chinese texts in Latin letters: "wuyaqin" for 吴雅琴. Some surnames are spoken otherwise than the
 * same word: 曾 is "zeng".
 */
export async function loadPinyin({ ofPeople = false } = {}) {
  const { pinyin } = await import('pinyin-pro')
  const options = { toneType: 'none', separator: '', nonZh: 'consecutive', v: true } as const
  const surname = ofPeople ? 'head' : 'off'
  return (text: string) => pinyin(text, { ...options, surname }).toLowerCase()
}
