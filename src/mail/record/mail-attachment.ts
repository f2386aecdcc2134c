import type { JsonMap } from '@/core/json'
import { readFields, writeFields, type FieldValues } from '@/core/record-fields'

const fields = {
  id: 'integer',
  mail_id: 'integer',
  /** "1": an attachment; "0": a picture of the body. */
  is_atta: 'text',
  is_image: 'flag',
  name: 'text',
  size: 'integer',
  /** What the body calls the picture. */
  content_id: 'text',
  guid: 'text',
  /** The extension with its dot, where this app made the entry. */
  mime_type: 'text',
  url: 'text',
} as const

export type MailAttachment = FieldValues<typeof fields>

export function parseMailAttachment(map: JsonMap): MailAttachment {
  const attachment = readFields(map, fields)
  return { ...attachment, name: attachment.name && plainFileName(attachment.name) }
}

/** With signs that turn the writing round, a program passes for a document. */
export const plainFileName = (name: string) => name.replace(/\p{Bidi_Control}/gu, '')

export function mailAttachmentToMap(attachment: MailAttachment): JsonMap {
  return writeFields(attachment, fields)
}
