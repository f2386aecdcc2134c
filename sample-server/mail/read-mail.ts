import PostalMime, { type Attachment, type Email } from 'postal-mime'
import { readWinmail } from './winmail.ts'

export interface ReceivedFile {
  name: string
  content: Buffer
  /** Of a picture that stands in the text. */
  contentId: string
}

export interface ReceivedMail extends Pick<Email, 'from' | 'to' | 'cc' | 'replyTo' | 'messageId'> {
  subject: string
  /** Undefined where the mail names no possible one. */
  date: Date | undefined
  html: string
  text: string
  files: ReceivedFile[]
}

/** What programs that name no character set write in, the likeliest first. */
const guesses = ['gb18030', 'big5']

/** Reads a mail as far as it can be read. */
export async function readMail(raw: Buffer): Promise<ReceivedMail> {
  const { from, to, cc, replyTo, messageId, ...mail } = await PostalMime.parse(inUtf8(raw))
  const date = new Date(mail.date ?? '')
  return {
    from,
    to,
    cc,
    replyTo,
    messageId,
    subject: (mail.subject ?? '').replace(/\p{Cc}+/gu, ' '),
    date: Number.isNaN(date.getTime()) ? undefined : date,
    html: mail.html ?? '',
    text: mail.text ?? '',
    files: mail.attachments.flatMap(unpack),
  }
}

/** A mail that is neither ASCII nor UTF-8 and says nothing about it comes in the character set that fits best. */
function inUtf8(raw: Buffer): Buffer {
  if (raw.every((byte) => byte < 0x80) || canRead(raw, 'utf-8')) return raw
  if (/charset\s*=/i.test(raw.toString('latin1'))) return raw
  const texts = guesses.filter((name) => canRead(raw, name)).map((name) => decode(raw, name))
  const [best] = texts.toSorted((a, b) => countCommon(b) - countCommon(a))
  if (best === undefined) return raw
  return Buffer.from(best.replace(/^(content-type: text\/\w+)/gim, '$1; charset=utf-8'))
}

function canRead(raw: Buffer, charset: string) {
  try {
    new TextDecoder(charset, { fatal: true }).decode(raw)
    return true
  } catch {
    return false
  }
}

const decode = (raw: Buffer, charset: string) => new TextDecoder(charset).decode(raw)

/** Characters that hardly any Chinese text does without; a wrong guess brings rare ones. */
const common = new Set('的是我一有不在了这這个個们們来來时時为為要会會请請您好谢謝价價格下上月日')

const countCommon = (text: string) => [...text].filter((character) => common.has(character)).length

function unpack({ filename, mimeType, content, contentId }: Attachment): ReceivedFile[] {
  const bytes = Buffer.from(typeof content === 'string' ? content : new Uint8Array(content))
  if (mimeType === 'application/ms-tnef' || filename === 'winmail.dat') {
    const files = readWinmail(bytes)
    if (files.length) return files.map((file) => ({ ...file, contentId: '' }))
  }
  // The name is a name, never a way to another folder.
  const name = (filename ?? '').replaceAll('\\', '/').split('/').at(-1) || 'attachment'
  return [{ name, content: bytes, contentId: (contentId ?? '').replace(/^<|>$/g, '') }]
}
