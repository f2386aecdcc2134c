/*
 * Turns the server's messages into typed records and back into the keys that requests need.
 * Loading parses one message; marking sends the keys and, when the server agrees, fires an event
 * so that lists can follow. The table of type numbers serves both directions.
 */
import { fireAppEvent } from '@/core/events'
import { isJsonMap, type JsonMap } from '@/core/json'
import { readFields, type FieldValues } from '@/core/record-fields'
import type { UserSession } from '@/core/session'
import { translateKey } from '@/core/translations'

/** By the server's numbers; any other one is an unknown kind. */
export const messageTypes = {
  system: 1,
  approval: 2,
  announcement: 5,
  remind: 6,
} as const

export const messageTypeNames = {
  [messageTypes.system]: 'message.system_information',
  [messageTypes.approval]: 'message.approval_message',
  [messageTypes.announcement]: 'message.announcement_message',
  [messageTypes.remind]: 'message.reminder_message',
}

export type MessageType = keyof typeof messageTypes | 'unknown'

/**
 * Drives both the reading of a message and the type SystemMessage, so a field added here appears
 * in both.
 */
const fields = {
  id: 'integer',
  /** Grows from message to message, whoever gets them. */
  message_id: 'integer',
  title: 'text',
  content: 'text',
  created_at: 'date',
  created_by: 'text',
  is_read: 'flag',
} as const

/** What the system tells the user. */
export interface SystemMessage extends FieldValues<typeof fields> {
  readonly message_type: MessageType
  readonly is_finished: boolean
}

/**
 * The code is read apart from the other fields because it becomes a name: 5 gives 'announcement',
 * while 3 is in no entry and gives 'unknown'.
 */
export function parseSystemMessage(map: JsonMap): SystemMessage {
  const { message_type: code } = readFields(map, { message_type: 'integer' })
  const kinds = ['system', 'approval', 'announcement', 'remind'] as const
  return {
    ...readFields(map, fields),
    message_type: kinds.find((kind) => messageTypes[kind] === code) ?? 'unknown',
    is_finished: String(map.is_finished) === '1',
  }
}

/**
 * The number of an unknown kind is not kept: a message that came with 3 goes back as 0.
 */
function messageTypeCode(type: MessageType) {
  return type === 'unknown' ? 0 : messageTypes[type]
}

/** How requests name a message. */
export const toMessageKey = ({ id, message_id, message_type }: SystemMessage) => ({
  id,
  message_id,
  message_type: messageTypeCode(message_type),
})

/** Told to all lists: what is done among the results of a search concerns the one below them, too. */
export class MessagesChanged {
  constructor(
    readonly messages: readonly SystemMessage[],
    readonly change: 'deleted' | 'read' | 'unread',
  ) {}
}

export async function markMessages(
  session: UserSession,
  messages: readonly SystemMessage[],
  is_read: boolean,
) {
  const marked = messages.map((message) => ({ ...toMessageKey(message), is_read }))
  const isDone = await session.postForResult('message/read-status', { messages: marked })
  // Without a truthy answer no event is fired, so listeners don't show a change that the server
  // has not confirmed.
  if (isDone) fireAppEvent(new MessagesChanged(messages, is_read ? 'read' : 'unread'))
  return isDone
}

export async function loadSystemMessage(session: UserSession, id: number, signal?: AbortSignal) {
  const answer = await session.loadData('message/get', { data: { id }, signal })
  if (!isJsonMap(answer?.message)) throw new Error(translateKey('common.bill_not_exist'))
  return parseSystemMessage(answer.message)
}
