import { debugLog } from '@/core/log'

/** Names that mails use and browsers don't know. */
const otherNames: Record<string, string> = { cp936: 'gbk', 'x-gbk': 'gbk', cp950: 'big5' }
/** What programs write that don't know, or don't care. */
const unsure = new Set(['', 'utf-8', 'utf8', 'ascii', 'us-ascii'])

/** The text of a mail's body. */
export function decodeMailText(bytes: ArrayBuffer, charset: string | null) {
  const name = (charset ?? '').toLowerCase()
  try {
    if (!unsure.has(name)) return new TextDecoder(otherNames[name] ?? name).decode(bytes)
  } catch {
    debugLog(`Error: no encoding found for charset [${name}].`)
  }
  const text = new TextDecoder().decode(bytes)
  const broken = countOf(text, /\uFFFD/g)
  // Where only some letters are broken, the text is damaged.
  if (!broken || broken * 2 < countOf(text, /[^\0-\u007F]/g)) return text
  return new TextDecoder(guessCharset(new Uint8Array(bytes))).decode(bytes)
}

const countOf = (text: string, letter: RegExp) => text.match(letter)?.length ?? 0

/** Of the letters in two bytes, those of GBK hardly ever end like ASCII, those of Big5 often; all others have one byte. */
function guessCharset(bytes: Uint8Array) {
  let letters = 0
  let likeAscii = 0
  for (let at = 0; at < bytes.length; at++) {
    if ((bytes[at] ?? 0) < 0x80) continue
    at += 1
    letters += 1
    if ((bytes[at] ?? 0) < 0x80) likeAscii += 1
  }
  const share = likeAscii / letters
  if (share < 0.1) return 'gbk'
  return share < 0.8 ? 'big5' : 'windows-1252'
}
