/*
 * Gets a readable title out of a mail's raw bytes. `headerOf` finds a header in the decoded head,
 * `readWords` decodes its encoded words, and only then is the sender parsed, so that names are
 * split off as readable text.
 */
import { fromBase64 } from '@/platform/streams/base64'
import { decodeMailText } from '../record/charsets'
import type { MailControlSet } from '../accounts/control-set'
import { nameAlone, shownPeople } from '../accounts/masking'
import { parseNamedMailAddress } from '../mime/addresses'

const HEAD = 65_536
const encodedWord = /=\?([^?*]+)(?:\*[^?]*)?\?([BQ])\?([^?]*)\?=(?:\s+(?==\?))?/gi

/** A line of a mail's head, or an empty text. */
export function headerOf(content: Uint8Array, name: string): string {
  // The copy matters: `buffer` of a mere view would hand the whole mail to the decoder.
  const bytes = content.slice(0, HEAD)
  const [head = ''] = decodeMailText(bytes.buffer, null).split(/\r?\n\r?\n/)
  // A line that begins with a blank or tab continues the header: "Subject: a", then " b", gives "a
  // b". `name` enters the pattern unescaped.
  const line = new RegExp(`^${name}:((?:.|\\r?\\n[ \\t])*)`, 'im').exec(head)?.[1] ?? ''
  return line.replace(/\s+/g, ' ').trim()
}

/** By what a reader knows a mail: who wrote it, as far as he may see it, and about what. */
export function titleOfMail(content: Uint8Array, rules: MailControlSet | undefined): string {
  const [from = '', subject] = ['from', 'subject'].map((name) => readWords(headerOf(content, name)))
  const person = parseNamedMailAddress(from)
  const sender = nameAlone(person) || shownPeople(rules, person.address)
  // Without a sender or subject the colon goes, too.
  return [sender, subject].filter(Boolean).join(': ')
}

function readWords(text: string) {
  return text.replace(encodedWord, (_, charset: string, way: string, word: string) => {
    const bytes = way.toUpperCase() === 'B' ? fromBase64(word) : readQuoted(word)
    return decodeMailText(bytes.slice().buffer, charset)
  })
}

/**
 * `_` stands for a blank and `=E9` for the byte 233; the charset is applied afterwards.
 */
const readQuoted = (word: string) =>
  Uint8Array.from(
    word
      .replaceAll('_', ' ')
      .replace(/=([\dA-F]{2})/gi, (_, code: string) =>
        String.fromCharCode(Number.parseInt(code, 16)),
      ),
    (letter) => letter.charCodeAt(0),
  )
