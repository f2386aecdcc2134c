import { watch } from 'vue'
import { fireAppEvent } from '@/core/events'
import { debugLog } from '@/core/log'
import { pause } from '@/core/pause'
import { buildServerBaseUrl, toRequestError } from '@/core/requests'
import { perSession, type UserSession } from '@/core/session'
import { HttpError } from '@/platform/http'
import { openWebSocket, SocketRefused, type SocketConnection } from '@/platform/web-socket'
import { showErrorToast } from '@/ui/overlay'
import { times } from '../times'
import { parseSocketMessage } from './socket-message'

/** Something may have been said that nobody heard here: the connection is new, or the app has slept. */
export class MissedMessagesEvent {}

/** The user's one connection over which the server tells what happens; each message is fired as an app event. */
export class MessageSocketService {
  channel: SocketConnection | undefined
  private running = false
  private endChannel = () => {}

  constructor(private readonly session: UserSession) {}

  get isOpen() {
    return !!this.channel
  }

  /** Connects, and connects again whenever the connection ends, until the user signs out. */
  async connectMessageSocket() {
    if (this.running) return
    this.running = true
    while (!this.session.ended) {
      try {
        await this.stayConnected()
        debugLog('ws channel closed')
      } catch (error) {
        debugLog('ws error ', error)
      }
      await pause(times.reconnect)
    }
  }

  /** Ends when there is a connection, or none has come back in time. */
  async awaitChannel() {
    const end = Date.now() + times.connection
    while (!this.channel && !this.session.ended && Date.now() < end) await pause(50)
  }

  async send(text: string) {
    try {
      if (!this.channel) throw new HttpError('connection')
      await this.channel.send(text)
    } catch (error) {
      throw toRequestError(error)
    }
  }

  /** For a connection over which nothing comes any more; a new one follows. */
  closeChannel() {
    this.channel?.close()
    this.endChannel()
  }

  private async stayConnected() {
    const channel = await this.open()
    if (!channel) return
    const ended = new Promise<void>((resolve) => {
      channel.onClose = () => resolve()
      this.endChannel = resolve
    })
    channel.onMessage = (text) => this.receive(text)
    this.channel = channel
    // Signed out in another page of the browser, nobody writes here in the user's name.
    const stopWatch = watch(
      () => !this.session.token,
      () => this.closeChannel(),
    )
    fireAppEvent(new MissedMessagesEvent())
    await ended
    stopWatch()
    this.channel = undefined
  }

  private async open() {
    const { session } = this
    const url = buildMessageSocketAddress(session)
    if (!url || !session.token) return undefined
    await session.refreshTokenIfNeeded()
    debugLog('ws connecting...: ', url)
    const { token, signal } = session
    try {
      return await openWebSocket({ url, headers: { token }, signal })
    } catch (error) {
      // The server's clock may be ahead, or it has started anew: with the next attempt goes a new token.
      if (error instanceof SocketRefused && mayMeanToken(error.status)) {
        await session.replaceToken(token, error.status, { background: true })
      }
      throw error
    }
  }

  private receive(text: string) {
    const message = parseSocketMessage(text)
    if (!message) return
    if (message.err_code === 0 || !message.concernsChat) fireAppEvent(message)
    else showErrorToast(message.err_msg)
  }
}

export const messageSocket = perSession((session) => new MessageSocketService(session))

/** Rather than that the server is out of order, or knows no such connection. */
const mayMeanToken = (status: number) => status >= 400 && status < 500 && status !== 404

/** Nothing without a server, and for an address that is none of the web. */
function buildMessageSocketAddress({ server }: Pick<UserSession, 'server'>) {
  const [, secure, rest] = /^http(s?)(:.*)/i.exec(server ? buildServerBaseUrl(server) : '') ?? []
  return rest && `ws${secure}${rest}/app/v1/ws/message`
}
