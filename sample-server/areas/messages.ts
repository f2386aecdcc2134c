import { recordTest } from '../bills/search.ts'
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
import { messageQuickFields, messageSearchForms } from '../data/message-search.ts'
import { pageFields, pageRows, searchRows } from '../lists.ts'
import { toWireMessage, type WireMessage } from '../messages/message-box.ts'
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

/** Each page begins below the last message of the one before. */
function pageBelow(
  found: readonly WireMessage[],
  { page_size, last_id }: { page_size: number; last_id: number },
) {
  const page = pageRows(found, { page_size, page_index: 1 })
  const next = found.filter(({ message_id }) => !last_id || message_id < last_id)
  return Object.assign(page, { rows: next.slice(0, page_size) })
}

export default ({ messages, agenda, chat }: Store): Area => ({
  'message/recently': call(
    {
      message_type: 'integer',
      module_id: 'integer',
      date_range: 'list',
      op_code: 'text',
      ...pageFields,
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
      return pageBelow(found, body)
    },
  ),

  'message/quick-query': call(
    { module_id: 'integer', query_kind: 'integer', value: 'text?', data: 'list?', ...pageFields },
    ({ body, account }) => {
      const conditions = body.data?.filter(isMap) ?? [{ id: null, value: body.value }]
      const found = conditions.reduce<readonly WireMessage[]>((rows, { id, value }) => {
        const fields = messageQuickFields.filter((field) => !id || field.id === id)
        const columns = fields.map(({ field }) => field.name as keyof WireMessage)
        return searchRows(rows, `${value}`, columns)
      }, messages.messagesOf(account.user.code).map(toWireMessage))
      return pageRows(found, body)
    },
  ),

  'message/query': call(
    {
      message_type: 'integer',
      id: 'integer',
      module_id: 'integer',
      query_kind: 'integer',
      scheme_id: 'integer',
      fields: 'list',
      sub_detail: 'list',
      ...pageFields,
      last_id: 'integer',
    },
    ({ body, account }) => {
      const form = messageSearchForms[body.query_kind]
      if (!form) throw malformedField('query_kind', { zh: '查询方案', en: 'a search form' })
      const rows = messages
        .messagesOf(account.user.code)
        .filter(({ type }) => !body.message_type || type === body.message_type)
        .map(toWireMessage)
      return pageBelow(rows.filter(recordTest(form, body.fields)), body)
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
