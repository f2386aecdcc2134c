/** Answers what spells Chinese texts in Latin letters: "wuyaqin" for 吴雅琴. */
export async function loadPinyin() {
  const { pinyin } = await import('pinyin-pro')
  return (text: string) =>
    pinyin(text, { toneType: 'none', separator: '', nonZh: 'consecutive', v: true }).toLowerCase()
}
