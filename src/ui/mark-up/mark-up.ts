import { translateKey } from '@/core/translations'
import { emojiTable } from './emoji'

/** A record that a text leads to. */
export interface ChatLinkTarget {
  title: string
  module_id: number
  record_id: number
}

export type MarkUpSpan =
  | { kind: 'text' | 'emoji'; text: string }
  | { kind: 'image'; address: string; name: string }
  | { kind: 'link'; target: ChatLinkTarget }

/**
 * What people and the server write: text with emoji, pictures and links to records between tags. All the rest is text,
 * whatever it looks like.
 */
export function parseMarkUp(text: string): MarkUpSpan[] {
  const spans: MarkUpSpan[] = []
  let rest = text
  for (;;) {
    const [startTag = '', kind = ''] = /\[(emoji|image|link)\]/.exec(rest) ?? []
    const start = rest.indexOf(startTag)
    const endTag = `[/${kind}]`
    const end = rest.indexOf(endTag, start)
    if (!kind || end < 0) {
      // A text that was cut may end inside its last tag.
      const cut = endTag.slice(0, -1)
      if (kind && rest.endsWith(cut)) rest = rest.slice(0, -cut.length)
      if (rest) spans.push({ kind: 'text', text: rest })
      return spans
    }
    if (start) spans.push({ kind: 'text', text: rest.slice(0, start) })
    spans.push(readSpan(kind, rest.slice(start + startTag.length, end)))
    rest = rest.slice(end + endTag.length)
  }
}

function readSpan(kind: string, content: string): MarkUpSpan {
  if (kind === 'link') return { kind, target: readLink(content) }
  if (kind === 'image') {
    const [file = '', name = ''] = content.split('|')
    const isAddress = /^https?:/i.test(file)
    const address = isAddress ? file : `/file/download/0/${encodeURIComponent(file)}`
    return { kind, address, name }
  }
  const code = `[emoji]${content}[/emoji]`
  const emoji = emojiTable.get(code)
  return emoji ? { kind: 'emoji', text: emoji } : { kind: 'text', text: code }
}

function readLink(content: string): ChatLinkTarget {
  const parts = new Map(content.split('|').map((part) => [part.slice(0, 2), part.slice(2)]))
  const numberOf = (key: string) => {
    const number = Number(parts.get(key))
    return Number.isSafeInteger(number) ? number : 0
  }
  const title = parts.get('t=') || translateKey('public.click_to_view')
  return { title, module_id: numberOf('m='), record_id: numberOf('i=') }
}

/** A text for a line of a list, where words stand for what cannot be drawn there. */
export function chatPreviewText(text: string) {
  const kinds = { emoji: 'chat.expression', link: 'chat.hyperlink', image: 'chat.picture' }
  return Object.entries(kinds).reduce(
    (preview, [kind, word]) =>
      preview
        .split('\n')
        .map((line) => replaceStretch(line, kind, `[${translateKey(word)}]`))
        .join('\n'),
    text,
  )
}

/** From the first tag to the last one: several pictures in a row are one word. */
function replaceStretch(line: string, kind: string, word: string) {
  const endTag = `[/${kind}]`
  const start = line.indexOf(`[${kind}]`)
  const end = line.lastIndexOf(endTag)
  if (start < 0 || end < start) return line
  return line.slice(0, start) + word + line.slice(end + endTag.length)
}
