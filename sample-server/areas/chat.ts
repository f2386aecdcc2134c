/*
 * Answers the requests of the chat from the conversations that the store keeps: who can be written
 * to, which conversations are recent, and the messages in them. The user's code together with a
 * group_id or a user_code leads to a conversation through conversationWith. Messages that are
 * pulled or searched take their shape from messageRecord. What is unread or hidden is kept per
 * user on the conversation and its messages, which the participants share.
 */
import { call, type Area } from '../calls.ts'
import { messageRecord } from '../chat/chat.ts'
import { chatGroups } from '../data/chats.ts'
import { company, departments } from '../data/company.ts'
import { employees, nameOfUser } from '../data/users.ts'
import type { Store } from '../store.ts'
import { formatDateTime } from '../texts.ts'
import { avatarAddress } from './account.ts'

/**
 * A flat list that forms a tree: the company has parent 0, and departments point to their parent
 * by id. organize_type tells the two apart.
 */
const organizes = [
  { id: company.id, parent_id: 0, organize_type: 0, organize_name: company.name.zh },
  ...departments.map(({ id, parentId, name }) => ({
    id,
    parent_id: parentId,
    organize_type: 1,
    organize_name: name.zh,
  })),
]

const departmentOf = (id: number) => departments.find((item) => item.id === id)?.name.zh ?? ''

export default ({ chat }: Store): Area => ({
  'chat/contacts': call({ contact_type: 'integer' }, ({ body, account }) => {
    // Type 1 asks for groups, and gets just those the user belongs to. Every other type gets the
    // tree of departments with the employees.
    if (body.contact_type === 1) {
      const groups = chatGroups.filter(({ members }) => members.includes(account.user.code))
      return {
        groups: groups.map(({ id, name, createdBy, announcement }) => ({
          id,
          name,
          created_by: createdBy,
          announcement,
        })),
      }
    }
    return {
      organizes,
      contacts: employees.map((user) => ({
        id: user.id,
        code: user.code,
        name: user.name,
        e_name: user.englishName,
        avatar: avatarAddress(user, 64),
        online_status: chat.isOnline(user.code),
        organize_id: user.departmentId,
      })),
    }
  }),

  'chat/group-profile': call({ group_id: 'integer' }, ({ body, account }) => {
    // The result follows the order of employees, not of members, and a member who is no employee
    // is left out.
    const { members } = chat.conversationWith(account.user.code, body)
    return {
      members: employees
        .filter(({ code }) => members.includes(code))
        .map((user) => ({
          id: user.id,
          code: user.code,
          name: user.name,
          avatar: avatarAddress(user, 64),
          department: departmentOf(user.departmentId),
          online_status: chat.isOnline(user.code),
        })),
    }
  }),

  'chat/recently': call({}, ({ account: { user } }) => ({
    contacts: chat.recentOf(user.code).map(({ group, members, messages }) => {
      // In a conversation with oneself there is no other member, so the user is his own partner.
      // For a group the partner found here isn't used: its code is null and its online_status
      // false.
      const partner = members.find((code) => code !== user.code) ?? user.code
      // Undefined for a conversation without messages; the three latest_ fields are then undefined
      // too, and unread_count is 0.
      const newest = messages.at(-1)
      return {
        contact_type: group ? 1 : 0,
        id: group?.id ?? employees.find(({ code }) => code === partner)?.id,
        code: group ? null : partner,
        online_status: !group && chat.isOnline(partner),
        latest_message: newest?.content,
        latest_message_time: newest && formatDateTime(newest.time),
        latest_message_unread: newest?.unreadBy.has(user.code),
        unread_count: messages.filter(({ unreadBy }) => unreadBy.has(user.code)).length,
      }
    }),
  })),

  'chat/recently-delete': call({ group_id: 'integer?', code: 'text?' }, ({ body, account }) => {
    const { code } = account.user
    // This request calls the other user code, where conversationWith expects user_code.
    const partner = { group_id: body.group_id, user_code: body.code }
    const { hiddenAt, messages } = chat.conversationWith(code, partner)
    // Nothing is deleted. The id of the newest message is noted for this user alone, or 0 if there
    // is none, and the other members keep their view.
    hiddenAt.set(code, messages.at(-1)?.id ?? 0)
  }),

  'chat/pull': call(
    {
      message_type: 'integer',
      count: 'integer',
      user_code: 'text?',
      group_id: 'integer?',
      last_id: 'integer',
    },
    ({ body, account: { user } }) => {
      const conversation = chat.conversationWith(user.code, body)
      const { messages } = conversation
      // Counts the messages before last_id; a last_id of 0 counts them all. If none is older, -1 +
      // 1 gives 0 and the page is empty.
      const older = messages.findLastIndex(({ id }) => !body.last_id || id < body.last_id) + 1
      // With ids 1 to 10, last_id 8 and count 3, older is 7, the slice holds 5, 6, 7 and the
      // answer is 7, 6, 5. Math.max matters near the start: with 30 messages, older 5 and count
      // 10, slice(-5, 5) would count from the end and find nothing.
      const page = messages.slice(Math.max(older - body.count, 0), older).toReversed()
      return { messages: page.map((message) => messageRecord(message, conversation, user.code)) }
    },
  ),

  'chat/search': call(
    { filter: 'text', count: 'integer', user_code: 'text?', last_id: 'integer' },
    ({ body, account: { user } }) => {
      const found = chat.search(user.code, body.filter, { before: body.last_id, count: body.count })
      return {
        messages: found.map(({ conversation, message }) => {
          const { group, members } = conversation
          // The receiver is worked out from the sender, not from the user who searches. In a
          // conversation with oneself both are the same. A group has no single receiver, and its
          // empty text becomes null below.
          const to = group ? '' : (members.find((code) => code !== message.from) ?? message.from)
          return {
            ...messageRecord(message, conversation, user.code),
            group_name: group?.name ?? null,
            send_from_name: nameOfUser(message.from),
            send_to: to || null,
            send_to_name: nameOfUser(to) || null,
          }
        }),
      }
    },
  ),
})
