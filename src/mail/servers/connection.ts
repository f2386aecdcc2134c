import { debugLog } from '@/core/log'
import { translateKey } from '@/core/translations'
import { joinBytes } from '@/platform/http/connection'
import { preferences } from '@/platform/preferences'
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

/**
 * "unconfirmed": a mail is on its way, and the server didn't say whether it took it. "unprotected": the connection was
 * encrypted before, and now can't be.
 */
type MailServerFailure = StreamFailure | 'refused' | 'unconfirmed' | 'unprotected'

const messageKeys: Partial<Record<MailServerFailure, string>> = {
  timeout: 'common.request_receive_timeout',
  unreachable: 'common.request_error',
  certificate: 'common.request_certificate',
  closed: 'mail.connection_lost',
  unconfirmed: 'mail.send_unconfirmed',
  unprotected: 'mail.connection_unprotected',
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

/** What a server can be asked, in the words of its protocol. */
interface MailClient {
  abilities(): Promise<string[]>
  ask(command: string): Promise<unknown>
}

/**
 * How a connection that begins open goes on. "required": encrypted or not at all, as somebody in between could withhold
 * what the server has offered before.
 */
type Upgrade = 'none' | 'offered' | 'required'

/** Opens a connection and does the first steps of the conversation; where one fails, the connection ends. */
export async function openMailServer<Client>(
  login: MailServerLogin,
  options: MailServerOptions,
  greet: (connection: MailConnection) => Promise<Client>,
): Promise<Client> {
  if (login.tls) return converse(login, options, greet, 'none')
  const mark = markOf(login)
  const wasEncrypted = await preferences.get(mark).catch(debugLog)
  try {
    return await converse(login, options, greet, wasEncrypted ? 'required' : 'offered')
  } catch (error) {
    const isRefused = error instanceof MailServerError && error.kind === 'certificate'
    if (!isRefused) throw error
    if (wasEncrypted) throw new MailServerError('unprotected')
    // Companies' own servers often have no certificate for their name; this account never asked for one.
    return converse(login, options, greet, 'none')
  }
}

/** Under it the device remembers that it has spoken to this server in secret for this account. */
const markOf = ({ host, port, userName }: MailServerLogin) =>
  ['mail_encrypted', `${host}:${port}`, userName].join('|').toLowerCase()

async function converse<Client>(
  login: MailServerLogin,
  { signal, timeout = TIMEOUT }: MailServerOptions,
  greet: (connection: MailConnection) => Promise<Client>,
  upgrade: Upgrade,
): Promise<Client> {
  const { host, port, tls } = login
  const stream = await openStream({ host, port, tls, timeout, signal }).catch((error: unknown) => {
    throw toMailServerError(error)
  })
  const connection = new MailConnection(stream, login, upgrade, timeout, signal)
  try {
    return await greet(connection)
  } catch (error) {
    connection.close()
    throw error
  }
}

/** A conversation in lines of text, with bytes in between, as all mail servers lead it. */
export class MailConnection {
  /** Read from the stream, but not yet by anybody here. */
  private arrived = new Uint8Array()
  private endedBy: StreamFailure | undefined
  private readonly cancel = () => this.end('closed')

  constructor(
    private readonly stream: ByteStream,
    private readonly login: MailServerLogin,
    private readonly upgrade: Upgrade,
    /** Milliseconds: the longest silence of the server. */
    public timeout: number,
    private readonly signal?: AbortSignal,
  ) {
    signal?.addEventListener('abort', this.cancel)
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

  /** Sends one line; the answer tells whether it got there. What was typed can't smuggle in a second one. */
  send(line: string) {
    if (/[\r\n\0]/.test(line)) throw new MailServerError('refused')
    this.write(new TextEncoder().encode(`${line}\r\n`)).catch(() => {})
  }

  async write(bytes: Uint8Array) {
    await this.limited(this.stream.write(bytes))
  }

  /** Goes on encrypted if that is wanted and the server offers it as `command`; answers what it can do. */
  async secure(client: MailClient, command: string) {
    const { login, upgrade } = this
    const abilities = await client.abilities()
    const isOffered = abilities.includes(command)
    if (upgrade === 'required' && !isOffered) throw new MailServerError('unprotected')
    if (upgrade === 'none' || !isOffered) return abilities
    await client.ask(command)
    // Whoever sits in between could have sent ahead what seems to come encrypted.
    this.arrived = new Uint8Array()
    await this.limited(this.stream.startTls(login.host))
    await preferences.set(markOf(login), 'true').catch(debugLog)
    return client.abilities()
  }

  /** From now on a cancel comes too late. */
  ignoreCancel() {
    this.signal?.removeEventListener('abort', this.cancel)
  }

  close() {
    this.end('closed')
  }

  /** Ends the conversation with the server's goodbye, for which nobody waits long. */
  async quit(command: string) {
    this.timeout = 1000
    this.send(command)
    await this.line().catch(() => {})
    this.close()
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
