import { markRaw } from 'vue'
import { parseDateTimeValue } from '@/core/dates'
import { onAppEvent } from '@/core/events'
import { inTurn } from '@/core/in-turn'
import { isTrue, textOf, type JsonMap } from '@/core/json'
import { pause } from '@/core/pause'
import { perSession, type UserSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import { PagedRows } from '@/ui/lists/paged-rows'
import type { SwipeAction } from '@/ui/lists/swipe-row'
import { showFailure } from '@/ui/overlay'
import { pages } from '@/ui/page-stack/pages'
import { contactKey, listIn, type ChatContact } from '../directory/contacts'
import { chatDirectory, type ChatDirectory } from '../directory/directory'
import { MissedMessagesEvent } from '../socket/message-socket'
import { SocketMessage } from '../socket/socket-message'
import { persist, times } from '../times'

interface ChatConversation {
  contact: ChatContact
  /** What was said last. */
  content: string
  time: Date | undefined
  /** The latest message is still unread. */
  latest_unread: boolean
  unread_count: number
}

type Mark = 'hidden' | 'read' | 'unread'

/** What of a message its conversation shows in the list. */
interface SaidText {
  content: string
  sentAt?: Date | undefined
}

/** An own message, too: a list that was on its way when the server got it doesn't know it. */
const news: readonly SocketMessage['kind'][] = [
  'mt_Message_Chat',
  'mt_Message_ChatGroup',
  'mt_Save_Chat',
]

/** The conversations in which something was said, the newest first. */
class RecentConversations {
  readonly list = new PagedRows<ChatConversation>({
    rowKey: ({ contact }) => contactKey(contact),
    pageSize: Infinity,
    query: () => {
      this.marks.clear()
      return this.loadMarked()
    },
    open: ({ contact }) => openConversation(contact),
    rowActions: (conversation) => this.actionsOf(conversation),
  })
  private following = false
  /** Those begun so far; the newest one makes all before it needless. */
  private reloads = 0
  /** What the user has only marked here; it holds until more is said there, or he refreshes the list. */
  private readonly marks = new Map<string, Mark>()

  /**
   * The newest message that the user has seen, by contact, and how many the server still takes for unread up to it: of
   * those that he has missed it hears one page after the other.
   */
  private readonly seen = new Map<string, { newest: SaidText; left: number }>()

  constructor(
    private readonly session: UserSession,
    private readonly directory: ChatDirectory,
  ) {
    const stops = [
      onAppEvent(MissedMessagesEvent, () => this.follow()),
      onAppEvent(SocketMessage, ({ kind }) => {
        if (news.includes(kind)) void this.follow()
      }),
    ]
    session.signal.addEventListener('abort', () => stops.forEach((stop) => stop()))
  }

  get totalUnreadCount() {
    return this.list.rows.reduce((sum, { unread_count }) => sum + unread_count, 0)
  }

  /** As the server counts them: it may not have heard yet of all that was read. */
  countUnread(contact: ChatContact) {
    const key = contactKey(contact)
    return (this.list.findRow(key)?.unread_count ?? 0) + (this.seen.get(key)?.left ?? 0)
  }

  /** After the user has written or read: the conversation has nothing unread any more. */
  touchConversation(contact: ChatContact, { content, sentAt }: SaidText) {
    const key = contactKey(contact)
    const { rows } = this.list
    const known = rows.find((row) => contactKey(row.contact) === key)
    const touched: ChatConversation = {
      contact,
      content,
      time: sentAt ?? known?.time,
      latest_unread: false,
      unread_count: 0,
    }
    this.marks.delete(markKey(touched))
    const others = rows.filter((row) => row !== known)
    const timeOf = ({ time }: ChatConversation) => time?.getTime() ?? 0
    const all = [touched, ...others]
    // A new one stands first, however long ago it was that something was said.
    if (known) all.sort((a, b) => timeOf(b) - timeOf(a))
    rows.splice(0, rows.length, ...all)
  }

  /** Whoever sees the newest messages of a conversation has nothing unread in it, until more is said there. */
  noteRead(contact: ChatContact, newest: SaidText) {
    const key = contactKey(contact)
    this.seen.set(key, { newest, left: this.seen.get(key)?.left ?? 0 })
  }

  private isRead(contact: ChatContact, { content, sentAt }: SaidText) {
    const seen = this.seen.get(contactKey(contact))?.newest
    // Several may be said within a second, and the server tells no smaller part of the time.
    return !!seen?.sentAt && !!sentAt && sentAt <= seen.sentAt && content === seen.content
  }

  /** How many of those that the server takes for unread are news. */
  private countNews(contact: ChatContact, unread: number, isRead: boolean) {
    const seen = this.seen.get(contactKey(contact))
    if (!seen) return unread
    if (isRead) seen.left = unread
    // He has read them on another device.
    else if (unread <= seen.left) seen.left = 0
    return unread - seen.left
  }

  private async loadRecentChatContacts() {
    await this.directory.loadChatDirectory()
    const entries = listIn(await this.session.loadData('chat/recently'), 'contacts')
    await this.directory.getToKnow(entries)
    return entries.flatMap((entry) => this.parseChatConversation(entry))
  }

  private parseChatConversation(entry: JsonMap): ChatConversation[] {
    const contact = this.directory.findConversationContact(entry)
    if (!contact) return []
    const content = textOf(entry.latest_message)
    const time = parseDateTimeValue(entry.latest_message_time)
    const isRead = this.isRead(contact, { content, sentAt: time })
    const unread = Number(entry.unread_count ?? 0)
    return [
      {
        contact,
        content,
        time,
        latest_unread: !isRead && isTrue(entry.latest_message_unread ?? unread > 0),
        unread_count: this.countNews(contact, unread, isRead),
      },
    ]
  }

  /** Shows what was written since; of several messages at once the server is asked once. */
  async follow() {
    if (this.following) return
    this.following = true
    // An open conversation first tells the server what was read.
    await pause(2 * times.read)
    this.following = false
    const reloads = (this.reloads += 1)
    await persist(this.reload, () => reloads < this.reloads || this.session.ended)
  }

  private readonly reload = inTurn(async () => {
    this.list.replaceAll(await this.loadMarked())
  })

  private async loadMarked() {
    const conversations = await this.loadRecentChatContacts()
    return conversations.flatMap((conversation) => this.asMarked(conversation))
  }

  private asMarked(conversation: ChatConversation): ChatConversation[] {
    // Without a time nobody knows whether more was said.
    const mark = conversation.time && this.marks.get(markKey(conversation))
    return mark ? withMark(conversation, mark) : [conversation]
  }

  /** A list that is on its way may still hold it as it was. */
  private mark(conversation: ChatConversation, mark: Mark) {
    this.marks.set(markKey(conversation), mark)
    const { rows } = this.list
    const key = contactKey(conversation.contact)
    const place = rows.findIndex(({ contact }) => contactKey(contact) === key)
    if (place >= 0) rows.splice(place, 1, ...withMark(conversation, mark))
  }

  private actionsOf(conversation: ChatConversation): SwipeAction[] {
    const { latest_unread } = conversation
    return [
      {
        title: translateKey('public.delete'),
        dangerous: true,
        confirmText: translateKey('public.confirm_deletion'),
        action: () => this.deleteRecentConversation(conversation),
      },
      {
        title: translateKey('chat.do_not_show'),
        colour: 'orange',
        confirmText: translateKey('chat.dont_show_this_chat'),
        action: () => this.mark(conversation, 'hidden'),
      },
      {
        title: translateKey(latest_unread ? 'chat.mark_as_read' : 'chat.mark_as_unread'),
        colour: 'blue',
        action: () => this.mark(conversation, latest_unread ? 'read' : 'unread'),
      },
    ]
  }

  private async deleteRecentConversation(conversation: ChatConversation) {
    const { contact } = conversation
    const data = contact.type === 'group' ? { group_id: contact.id } : { code: contact.code }
    try {
      await this.session.writeData('chat/recently-delete', { data })
      this.mark(conversation, 'hidden')
    } catch (error) {
      showFailure(error)
    }
  }
}

const withMark = (conversation: ChatConversation, mark: Mark): ChatConversation[] =>
  mark === 'hidden' ? [] : [{ ...conversation, latest_unread: mark === 'unread' }]

const markKey = ({ contact, time }: ChatConversation) => `${contactKey(contact)} ${Number(time)}`

export const recentConversations = perSession((session) =>
  markRaw(new RecentConversations(session, chatDirectory(session))),
)

export function openConversation(contact: ChatContact) {
  return pages.push('/chat/conversation', contact)
}
