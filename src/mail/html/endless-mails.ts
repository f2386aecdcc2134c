/** What a browser closes by itself, or what holds nothing. */
const unnested =
  /^(?:a|area|base|body|br|col|d[dt]|embed|head|hr|html|img|input|li|link|meta|option|p|param|source|t(?:body|[dhr]|foot|head)|track|wbr)$/
/** While they are open, a browser repeats them in each further paragraph. */
const repeated = 'b|big|code|em|font|i|nobr|s|small|strike|strong|tt|u'
const isRepeated = new RegExp(`^(?:${repeated})$`)
const repeatedTag = new RegExp(`(</?)(?:${repeated})(?=[\\s/>])`, 'gi')
/** None within them closes what is open outside. */
const framing = /^(?:applet|marquee|math|object|select|svg|table|template)$/
/** Comments, mere text and attributes, where nothing closes anything. */
const hidden =
  /<!--[^]*?(?:-->|$)|<(iframe|noembed|noframes|plaintext|script|style|textarea|title|xmp)\b[^]*?(?:<\/\1|$)|=\s*(?:"[^"]*"|'[^']*')/gi
const tag = /<(?:(\/?)([a-z][^\s/>]*)|[!?/])[^>]*/gi

/** A second or two of it, counted in looks at an open tag. */
const MUCH_WORK = 300_000_000

/** With a few kilobytes of tags that stay open, a mail could keep a browser busy for minutes: it comes without them. */
export function withoutEndlessTags(html: string): string {
  if (!isEndless(html)) return html
  const plain = html.replace(repeatedTag, '$1span')
  return isEndless(plain) ? plain.replace(/<[^<>]*>?/g, ' ') : plain
}

/** A browser tries each rule on each element: takes out style sheets with which that would never end. */
export function removeEndlessSheets(page: HTMLElement) {
  const sheets = [...page.querySelectorAll('style')]
  const rules = sheets
    .map(({ textContent }) => textContent.replace(/\{[^{}]*\}/g, '{').split(/[{,]/).length)
    .reduce((sum, count) => sum + count, 0)
  if (rules * page.querySelectorAll('*').length < MUCH_WORK / 10) return
  for (const sheet of sheets) sheet.remove()
}

/** Whether a browser has too much to do, which looks at all that is open whenever another tag comes. */
function isEndless(html: string) {
  const open = new Map<string, number>()
  const count = { repeated: 0, others: 0 }
  let level = 0
  let work = 0
  const visible = html.replace(hidden, (text) => text.replaceAll('</', '<!'))
  for (const [, end, word = ''] of visible.matchAll(tag)) {
    // To repeat one, it compares all of them and makes another element.
    work += count.others + 60 * count.repeated * (count.repeated + 5)
    if (work > MUCH_WORK) return true
    const name = word.toLowerCase()
    if (!name || unnested.test(name)) continue
    const step = end ? -1 : 1
    const frames = framing.test(name)
    const place = `${frames && end ? level - 1 : level} ${name}`
    const known = open.get(place) ?? 0
    if (end && !known) continue
    if (frames) level += step
    open.set(place, known + step)
    count[isRepeated.test(name) ? 'repeated' : 'others'] += step
  }
  return false
}
