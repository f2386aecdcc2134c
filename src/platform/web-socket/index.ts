import {
  checkedHeaders,
  HttpConnection,
  HttpError,
  joinBytes,
  readAddress,
  requestHead,
} from '@/platform/http/connection'
import { toBase64 } from '@/platform/streams/base64'

export interface SocketConnection {
  send(text: string): Promise<void>
  close(): void
  onMessage: (text: string) => void
  /** Called once, whoever closed; 1006 when the connection broke. */
  onClose: (code: number) => void
}

/** The server has answered the opening with another status than that of a web socket. */
export class SocketRefused extends HttpError {
  constructor(readonly status: number) {
    super('malformed', `refused with ${status}`)
  }
}

const CONTINUATION = 0
const TEXT = 1
const BINARY = 2
const CLOSE = 8
const PING = 9
const PONG = 10
const KINDS = [CONTINUATION, TEXT, BINARY, CLOSE, PING, PONG]

/** Milliseconds until a server must have answered the opening. */
const OPEN_TIMEOUT = 15_000

/** Opens a web socket, with request headers that a page's own ones can't send. */
export async function openWebSocket({
  url,
  headers,
  signal,
  pingInterval = 5000,
}: {
  url: string
  headers?: Record<string, string>
  /** Ends the opening, and the open connection too. */
  signal?: AbortSignal
  /** Milliseconds; a server that hasn't answered a ping by the next one is gone. */
  pingInterval?: number
}): Promise<SocketConnection> {
  const address = readAddress(url)
  const key = toBase64(crypto.getRandomValues(new Uint8Array(16)))
  const fields = checkedHeaders(headers)
  fields.set('connection', 'Upgrade')
  fields.set('upgrade', 'websocket')
  fields.set('sec-websocket-version', '13')
  fields.set('sec-websocket-key', key)
  const head = requestHead('GET', address, fields)

  // Whoever waits for a socket has better tried again by then: the network may be another one.
  const timeouts = { connectTimeout: OPEN_TIMEOUT, receiveTimeout: OPEN_TIMEOUT }
  const connection = await HttpConnection.open(address, { signal, ...timeouts })
  try {
    await connection.write(head)
    const answer = await connection.readHead()
    if (answer.status !== 101) throw new SocketRefused(answer.status)
    if (answer.headers.get('sec-websocket-accept') !== (await acceptance(key))) {
      throw new HttpError('malformed', 'not a web socket')
    }
    return new WebSocketConnection(connection, pingInterval)
  } catch (error) {
    connection.close()
    throw error
  }
}

/** What only a server that knows web sockets answers to `key`. */
async function acceptance(key: string) {
  const bytes = new TextEncoder().encode(`${key}258EAFA5-E914-47DA-95CA-C5AB0DC85B11`)
  return toBase64(new Uint8Array(await crypto.subtle.digest('SHA-1', bytes)))
}

class WebSocketConnection implements SocketConnection {
  onMessage = (_text: string) => {}
  onClose = (_code: number) => {}
  private sending: Promise<void> = Promise.resolve()
  private silent = false
  private closing = false

  constructor(
    private connection: HttpConnection,
    pingInterval: number,
  ) {
    // From here on the pings find out whether the server is still there.
    connection.receiveTimeout = 0
    const pings = setInterval(() => this.ping(), pingInterval)
    // Later, so that whoever opens the socket can set the two handlers first.
    setTimeout(async () => {
      const code = await this.receive().catch(() => 1006)
      clearInterval(pings)
      connection.close()
      this.onClose(code)
    })
  }

  async send(text: string) {
    if (this.closing) throw new HttpError('connection', 'the web socket is closed')
    await this.sendFrame(TEXT, new TextEncoder().encode(text))
  }

  close() {
    this.answer(CLOSE, Uint8Array.of(1000 >> 8, 1000 & 255))
    this.closing = true
  }

  private ping() {
    if (this.silent) return this.connection.close()
    // It may have to wait for a long message before it.
    void this.sending.then(() => (this.silent = true))
    this.answer(PING)
  }

  /** Sends a frame for which nobody waits. */
  private answer(kind: number, content = new Uint8Array()) {
    if (!this.closing) this.sendFrame(kind, content).catch(() => {})
  }

  /** Frames go one after another; after a broken one the server could read no other. */
  private sendFrame(kind: number, content: Uint8Array) {
    const sent = this.sending.then(() => this.connection.write(maskedFrame(kind, content)))
    this.sending = sent.catch(() => this.connection.close())
    return sent
  }

  /** Hands on the messages until the socket closes; answers the code with which it does. */
  private async receive(): Promise<number> {
    let message: Uint8Array[] = []
    let messageKind = TEXT
    for (;;) {
      const { kind, last, content } = await this.readFrame()
      if (kind === CLOSE) {
        this.answer(CLOSE, content)
        await this.sending
        return content.length ? toNumber(content.subarray(0, 2)) : 1005
      }
      if (kind === PING) this.answer(PONG, content)
      if (kind >= CLOSE) continue

      if ((kind === CONTINUATION) !== message.length > 0) throw new HttpError('malformed')
      if (kind !== CONTINUATION) messageKind = kind
      message.push(content)
      if (!last) continue
      if (messageKind === TEXT && !this.closing) {
        const text = new TextDecoder('utf-8', { fatal: true }).decode(joinBytes(message))
        // On its own: a fault of the handler must not end the connection.
        queueMicrotask(() => this.onMessage(text))
      }
      message = []
    }
  }

  private async readFrame() {
    const [first = 0, second = 0] = await this.read(2)
    const kind = first & 15
    // Flags that nobody agreed on, a mask, which only clients use, or an unknown kind.
    if (first & 0x70 || second & 0x80 || !KINDS.includes(kind)) {
      throw new HttpError('malformed')
    }
    let length = second
    if (second === 126) length = toNumber(await this.read(2))
    if (second === 127) length = toNumber(await this.read(8))
    return { kind, last: first >= 0x80, content: await this.read(length) }
  }

  private async read(count: number) {
    const pieces = []
    for await (const piece of this.connection.pieces(count)) {
      this.silent = false
      pieces.push(piece)
    }
    return joinBytes(pieces)
  }
}

function toNumber(bytes: Uint8Array) {
  return bytes.reduce((number, byte) => number * 256 + byte, 0)
}

function maskedFrame(kind: number, content: Uint8Array) {
  const mask = crypto.getRandomValues(new Uint8Array(4))
  return joinBytes([
    Uint8Array.of(0x80 | kind, ...sizeField(content.length)),
    mask,
    content.map((byte, i) => byte ^ (mask[i % 4] ?? 0)),
  ])
}

/** The size with the flag of a masked frame: in one byte, or marked and in two or eight more. */
function sizeField(size: number) {
  if (size < 126) return [0x80 | size]
  const places = size < 65_536 ? [1, 0] : [7, 6, 5, 4, 3, 2, 1, 0]
  const mark = places.length === 2 ? 126 : 127
  return [0x80 | mark, ...places.map((place) => Math.floor(size / 256 ** place) % 256)]
}
