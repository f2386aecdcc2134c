import { parseDateTimeValue } from '@/core/dates'
import { isTrue, textOf, type JsonMap } from '@/core/json'
import { Model } from '@/core/model'
import { newDatedGuid } from '@/core/text/dated-guid'
import type { RowKey } from '@/ui/lists/row-selection'
import type { ChatContact } from '../directory/contacts'

/** A message of a conversation. */
export interface ChatMessage {
  /** Stays the same from the sending on. */
  readonly key: RowKey
  direction: 'sent' | 'received'
  /** The server's; undefined as long as it has not confirmed the message. */
  id: number | undefined
  /** The higher, the newer. */
  readonly place: number
  message_id: number
  content: string
  sentAt: Date | undefined
  isRead: boolean
  /** The code of who wrote it. */
  send_from: string
  sendStatus: 'None' | 'Sending' | 'Success' | 'Failed'
}

/** A message that this device has sent in this sign-in. */
export class SentMessage extends Model implements ChatMessage {
  readonly requestId = newDatedGuid()
  readonly key = this.requestId
  readonly direction = 'sent'
  readonly message_id = 0
  readonly isRead = true
  id: number | undefined
  sentAt: Date | undefined = new Date()
  sendStatus: 'Sending' | 'Success' | 'Failed' = 'Sending'

  constructor(
    readonly contact: ChatContact,
    readonly content: string,
    readonly send_from: string,
    /** The id of the newest message when it was written, 0 for the first one; undefined as long as nobody knows. */
    public after: number | undefined,
  ) {
    super()
  }

  /** One that never arrived stays behind when the talk goes on; so does one whose number the server keeps to itself. */
  get place() {
    return this.id ?? (this.sendStatus === 'Sending' ? Infinity : (this.after ?? 0) + 0.5)
  }

  /** The server has it, however late it says so. */
  confirm(id: unknown, sentAt: unknown) {
    this.id = Number(id) || undefined
    this.sentAt = parseDateTimeValue(sentAt) ?? this.sentAt
    this.sendStatus = 'Success'
  }
}

/** Nothing for a record without an id, which could neither be ordered nor marked as read. */
export function parseHistoryMessage(record: JsonMap, ownCode: string): ChatMessage | undefined {
  const id = Number(record.id)
  if (!Number.isSafeInteger(id) || id <= 0) return undefined
  const send_from = textOf(record.send_from)
  return {
    key: id,
    direction: send_from.toLowerCase() === ownCode.toLowerCase() ? 'sent' : 'received',
    id,
    place: id,
    message_id: Number(record.message_id ?? id),
    content: textOf(record.content),
    sentAt: parseDateTimeValue(record.created_at),
    isRead: isTrue(record.is_read),
    send_from,
    sendStatus: 'None',
  }
}
