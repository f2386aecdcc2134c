import { translateKey } from '@/core/translations'
import { joinBytes } from '@/platform/http/connection'
import { openStream, StreamError, type ByteStream, type StreamFailure } from '@/platform/streams'

/** Where a mailbox is, and who opens it. */
export interface MailServerLogin {
  host: string
  port: number
  /** Encrypted from the first byte; else from the moment on when the server offers it. */
  tls: boolean
  userName: string
  password: string
}

export interface MailServerOptions {
  signal?: AbortSignal
  /** Milliseconds. */
  timeout?: number
}

/** "unconfirmed": a mail is on its way, and the server didn't say whether it took it. */
type MailServerFailure = StreamFailure | 'refused' | 'unconfirmed'

const messageKeys: Partial<Record<MailServerFailure, string>> = {
  timeout: 'common.request_receive_timeout',
  unreachable: 'common.request_error',
  certificate: 'common.request_certificate',
  closed: 'mail.connection_lost',
  unconfirmed: 'mail.send_unconfirmed',
}

/** What a mail server refused, with its own words, or how it got lost. */
export class MailServerError extends Error {
  override name = 'MailServerError'

  constructor(
    readonly kind: MailServerFailure,
    words = '',
  ) {
    super(words || translateKey(messageKeys[kind] ?? 'common.request_exception'))
  }
}

const TIMEOUT = 60_000

/** A conversation in lines of text, with bytes in between, as all mail servers lead it. */
export class MailConnection {
  /** Read from the stream, but not yet by anybody here. */
  private arrived = new Uint8Array()
  private endedBy: StreamFailure | undefined
  private readonly cancel = () => this.end('closed')

  private constructor(
    private readonly stream: ByteStream,
    private readonly host: string,
    /** Milliseconds: the longest silence of the server. */
    public timeout: number,
    private readonly signal?: AbortSignal,
  ) {
    signal?.addEventListener('abort', this.cancel)
  }

  static async open(
    { host, port, tls }: MailServerLogin,
    { signal, timeout = TIMEOUT }: MailServerOptions,
  ) {
    try {
      const stream = await openStream({ host, port, tls, timeout, signal })
      return new MailConnection(stream, host, timeout, signal)
    } catch (error) {
      throw toMailServerError(error)
    }
  }

  /** A line without its end. */
  async line(): Promise<string> {
    return new TextDecoder().decode(await this.lineBytes()).replace(/\r?\n$/, '')
  }

  /** A line with its end. */
  async lineBytes(): Promise<Uint8Array<ArrayBuffer>> {
    const pieces = []
    for (;;) {
      const end = this.arrived.indexOf(10) + 1
      pieces.push(this.cut(end || this.arrived.length))
      if (end) return pieces.length === 1 && pieces[0] ? pieces[0] : joinBytes(pieces)
      await this.receive()
    }
  }

  async bytes(count: number): Promise<Uint8Array<ArrayBuffer>> {
    const pieces = []
    for (let left = count; left > 0;) {
      if (!this.arrived.length) await this.receive()
      const piece = this.cut(left)
      pieces.push(piece)
      left -= piece.length
    }
    return joinBytes(pieces)
  }

  /** Sends one line. What was typed or received can't smuggle in a second one. */
  async send(line: string) {
    if (/[\r\n\0]/.test(line)) throw new MailServerError('refused')
    await this.write(new TextEncoder().encode(`${line}\r\n`))
  }

  async write(bytes: Uint8Array) {
    await this.limited(this.stream.write(bytes))
  }

  async startTls() {
    // Whoever sits in between could have sent ahead what seems to come encrypted.
    this.arrived = new Uint8Array()
    await this.limited(this.stream.startTls(this.host))
  }

  /** From now on a cancel comes too late. */
  ignoreCancel() {
    this.signal?.removeEventListener('abort', this.cancel)
  }

  close() {
    this.end('closed')
  }

  private cut(count: number) {
    const bytes = this.arrived.subarray(0, count)
    this.arrived = this.arrived.subarray(count)
    return bytes
  }

  private async receive() {
    const bytes = await this.limited(this.stream.read())
    if (!bytes) throw new MailServerError('closed')
    this.arrived = bytes
  }

  private async limited<T>(step: Promise<T>): Promise<T> {
    const timer = setTimeout(() => this.end('timeout'), this.timeout)
    try {
      return await step
    } catch (error) {
      throw this.endedBy ? new MailServerError(this.endedBy) : toMailServerError(error)
    } finally {
      clearTimeout(timer)
    }
  }

  private end(reason: StreamFailure) {
    this.endedBy ??= reason
    this.ignoreCancel()
    this.stream.close()
  }
}

/** Does the first steps of a conversation; where one fails, the connection ends. */
export async function greet<Client>(connection: MailConnection, steps: () => Promise<Client>) {
  try {
    return await steps()
  } catch (error) {
    connection.close()
    throw error
  }
}

export function encodeBase64(text: string) {
  return btoa(String.fromCharCode(...new TextEncoder().encode(text)))
}

/** The answer to a server that takes name and password in one. */
export function plainCredentials({ userName, password }: MailServerLogin) {
  return encodeBase64(`\0${userName}\0${password}`)
}

function toMailServerError(error: unknown) {
  if (!(error instanceof StreamError)) return error
  return new MailServerError(error.kind)
}
