import { debugLog } from '@/core/log'

/** Names that mails use and browsers don't know. */
const otherNames: Record<string, string> = {
  cp936: 'gbk',
  'x-gbk': 'gbk',
  cp950: 'big5',
  cp932: 'shift_jis',
  'shift-jis-2004': 'shift_jis',
  eucjp: 'euc-jp',
  'eucjp-win': 'euc-jp',
  cp51932: 'euc-jp',
  'iso-2022-jp-ms': 'iso-2022-jp',
  'iso-2022-jp-1': 'iso-2022-jp',
  'iso-2022-jp-3': 'iso-2022-jp',
  cp50220: 'iso-2022-jp',
  cp50221: 'iso-2022-jp',
}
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
  // It is written in ASCII, with signs that switch to the Japanese letters.
  if (text.includes('\u001B$')) return new TextDecoder('iso-2022-jp').decode(bytes)
  const broken = countOf(text, /\uFFFD/g)
  // Where only some letters are broken, the text is damaged.
  if (!broken || broken * 2 < countOf(text, /[^\0-\u007F]/g)) return text
  return new TextDecoder(guessCharset(new Uint8Array(bytes))).decode(bytes)
}

const countOf = (text: string, letter: RegExp) => text.match(letter)?.length ?? 0

/** The share of kana that only a Japanese text has. */
const KANA = 0.2

/**
 * Of the letters in two bytes, those of GBK hardly ever end like ASCII, those of Big5 often; all others have one byte. No
 * Japanese text does without kana, which begin with a byte of their own.
 */
function guessCharset(bytes: Uint8Array) {
  let letters = 0
  let likeAscii = 0
  let shiftJisKana = 0
  let eucKana = 0
  for (let at = 0; at < bytes.length; at++) {
    if ((bytes[at] ?? 0) < 0x80) continue
    if (bytes[at] === 0x82 || bytes[at] === 0x83) shiftJisKana += 1
    if (bytes[at] === 0xa4 || bytes[at] === 0xa5) eucKana += 1
    at += 1
    letters += 1
    if ((bytes[at] ?? 0) < 0x80) likeAscii += 1
  }
  if (shiftJisKana / letters > KANA) return 'shift_jis'
  if (eucKana / letters > KANA && !likeAscii) return 'euc-jp'
  const share = likeAscii / letters
  if (share < 0.1) return 'gbk'
  return share < 0.8 ? 'big5' : 'windows-1252'
}
