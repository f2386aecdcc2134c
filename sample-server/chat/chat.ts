/*
 * Holds conversations and open sockets in memory and passes chat frames between them. A frame from
 * a socket is parsed and checked, resolved to a conversation, stored under the next message id,
 * sent to the other members and then confirmed to its writer. Message ids come from one counter
 * shared by all conversations, so they also serve as the order of time for lists, searches and
 * hiding. The conversations are filled with groups and past messages the first time anything asks
 * for them.
 */
import { randomUUID } from 'node:crypto'
import type { WebSocket } from 'ws'
import { checkFields, isMap, Refusal } from '../calls.ts'
import {
  chatGroups,
  chatPictureGuid,
  makePastMessages,
  type ChatGroup,
  type PastMessage,
} from '../data/chats.ts'
import { productPicture } from '../data/product-pictures.ts'
import type { Account } from '../account.ts'
import type { StoredFile } from '../stored-file.ts'
import { formatDateTime } from '../texts.ts'

/** The kinds of frames by their numbers on the wire. */
export const frameKinds = { save: 3, chat: 301, groupChat: 305, login: -1000, logout: -1001 }

interface Message {
  id: number
  guid: string
  from: string
  content: string
  time: number
  /**
   * Empty when the message came without one; such messages are never taken for repeats.
   */
  requestId: string
  /** The codes of those who have not seen it. */
  unreadBy: Set<string>
}

interface Conversation {
  members: readonly string[]
  /** Undefined between two users. */
  group?: ChatGroup
  /** The oldest first. */
  messages: Message[]
  /** By user: the last message when he took the conversation off his list. */
  hiddenAt: Map<string, number>
}

const noPartner = () => new Refusal(404, { zh: '没有这个聊天对象', en: 'There is no such contact' })

/** Keeps what the users say to each other and hands it on to those who are connected. */
export class Chat {
  /** While it is set, what is sent is kept but nobody hears of it, as when a network fails one way. */
  silent = false
  /**
   * By user code, one socket for each connected device. A user's set stays in the map when it runs
   * empty, so being online is decided by its size and not by the key.
   */
  private readonly sockets = new Map<string, Set<WebSocket>>()
  /**
   * Undefined until the getter below is first read; other methods go through that getter, or they
   * would miss the past messages.
   */
  private known?: Map<string, Conversation>
  private lastId = 0

  constructor(
    private readonly accounts: ReadonlyMap<string, Account>,
    private readonly files: Map<string, StoredFile>,
  ) {}

  connect(account: Account, socket: WebSocket) {
    const { code } = account.user
    const sockets = this.sockets.get(code) ?? new Set()
    this.sockets.set(code, sockets.add(socket))
    // Only the first device announces the user: a second one makes the size 2 and nobody is told.
    // Likewise, only the close of the last one announces the logout.
    if (sockets.size === 1) this.tellPresence(code, frameKinds.login)
    socket.on('message', (data) => this.receive(account, socket, String(data)))
    socket.on('close', () => {
      sockets.delete(socket)
      if (!sockets.size) this.tellPresence(code, frameKinds.logout)
    })
  }

  isOnline(code: string) {
    return Boolean(this.sockets.get(code)?.size)
  }

  /** Sends a frame to every device of a user. */
  tell(code: string, frame: object, except?: WebSocket) {
    if (this.silent) return
    const text = JSON.stringify({ err_code: 0, err_msg: '', ...frame })
    for (const socket of this.sockets.get(code) ?? []) if (socket !== except) socket.send(text)
  }

  /**
   * A group id wins over a user code; 0, null or a missing one leads to the conversation of two. A
   * group that the user isn't in is refused just like one that doesn't exist.
   */
  conversationWith(user: string, partner: { user_code?: unknown; group_id?: unknown }) {
    const { user_code, group_id } = partner
    const conversation = group_id
      ? this.conversations.get(`${group_id}`)
      : this.between(user, `${user_code ?? ''}`)
    if (!conversation?.members.includes(user)) throw noPartner()
    return conversation
  }

  /** Those of a user, the one that was last written to first. */
  recentOf(user: string) {
    return [...this.conversations.values()]
      .filter(({ members, messages, hiddenAt }) => {
        // A conversation without messages is left out, and a hidden one returns with the next
        // message: hidden at 12, it shows again once its newest id is 13.
        const newest = messages.at(-1)
        return members.includes(user) && newest && newest.id > (hiddenAt.get(user) ?? 0)
      })
      .toSorted((a, b) => (b.messages.at(-1)?.id ?? 0) - (a.messages.at(-1)?.id ?? 0))
  }

  /**
   * A `before` of 0 sets no limit. The newest `count` hits of each conversation are enough, as no
   * more can survive the final cut: with a count of 2, hits 1, 4, 6 and 3, 5 shrink to 4, 6 and 3,
   * 5, and the answer is 6, 5. Hidden conversations aren't searched, since the list comes from
   * recentOf.
   */
  search(user: string, text: string, { before, count }: { before: number; count: number }) {
    const wanted = text.toLowerCase()
    const isFound = ({ id, content }: Message) =>
      (!before || id < before) && wordsOf(content).includes(wanted)
    return this.recentOf(user)
      .flatMap((conversation) =>
        conversation.messages
          .filter(isFound)
          .slice(-count)
          .map((message) => ({ conversation, message })),
      )
      .toSorted((a, b) => b.message.id - a.message.id)
      .slice(0, count)
  }

  markRead(user: string, ids: readonly number[]) {
    const read = new Set(ids)
    for (const { messages } of this.conversations.values()) {
      // Ids of other people's conversations do no harm here: the user isn't among their unread
      // codes, so nothing is deleted.
      for (const { id, unreadBy } of messages) if (read.has(id)) unreadBy.delete(user)
    }
  }

  /** Keeps a message and hands it on; one that was kept already is not kept again. */
  say(
    from: string,
    conversation: Conversation,
    content: string,
    requestId = '',
    sender?: WebSocket,
  ) {
    const { messages, members, group } = conversation
    // A client that got no receipt may send the same request id again; it gets the stored message
    // back, and the others aren't told twice.
    const kept = messages.find((m) => requestId && m.from === from && m.requestId === requestId)
    if (kept) return kept
    const others = members.filter((member) => member !== from)
    const message = this.keep(conversation, { from, text: content, time: Date.now() }, requestId)
    // This must precede the records below, whose is_read is worked out from unreadBy.
    for (const other of others) message.unreadBy.add(other)
    const envelope = { from_user: from, send_time: formatDateTime(message.time) }
    // In a group the writer's other devices get the message too, while between two only the
    // partner does. The sending socket is skipped, as it gets a receipt instead.
    for (const member of group ? members : others) {
      const record = messageRecord(message, conversation, member)
      const frame = group
        ? {
            message_type: frameKinds.groupChat,
            payload: { message_type: 1, group_id: group.id, messages: [record] },
          }
        : { message_type: frameKinds.chat, payload: { messages: [record] } }
      this.tell(member, { ...envelope, to_user: member, ...frame }, sender)
    }
    return message
  }

  private receive({ user: { code }, language }: Account, socket: WebSocket, text: string) {
    const answer = (frame: object) => {
      const head = { message_type: frameKinds.save, from_user: code, to_user: code }
      // While silent, the message is stored but its writer gets no receipt either.
      if (!this.silent) socket.send(JSON.stringify({ ...head, ...frame }))
    }
    try {
      const { payload, request_id } = readEnvelope(text)
      const conversation = this.conversationWith(code, payload)
      const message = this.say(code, conversation, payload.message, request_id, socket)
      const sent_at = formatDateTime(message.time)
      const { id, guid, content } = message
      const receipt = { id, guid, content, sent_at, request_id }
      answer({ err_code: 0, err_msg: '', send_time: sent_at, payload: receipt })
    } catch (error) {
      // Only refusals become an answer to the client; any other error is thrown on.
      if (!(error instanceof Refusal)) throw error
      answer({ err_code: error.code, err_msg: error.text[language] })
    }
  }

  private tellPresence(code: string, message_type: number) {
    for (const other of this.sockets.keys()) {
      if (other !== code) this.tell(other, { message_type, from_user: code, to_user: other })
    }
  }

  private between(user: string, other: string) {
    if (!this.accounts.has(other)) throw noPartner()
    // Sorting gives both directions one key: "b" writing to "a" and "a" writing to "b" both find
    // "a,b".
    const key = [user, other].toSorted().join()
    const known = this.conversations.get(key)
    const conversation = known ?? startConversation([user, other])
    this.conversations.set(key, conversation)
    return conversation
  }

  private get conversations() {
    if (this.known) return this.known
    // Set before the past messages are added, because conversationWith reads this getter again and
    // would otherwise recurse without end.
    this.known = new Map(
      chatGroups.map((group) => [`${group.id}`, startConversation(group.members, group)]),
    )
    this.files.set(chatPictureGuid, {
      guid: chatPictureGuid,
      kind: '0',
      name: '新品样图.svg',
      type: 'image/svg+xml',
      content: Buffer.from(productPicture({ shape: 'mug', colour: '#7aa7c7' })),
    })
    for (const past of makePastMessages(Date.now())) {
      const { between, from } = past
      // A number names a group, so there is no partner; for a pair, the partner is whichever of
      // the two didn't write.
      const to = typeof between === 'number' ? undefined : between.find((code) => code !== from)
      this.keep(this.conversationWith(from, { group_id: !to && between, user_code: to }), past)
    }
    // What came last is new to those who did not write it.
    for (const { members, messages } of this.known.values()) {
      const newest = messages.at(-1)
      for (const member of members) if (member !== newest?.from) newest?.unreadBy.add(member)
    }
    return this.known
  }

  private keep(
    { messages }: Conversation,
    { from, text, time }: Pick<PastMessage, 'from' | 'text' | 'time'>,
    requestId = '',
  ) {
    // Past messages get their ids in the order they are supplied, so that order, not their time,
    // decides which is newest.
    const id = ++this.lastId
    const message: Message = {
      id,
      guid: randomUUID(),
      from,
      content: text,
      time,
      requestId,
      unreadBy: new Set(),
    }
    messages.push(message)
    return message
  }
}

/** Smileys are numbers that nobody has written. */
const wordsOf = (content: string) =>
  content.replaceAll(/\[emoji\].*?\[\/emoji\]/g, ' ').toLowerCase()

function startConversation(members: readonly string[], group?: ChatGroup): Conversation {
  return { members, messages: [], hiddenAt: new Map(), ...(group && { group }) }
}

/** A message as one user gets it. */
export function messageRecord(message: Message, { group }: Conversation, reader: string) {
  const { id, guid, from, content, time, requestId, unreadBy } = message
  return {
    id,
    send_from: from,
    message_id: id,
    group_id: group?.id ?? 0,
    guid,
    content,
    created_at: formatDateTime(time),
    is_read: from === reader ? !unreadBy.size : !unreadBy.has(reader),
    request_id: requestId || null,
  }
}

function readEnvelope(text: string) {
  const envelope = parse(text)
  checkFields(envelope, {
    message_type: 'integer',
    from_user: 'text',
    to_user: 'text?',
    send_time: 'text',
    request_id: 'text',
    payload: 'map',
  })
  const { payload, request_id, message_type } = envelope
  // The first check only proves that the payload is an object, so its fields need their own. An
  // empty message counts as missing and is refused.
  checkFields(payload, {
    message_type: 'integer',
    user_code: 'text?',
    group_id: 'integer?',
    request_id: 'text',
    message: 'text',
  })
  if (message_type !== frameKinds.save) throw noPartner()
  return { request_id, payload }
}

function parse(text: string): Record<string, unknown> {
  try {
    const value: unknown = JSON.parse(text)
    if (isMap(value)) return value
  } catch {
    // Refused below, like a JSON value of another kind.
  }
  // Reached by broken JSON as well as by valid JSON such as null or a list.
  throw new Refusal(400, { zh: '消息应为 JSON 对象', en: 'A message must be a JSON object' })
}
