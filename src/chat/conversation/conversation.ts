import { onAppEvent } from '@/core/events'
import type { JsonMap } from '@/core/json'
import { pause } from '@/core/pause'
import { currentSession } from '@/core/session'
import { equalsIgnoringCase, reasonOf } from '@/core/text'
import { uploadFile } from '@/core/transfers/uploads'
import { compressImageForUpload } from '@/core/transfers/pictures'
import { translateKey, withCaption } from '@/core/translations'
import { pickPictures, takePicture } from '@/ui/attachments'
import { sendFiles } from '@/ui/attachments/send-files'
import { PagedRows } from '@/ui/lists/paged-rows'
import type { RowKey } from '@/ui/lists/row-selection'
import { encodeEmojis } from '@/ui/mark-up/emoji'
import { showErrorToast } from '@/ui/overlay'
import { Page } from '@/ui/page'
import { contactKey, listIn, type ChatContact } from '../directory/contacts'
import { recentConversations } from '../recent/recent-conversations'
import { MissedMessagesEvent } from '../socket/message-socket'
import { SocketMessage } from '../socket/socket-message'
import { persist, times } from '../times'
import { parseHistoryMessage, SentMessage, type ChatMessage } from './chat-message'
import { outbox } from './outbox'

const pageSize = 10
/** So many are asked for at once where nobody waits for them. */
const LONG_PAGE = 100

const isUnread = ({ direction, isRead }: ChatMessage) => direction === 'received' && !isRead

/** What is said with one user or in one group, the newest first, and what the user is writing. */
export class Conversation extends Page {
  readonly list = new PagedRows<ChatMessage>({
    rowKey: ({ key }) => key,
    pageSize,
    fromEnd: true,
    query: ({ rows }) => this.pullChatHistory(rows.length ? this.lastId : 0),
  })
  private readonly session = currentSession()
  private readonly outbox = outbox()
  private readonly recent = recentConversations()
  /** The oldest message that came as history; 0 before there was any. */
  private lastId = 0
  /** Up to this one nothing is missing. Of what the user writes on another device nobody may tell this one. */
  private completeTo = 0
  private inSight = true
  private isLookingBack = false
  private readonly unseen = new Map<RowKey, ChatMessage>()
  /** How many messages the server took for unread when the user came; undefined once they are looked for. */
  private unread: number | undefined
  private readonly stops: (() => void)[]

  constructor(readonly contact: ChatContact) {
    super()
    this.unread = this.recent.countUnread(contact)
    this.place(this.outbox.openConversation(contact))
    this.stops = [
      onAppEvent(SocketMessage, (message) => this.onConversationSocketMessage(message)),
      onAppEvent(MissedMessagesEvent, () => void this.catchUp()),
    ]
  }

  /** What is being written; it stays when the user looks something up elsewhere. */
  get text() {
    return this.outbox.texts.get(contactKey(this.contact)) ?? ''
  }

  set text(text: string) {
    this.outbox.texts.set(contactKey(this.contact), text)
  }

  /** 0 when there is none; undefined as long as the server has told of none. */
  private get newestId() {
    return this.list.rows.find(({ id }) => id)?.id ?? (this.list.allLoaded ? 0 : undefined)
  }

  override close() {
    super.close()
    for (const stop of this.stops) stop()
    this.outbox.closeConversation(this.contact)
  }

  async sendTextMessage() {
    const { text } = this
    if (!text) return
    // What cannot leave stays in the input.
    if (!this.outbox.canSend) return showErrorToast(translateKey('mail.failed_to_send'))
    this.text = ''
    const sent = await this.sendChatContent(encodeEmojis(text))
    if (!sent) this.text ||= text
  }

  async pickAndSendPictures() {
    return this.sendPictures(await pickPictures(true))
  }

  async shootAndSendPicture() {
    const photos = await takePicture()
    return this.sendPictures(await Promise.all(photos.map(compressImageForUpload)))
  }

  /** Answers whether any of them has reached the server. */
  private async sendPictures(pictures: readonly File[]) {
    const uploads = await sendFiles(
      pictures,
      async (file, options) => {
        const uploaded = await uploadFile(file, 0, options)
        // Without its guid nobody could see it.
        return uploaded?.guid ? uploaded : undefined
      },
      { isFinal: true },
    )
    for (const { guid, name } of uploads) {
      // Brackets would end the picture within its name.
      await this.sendChatContent(`[image]${guid}|${name.replace(/[[\]]/g, '')}[/image]`)
    }
    return uploads.length > 0
  }

  /** Shows a message at once and answers whether it has left this device. */
  private async sendChatContent(content: string) {
    const message = this.outbox.add(this.contact, content, this.newestId)
    // Whoever has looked back sees what he says.
    this.list.isAtStart = true
    this.place([message])
    this.recent.touchConversation(this.contact, message)
    try {
      await this.outbox.send(message)
      return true
    } catch (error) {
      showErrorToast(withCaption('mail.failed_to_send', reasonOf(error)))
      return false
    }
  }

  /** A full page of what is not shown yet, unless nothing older than that id is left; 0: from the newest one on. */
  private async pullChatHistory(before: number) {
    let lastId = before
    const page: ChatMessage[] = []
    while (page.length < pageSize) {
      const older = await this.pull(lastId)
      if (!older.length) break
      if (!lastId) this.completeTo = older[0]?.id ?? 0
      page.push(...older.filter(({ key }) => !this.list.findRow(key)))
      lastId = older.at(-1)?.id ?? 0
    }
    this.lastId = lastId
    // The list puts the page behind what is there; some of that may have come over the socket meanwhile.
    const end = this.list.rows.at(-1)?.place ?? Infinity
    this.place(page.filter(({ place }) => place > end))
    // Older ones are there because the user looks back.
    if (before) void this.markMessagesRead(page)
    else this.noteRead(page)
    return page
  }

  /** The newest messages before an id, the newest first. */
  private async pull(lastId: number, { count = pageSize, signal = this.signal } = {}) {
    const { contact } = this
    const isGroup = contact.type === 'group'
    const answer = await this.session.loadData('chat/pull', {
      data: {
        message_type: isGroup ? 1 : 0,
        count,
        ...(isGroup ? { group_id: contact.id } : { user_code: contact.code }),
        last_id: lastId,
      },
      signal,
    })
    return this.parseMessages(answer).filter(({ id = 0 }) => !lastId || id < lastId)
  }

  private parseMessages(answer: JsonMap | undefined) {
    const messages = listIn(answer, 'messages')
      .flatMap((record): ChatMessage[] => {
        const message = parseHistoryMessage(record, this.session.userName)
        const own =
          message?.direction === 'sent' && this.outbox.findSent(this.contact, record, message)
        if (!own) return message ? [message] : []
        // Its receipt may have got lost.
        own.confirm(record.id, record.created_at)
        return [own]
      })
      .toSorted((a, b) => (b.id ?? 0) - (a.id ?? 0))
    // The user may have written before the history came.
    for (const row of this.list.rows) {
      if (row instanceof SentMessage) row.after ??= messages[0]?.id
    }
    return messages
  }

  private onConversationSocketMessage({ kind, from_user, payload }: SocketMessage) {
    const { contact } = this
    // It tells when the message was sent by the clock of the server, and may come after the answer to it.
    if (kind === 'mt_Save_Chat') return this.applyMessageBatch([])
    const isHere =
      contact.type === 'group'
        ? kind === 'mt_Message_ChatGroup' &&
          payload.message_type === 1 &&
          payload.group_id === contact.id
        : kind === 'mt_Message_Chat' && equalsIgnoringCase(from_user, contact.code)
    if (!isHere) return
    // Older ones come with the history.
    this.applyMessageBatch(this.parseMessages(payload).filter(({ place }) => place > this.lastId))
    void this.lookBack()
  }

  /** An answer comes here without what the user has said on another device; after several at once it is asked for once. */
  private async lookBack() {
    if (this.isLookingBack) return
    this.isLookingBack = true
    // By then the server knows what was read.
    await pause(2 * times.read)
    this.isLookingBack = false
    if (!this.closed) await this.catchUp()
  }

  /** Gets what was said and not told here. */
  private async catchUp() {
    await persist(
      async () => {
        const missed = await this.pullSince(this.completeTo)
        this.completeTo = missed[0]?.id ?? this.completeTo
        this.applyMessageBatch(missed)
      },
      () => this.closed,
    )
    if (this.list.failed && !this.closed) await this.list.retry()
  }

  private async pullSince(newest: number) {
    const missed: ChatMessage[] = []
    let page = await this.pull(0)
    while (page.length) {
      missed.push(...page)
      const lastId = page.at(-1)?.id ?? 0
      // The list itself gets the rest when it has not come to its end yet.
      if (lastId <= newest || !(newest || this.list.allLoaded)) break
      page = await this.pull(lastId)
    }
    return missed
  }

  private applyMessageBatch(messages: readonly ChatMessage[]) {
    this.place(messages)
    this.noteRead(messages)
  }

  /** What comes while the user looks elsewhere, or back at old messages, is news until he sees it. */
  setInSight(inSight: boolean) {
    this.inSight = inSight
    if (!inSight) return
    this.noteRead([...this.unseen.values()])
    this.unseen.clear()
  }

  /** What the user sees here is no news any more. */
  private noteRead(messages: readonly ChatMessage[]) {
    if (!this.inSight) {
      for (const message of messages) this.unseen.set(message.key, message)
      return
    }
    const all = [...this.list.rows, ...messages]
    const [newest] = all
    if (this.closed || !newest) return
    this.recent.touchConversation(this.contact, newest)
    // What has not arrived has the time of this device.
    const stored = all.find(({ id }) => id)
    if (stored) this.recent.noteRead(this.contact, stored)
    void this.markMessagesRead(messages)
    void this.markOlderRead(all)
  }

  /** Whoever has seen the newest messages doesn't look back through all the others only to have them count as read. */
  private async markOlderRead(seen: readonly ChatMessage[]) {
    let { lastId, unread } = this
    // Before the history has come nobody knows where the older ones begin.
    if (!lastId || unread === undefined) return
    this.unread = undefined
    // It goes on when the user has left.
    const { signal } = this.session
    let page = seen
    let found = page.filter(isUnread)
    do {
      unread -= found.length
      // Some may have come since they were counted.
      const oldest = page.findLast(({ direction }) => direction === 'received')
      if (unread <= 0 && !(oldest && isUnread(oldest))) return
      page = []
      const load = async () => void (page = await this.pull(lastId, { count: LONG_PAGE, signal }))
      await persist(load, () => signal.aborted)
      found = page.filter(isUnread)
      await this.markMessagesRead(found)
      lastId = page.at(-1)?.id ?? 0
    } while (found.length)
  }

  /** Puts each message once where it belongs. */
  private place(messages: readonly ChatMessage[]) {
    const { rows } = this.list
    for (const message of messages) {
      const index = rows.findIndex(({ place }) => place <= message.place)
      this.list.putRow(message, index < 0 ? rows.length : index)
    }
    // An own message may have come back before its receipt, and nobody knew then that it was the same one.
    const own = new Set(rows.map(({ key, id }) => (key === id ? undefined : id)))
    const single = rows.filter(({ key, id }) => key !== id || !own.has(id))
    if (single.length < rows.length) rows.splice(0, rows.length, ...single)
    // The place of an own message is known only when the server has it.
    const isMixedUp = rows.some(({ place }, index) => place > (rows[index - 1]?.place ?? Infinity))
    if (isMixedUp) rows.sort((a, b) => (a.place === b.place ? 0 : b.place - a.place))
  }

  private async markMessagesRead(messages: readonly ChatMessage[]) {
    const unread = messages.filter(isUnread)
    if (!unread.length) return
    await pause(times.read)
    const read = unread.map(({ id, message_id }) => ({
      id,
      message_id,
      message_type: 3,
      is_read: true,
    }))
    const tell = () => this.session.postForResult('message/read-status', { messages: read })
    // Else they would stay news on the user's other devices.
    await persist(tell, () => this.session.signal.aborted)
    // It may have been asked for just before.
    void this.recent.follow()
  }
}
