/*
 * Answers the calls on a user's message box: listing, searching, reading, deleting, marking as
 * read and the attachments of a message. The lists take the messages of one user, filter them by
 * their stored names, turn them into wire form and filter again by wire names before they are cut
 * to a page. The scrolling lists page by the last message already shown, the quick search by page
 * number. Chat messages share the read-status path but are handed to the chat store.
 */
import { findManaged } from '../bills/rights.ts'
import { areaTest, searchFields } from '../bills/search.ts'
import { call, type Area } from '../calls.ts'
import { billFiles } from '../data/bill-files.ts'
import { messageTypes } from '../data/messages.ts'
import { messageQuickFields } from '../data/area-search.ts'
import { users } from '../data/users.ts'
import { isWithin, pageFields, pageRows, quickSearch, quickSearchFields } from '../lists.ts'
import { toWireMessage, type WireMessage } from '../messages/message-box.ts'
import type { Store } from '../store.ts'
import { formatDateTime } from '../texts.ts'

/** Messages of a conversation are marked by the same path. */
const CHAT = 3

const messageFields = { id: 'integer', message_id: 'integer', message_type: 'integer' } as const

/** Each page begins below the last message of the one before, and counts what is left there. */
function pageBelow(
  found: readonly WireMessage[],
  { page_size, last_id }: { page_size: number; last_id: number },
) {
  // A last_id of 0 asks for the first page. With messages 9, 7, 5, 3 and a page_size of 2 the
  // first page is 9 and 7; last_id 7 then leaves 5 and 3. The strict comparison keeps 7 from
  // coming twice.
  const below = found.filter(({ message_id }) => !last_id || message_id < last_id)
  // The index stays at 1 because the rows above are already cut off; a growing index would skip
  // rows a second time.
  return pageRows(below, { page_size, page_index: 1 })
}

export default (store: Store): Area => {
  const { messages, chat } = store
  return {
    'message/recently': call(
      {
        message_type: 'integer',
        module_id: 'integer',
        date_range: 'texts',
        op_code: 'text',
        ...pageFields,
        last_id: 'integer',
        un_read: 'flag',
      },
      ({ body, account }) => {
        // Stands before the messages are read, so what it changes in them already shows in this
        // answer.
        store.remind()
        // A filter that is 0 or unset lets everything pass. The box read is that of the user whom
        // findManaged returns for op_code, not of op_code itself.
        const found = messages
          .messagesOf(findManaged(account.user, body.op_code).code)
          .filter(({ type }) => !body.message_type || type === body.message_type)
          .filter(({ moduleId }) => !body.module_id || moduleId === body.module_id)
          .filter(({ isRead }) => !body.un_read || !isRead)
          .map(toWireMessage)
          .filter(({ created_at }) => isWithin(created_at, body.date_range))
        return pageBelow(found, body)
      },
    ),

    'message/quick-query': call(quickSearchFields, ({ body, account }) => {
      const rows = messages.messagesOf(account.user.code).map(toWireMessage)
      return pageRows(quickSearch(rows, body, messageQuickFields), body)
    }),

    'message/query': call(
      { message_type: 'integer', ...searchFields, last_id: 'integer' },
      ({ body, account }) => {
        const rows = messages
          .messagesOf(account.user.code)
          .filter(({ type }) => !body.message_type || type === body.message_type)
          .map(toWireMessage)
        // The test runs before paging, so the count covers matching messages alone.
        return pageBelow(rows.filter(areaTest(body.query_kind, body.fields)), body)
      },
    ),

    'message/get': call({ id: 'integer' }, ({ body, account }) => {
      // An unknown id answers with null instead of a refusal.
      const message = messages.find(account.user.code, body.id)
      return { message: message ? toWireMessage(message) : null }
    }),

    'message/delete': call({ messages: [messageFields] }, ({ body, account }) =>
      messages.remove(
        account.user.code,
        body.messages.map(({ id }) => id),
      ),
    ),

    'message/read-status': call(
      { messages: [{ ...messageFields, is_read: 'flag' }] },
      ({ body, account: { user } }) => {
        const chats = body.messages.filter(({ message_type }) => message_type === CHAT)
        chat.markRead(
          user.code,
          chats.map(({ id }) => id),
        )
        // Ids that aren't in the user's own box are skipped silently. The type test keeps a chat
        // id from marking a message that happens to have the same number. A false is_read makes a
        // message unread again.
        for (const { id, is_read, message_type } of body.messages) {
          const message = messages.find(user.code, id)
          if (message && message_type !== CHAT) message.isRead = is_read
        }
      },
    ),

    'message/attachment': call(messageFields, ({ body, account }) => {
      const message = messages.find(account.user.code, body.id)
      // Covers a message that isn't found, too: its type is undefined, which differs from the
      // announcement type.
      if (message?.type !== messageTypes.announcement) return []
      // A message keeps its sender's name, not the code, so the code is looked up by name; the
      // first user of that name is taken.
      const sender = users.find(({ name }) => name === message.from)?.code
      return billFiles.map(({ guid, name, content, kind }, index) => ({
        id: index + 1,
        catalog_id: 18_000_004,
        guid,
        name,
        suffix: name.slice(name.lastIndexOf('.')),
        size: content.length,
        created_by: sender,
        file_date: formatDateTime(message.time),
        url: `/file/download/${kind}/${guid}`,
      }))
    }),
  }
}
