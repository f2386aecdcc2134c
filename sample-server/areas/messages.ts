import {
  call,
  checkFields,
  isMap,
  malformedField,
  Refusal,
  type Area,
  type Fields,
} from '../calls.ts'
import { billFiles } from '../data/bill-files.ts'
import { messageTypes } from '../data/messages.ts'
import { manages, users, type User } from '../data/users.ts'
import { pageRows } from '../lists.ts'
import { toWireMessage } from '../messages/message-box.ts'
import type { Store } from '../store.ts'
import { formatDateTime } from '../texts.ts'

/** Messages of a conversation are marked by the same path. */
const CHAT = 3

const messageFields = { id: 'integer', message_id: 'integer', message_type: 'integer' } as const

function readList<const Declared extends Fields>(messages: unknown[], fields: Declared) {
  return messages.map((message) => {
    if (!isMap(message)) {
      throw malformedField('messages', { zh: '消息列表', en: 'a list of messages' })
    }
    checkFields(message, fields)
    return message
  })
}

function findOwner(code: string, user: User) {
  const owner = users.find((other) => other.code.toLowerCase() === code.toLowerCase())
  if (owner === user || (owner && manages(user, owner))) return owner.code
  throw new Refusal(403, {
    zh: '没有查看此人员消息的权限',
    en: 'You may not see the messages of this person',
  })
}

export default ({ messages, agenda, chat }: Store): Area => ({
  'message/recently': call(
    {
      message_type: 'integer',
      module_id: 'integer',
      date_range: 'list',
      op_code: 'text',
      page_size: 'integer',
      page_index: 'integer',
      last_id: 'integer',
      un_read: 'flag',
    },
    ({ body, account }) => {
      agenda.remind()
      const [from, to] = body.date_range
      const found = messages
        .messagesOf(findOwner(body.op_code, account.user))
        .filter(({ type }) => !body.message_type || type === body.message_type)
        .filter(({ moduleId }) => !body.module_id || moduleId === body.module_id)
        .filter(({ isRead }) => !body.un_read || !isRead)
        .map(toWireMessage)
        .filter(
          ({ created_at }) => (!from || created_at >= `${from}`) && (!to || created_at < `${to}`),
        )
      const { page_size } = body
      const page = pageRows(found, { page_size, page_index: 1 })
      const next = found.filter(({ message_id }) => !body.last_id || message_id < body.last_id)
      return Object.assign(page, { rows: next.slice(0, page_size) })
    },
  ),

  'message/get': call({ id: 'integer' }, ({ body, account }) => {
    const message = messages.find(account.user.code, body.id)
    return { message: message ? toWireMessage(message) : null }
  }),

  'message/delete': call({ messages: 'list' }, ({ body, account }) => {
    const ids = readList(body.messages, messageFields).map(({ id }) => id)
    messages.remove(account.user.code, ids)
  }),

  'message/read-status': call({ messages: 'list' }, ({ body, account: { user } }) => {
    const marked = readList(body.messages, { ...messageFields, is_read: 'flag' })
    const isChat = ({ message_type }: { message_type: number }) => message_type === CHAT
    chat.markRead(
      user.code,
      marked.filter(isChat).map(({ id }) => id),
    )
    for (const { id, is_read } of marked.filter((message) => !isChat(message))) {
      const message = messages.find(user.code, id)
      if (message) message.isRead = is_read
    }
  }),

  'message/attachment': call(messageFields, ({ body, account }) => {
    const message = messages.find(account.user.code, body.id)
    if (message?.type !== messageTypes.announcement) return []
    return billFiles.map(({ guid, name, content, kind }, index) => ({
      id: index + 1,
      catalog_id: 18_000_004,
      guid,
      type: 1,
      name,
      suffix: name.slice(name.lastIndexOf('.')),
      size: content.length,
      created_by: message.from,
      file_date: formatDateTime(message.time),
      url: `/file/download/${kind}/${guid}`,
    }))
  }),
})
