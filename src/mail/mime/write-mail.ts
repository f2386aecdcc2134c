import { fileTypeOf } from '@/platform/file-types'
import { toBase64 } from '@/platform/streams/base64'
import { asciiAddress, extractAngleBracketAddress, type MailAddress } from './addresses'

export interface OutgoingFile {
  name: string
  content: Blob
  /** A picture of the body, which names it "cid:" and this. */
  contentId?: string
}

export interface OutgoingMailMessage {
  from: MailAddress
  to: string[]
  cc: string[]
  /** They stand nowhere in the mail. */
  bcc: string[]
  /** Where answers go, if not to the sender. */
  replyTo?: string
  /** What the mail that is answered calls itself. */
  inReplyTo?: string
  subject: string
  text?: string
  html?: string
  attachments: OutgoingFile[]
}

interface Part {
  headers: string[]
  body: BlobPart[]
}

const MAILER = 'Xelun MailSystem 10.0'
/** Gives whole lines of base64: 57 bytes make one of 76 characters. */
const PIECE = 57 * 4096
/** What fits into one encoded word of a header. */
const WORD_BYTES = 42

/** The mail as it travels; all of it is ASCII, in short lines. */
export async function writeMail(message: OutgoingMailMessage): Promise<Blob> {
  const { from, to, cc, replyTo, inReplyTo, subject } = message
  const sender = asciiAddress(from.address)
  const domain = sender.slice(sender.lastIndexOf('@') + 1)
  const content = await contentPart(message)
  const headers = [
    `From: ${writeAddress(from)}`,
    ...addressHeader('To', to),
    ...addressHeader('Cc', cc),
    ...addressHeader('Reply-To', replyTo ? [extractAngleBracketAddress(replyTo)] : []),
    `Subject: ${writeText(subject)}`,
    `Date: ${new Date().toUTCString().replace('GMT', '+0000')}`,
    `Message-ID: <${crypto.randomUUID()}@${clean(domain)}>`,
    ...(inReplyTo ? answerHeaders(inReplyTo) : []),
    `X-Mailer: ${MAILER}`,
    'MIME-Version: 1.0',
  ]
  return new Blob(writePart({ ...content, headers: [...headers, ...content.headers] }))
}

async function contentPart({ text, html, attachments }: OutgoingMailMessage): Promise<Part> {
  const inline = attachments.filter(({ contentId }) => contentId)
  const files = attachments.filter(({ contentId }) => !contentId)
  const bodies = [
    ...(text !== undefined || html === undefined ? [await textPart('plain', text ?? '')] : []),
    ...(html === undefined ? [] : [await textPart('html', html)]),
  ]
  const body = joinParts('alternative', bodies)
  const withPictures = joinParts('related', [body, ...(await Promise.all(inline.map(filePart)))])
  return joinParts('mixed', [withPictures, ...(await Promise.all(files.map(filePart)))])
}

/** A single part needs nothing around it. */
function joinParts(kind: 'alternative' | 'related' | 'mixed', parts: Part[]): Part {
  const [only, second] = parts
  if (only && !second) return only
  const boundary = `=_${crypto.randomUUID()}`
  return {
    headers: [`Content-Type: multipart/${kind};\r\n boundary="${boundary}"`],
    body: [
      ...parts.flatMap((part) => [`--${boundary}\r\n`, ...writePart(part)]),
      `--${boundary}--\r\n`,
    ],
  }
}

function writePart({ headers, body }: Part): BlobPart[] {
  return [`${headers.join('\r\n')}\r\n\r\n`, ...body]
}

async function textPart(kind: 'plain' | 'html', text: string): Promise<Part> {
  return {
    headers: [`Content-Type: text/${kind}; charset=utf-8`, 'Content-Transfer-Encoding: base64'],
    body: await writeBase64(new Blob([text])),
  }
}

async function filePart({ name, content, contentId }: OutgoingFile): Promise<Part> {
  const known = fileTypeOf(name)
  // A mail within a mail must not be encoded: many programs would show the code.
  const type = !known || known.startsWith('message/') ? 'application/octet-stream' : known
  return {
    headers: [
      // Older programs look for the name here.
      `Content-Type: ${type};\r\n name="${writeText(name).replace(/["\\]/g, '_')}"`,
      'Content-Transfer-Encoding: base64',
      `Content-Disposition: ${contentId ? 'inline' : 'attachment'};\r\n ${writeFileName(name)}`,
      ...(contentId ? [`Content-ID: <${clean(contentId)}>`] : []),
    ],
    body: await writeBase64(content),
  }
}

async function writeBase64(content: Blob): Promise<string[]> {
  const pieces = []
  for (let at = 0; at < content.size; at += PIECE) {
    const bytes = await content.slice(at, at + PIECE).arrayBuffer()
    pieces.push(toBase64(new Uint8Array(bytes)).replace(/.{1,76}/g, '$&\r\n'))
  }
  return pieces
}

function answerHeaders(messageId: string) {
  const id = `<${clean(messageId).replace(/[<>\s]/g, '')}>`
  return [`In-Reply-To: ${id}`, `References: ${id}`]
}

function addressHeader(name: string, addresses: string[]) {
  return addresses.length ? [`${name}: ${addresses.map(writeBareAddress).join(',\r\n ')}`] : []
}

const writeBareAddress = (address: string) => clean(asciiAddress(address))

function writeAddress({ name, address }: MailAddress) {
  if (!name) return writeBareAddress(address)
  const written = writeText(name)
  const phrase = written === name ? `"${name.replace(/["\\]/g, '\\$&')}"` : written
  return `${phrase}\r\n <${writeBareAddress(address)}>`
}

/** A text of a header: as it is when it is short and plain, else in encoded words on lines of their own. */
function writeText(text: string) {
  const line = clean(text)
  if (/^[ -~]{0,200}$/.test(line) && !line.includes('=?')) return line
  return splitByBytes(line)
    .map((word) => `=?utf-8?B?${toBase64(new TextEncoder().encode(word))}?=`)
    .join('\r\n ')
}

function writeFileName(name: string) {
  return splitByBytes(clean(name))
    .map((piece, index) => {
      const value = encodeURIComponent(piece).replace(/['()*]/g, percentCode)
      return `filename*${index}*=${index ? '' : "utf-8''"}${value}`
    })
    .join(';\r\n ')
}

function percentCode(character: string) {
  return `%${character.charCodeAt(0).toString(16).toUpperCase()}`
}

/** Cuts between characters, never inside one. */
function splitByBytes(text: string) {
  const pieces = ['']
  let size = 0
  for (const character of text) {
    const { length } = new TextEncoder().encode(character)
    if (size + length > WORD_BYTES) {
      pieces.push('')
      size = 0
    }
    pieces[pieces.length - 1] += character
    size += length
  }
  return pieces
}

/** A line break would begin a header of its own. */
function clean(text: string) {
  return text.replace(/[\p{Cc}\p{Cs}]+/gu, ' ')
}
