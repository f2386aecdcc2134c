import { markRaw, reactive } from 'vue'
import { onAppEvent } from '@/core/events'
import { textOf, type JsonMap } from '@/core/json'
import { pause } from '@/core/pause'
import { perSession, type UserSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import { showErrorToast } from '@/ui/overlay'
import { contactKey, contactName, type ChatContact } from '../directory/contacts'
import { messageSocket, type MessageSocketService } from '../socket/message-socket'
import { encodeChatEnvelopeJson, SocketMessage } from '../socket/socket-message'
import { times } from '../times'
import { SentMessage, type ChatMessage } from './chat-message'

/** What the user is writing, and the messages on their way. They outlive their page, so that none gets lost. */
class Outbox {
  /** What he has typed, by contact. */
  readonly texts = reactive(new Map<string, string>())
  private readonly messages = new Map<string, SentMessage>()
  /** The conversations that the user looks at. */
  private readonly shown = new Set<string>()

  constructor(
    private readonly session: UserSession,
    private readonly socket: MessageSocketService,
  ) {
    const stop = onAppEvent(SocketMessage, ({ kind, payload }) => {
      if (kind !== 'mt_Save_Chat') return
      this.messages.get(textOf(payload.request_id))?.confirm(payload.id, payload.sent_at)
    })
    session.signal.addEventListener('abort', stop)
    session.signOutListeners.add(() => this.finish())
  }

  /** Before the user signs out, what is on its way has arrived, or he is told that it has not. */
  private async finish() {
    const isSending = ({ sendStatus }: SentMessage) => sendStatus === 'Sending'
    while ([...this.messages.values()].some(isSending)) await pause(50)
  }

  /** Whether something would be lost with the app: nobody else has it yet. */
  get holdsUnsent() {
    const isWritten = [...this.texts.values()].some((text) => text.trim())
    return (
      isWritten || [...this.messages.values()].some(({ sendStatus }) => sendStatus !== 'Success')
    )
  }

  get canSend() {
    return this.socket.isOpen
  }

  /** The message that a record of the history stems from. Not every record names the request that it came with. */
  findSent(contact: ChatContact, { request_id }: JsonMap, { id = 0, content }: ChatMessage) {
    const sent = this.messagesTo(contact)
    const known = this.messages.get(textOf(request_id)) ?? sent.find((message) => message.id === id)
    if (known || request_id) return known
    const isNewer = ({ after }: SentMessage) => after !== undefined && id > after
    // Who says something once more has the newer one arrive.
    return sent.findLast(
      (message) => !message.id && message.content === content && isNewer(message),
    )
  }

  add(contact: ChatContact, content: string, after: number | undefined) {
    const message = new SentMessage(contact, content, this.session.userName, after)
    this.messages.set(message.requestId, message)
    return message
  }

  /** Ends when the message has left this device; the server's receipt comes later. */
  async send(message: SentMessage) {
    const { contact, requestId, content } = message
    // It may have ended while the user chose a picture, or with the network that the picture waited for.
    await this.socket.awaitChannel()
    void this.markMessageFailedAfterTimeout(message)
    const frame = encodeChatEnvelopeJson({
      from_user: message.send_from,
      to: contact.type === 'group' ? { group_id: contact.id } : { user_code: contact.code },
      request_id: requestId,
      message: content,
    })
    await this.socket.send(frame)
  }

  /** Answers what has not reached the server yet; the page shows it, so the user needs no other word. */
  openConversation(contact: ChatContact) {
    this.shown.add(contactKey(contact))
    return this.messagesTo(contact).filter(({ id }) => !id)
  }

  /** What has failed was seen. */
  closeConversation(contact: ChatContact) {
    this.shown.delete(contactKey(contact))
    for (const { sendStatus, requestId } of this.messagesTo(contact)) {
      if (sendStatus === 'Failed') this.messages.delete(requestId)
    }
  }

  private messagesTo(contact: ChatContact) {
    const key = contactKey(contact)
    return [...this.messages.values()].filter((message) => contactKey(message.contact) === key)
  }

  private async markMessageFailedAfterTimeout(message: SentMessage) {
    const { channel } = this.socket
    await pause(times.receipt)
    if (message.sendStatus !== 'Sending' || this.session.ended) return
    message.sendStatus = 'Failed'
    // There may be a new connection by now.
    if (channel && channel === this.socket.channel) this.socket.closeChannel()
    if (this.shown.has(contactKey(message.contact))) return
    showErrorToast(`${contactName(message.contact)}: ${translateKey('mail.failed_to_send')}!`)
  }
}

export const outbox = perSession((session) => markRaw(new Outbox(session, messageSocket(session))))
