import { debugLog } from '@/core/log'

/** Names that mails use and browsers don't know. */
const otherNames: Record<string, string> = { cp936: 'gbk', 'x-gbk': 'gbk', cp950: 'big5' }

/** The text of a mail's body; a character set that nobody knows is taken for UTF-8. */
export function decodeMailText(bytes: ArrayBuffer, charset: string | null) {
  const name = (charset ?? '').toLowerCase()
  try {
    return new TextDecoder(otherNames[name] ?? (name || 'utf-8')).decode(bytes)
  } catch {
    debugLog(`Error: no encoding found for charset [${name}].`)
    return new TextDecoder().decode(bytes)
  }
}
