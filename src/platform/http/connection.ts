import { openStream, StreamError, type ByteStream } from '@/platform/streams'

export type HttpFailure =
  | 'connection'
  | 'certificate'
  | 'connect_timeout'
  | 'send_timeout'
  | 'receive_timeout'
  | 'cancelled'
  | 'malformed'

export class HttpError extends Error {
  override name = 'HttpError'
  /** Whether the request was on its way by then. */
  isSent = false

  constructor(
    readonly kind: HttpFailure,
    message: string = kind,
  ) {
    super(message)
  }
}

export interface ConnectionOptions {
  /** Milliseconds until the connection must stand; 60 seconds unless told, like the two others. */
  connectTimeout?: number
  /** The longest silence while the request is sent. */
  sendTimeout?: number
  /** The longest silence while the answer is awaited or read. */
  receiveTimeout?: number
  signal?: AbortSignal
}

const DEFAULT_TIMEOUT = 60_000
const LONGEST_LINE = 65_536

/** A connection that speaks HTTP: it is read by line or by count, and nobody waits on it for ever. */
export class HttpConnection {
  /** 0: the server may be silent for ever. */
  receiveTimeout = DEFAULT_TIMEOUT
  private arrived = new Uint8Array()
  private coming: ReturnType<ByteStream['read']> | undefined
  private options: ConnectionOptions = {}

  private constructor(private stream: ByteStream) {}

  static async open(url: URL, options: ConnectionOptions) {
    const { connectTimeout: timeout = DEFAULT_TIMEOUT, signal } = options
    const tls = url.protocol === 'https:' || url.protocol === 'wss:'
    const host = url.hostname.replace(/^\[|\]$/g, '')
    const port = Number(url.port) || (tls ? 443 : 80)
    const opening = openStream({ host, port, tls, timeout, signal })
    const connection = new HttpConnection(await settled(opening, 'connect_timeout', { signal }))
    connection.serve(options)
    return connection
  }

  /** From now on the time limits and the signal of this request hold. */
  serve(options: ConnectionOptions) {
    this.options = options
    this.receiveTimeout = options.receiveTimeout ?? DEFAULT_TIMEOUT
  }

  /** Whether the server has said more than anybody has read. */
  get hasRest() {
    return this.arrived.length > 0
  }

  write(bytes: Uint8Array) {
    const { sendTimeout: timeout = DEFAULT_TIMEOUT, signal } = this.options
    return settled(this.stream.write(bytes), 'send_timeout', { timeout, signal })
  }

  /** Waits, however long, until the server says something or hangs up. */
  async listen() {
    this.coming ??= this.stream.read()
    await this.coming.catch(() => {})
  }

  /** The next bytes as they come, at most `limit`; nothing at the end. */
  async some(limit: number) {
    if (!this.arrived.length) {
      const next = this.coming ?? this.stream.read()
      this.coming = undefined
      const limits = { timeout: this.receiveTimeout, signal: this.options.signal }
      const bytes = await settled(next, 'receive_timeout', limits)
      if (!bytes) return undefined
      this.arrived = bytes
    }
    const bytes = this.arrived.subarray(0, limit)
    this.arrived = this.arrived.subarray(limit)
    return bytes
  }

  /** Exactly `count` bytes in the pieces in which they come; Infinity: all until the end. */
  async *pieces(count: number) {
    for (let left = count; left > 0;) {
      const piece = await this.some(left)
      if (!piece && count === Infinity) return
      if (!piece) throw brokenOff()
      left -= piece.length
      yield piece
    }
  }

  async line() {
    let line = ''
    while (!line.endsWith('\n')) {
      const byte = await this.some(1)
      if (!byte) throw brokenOff()
      if (line.length === LONGEST_LINE) throw new HttpError('malformed', 'endless line')
      line += String.fromCharCode(...byte)
    }
    return line.trimEnd()
  }

  async readHead() {
    const [, version, status] = /^HTTP\/1\.(\d) (\d{3})\b/.exec(await this.line()) ?? []
    if (!status) throw new HttpError('malformed', 'not an HTTP answer')
    const headers: [string, string][] = []
    for (let line = await this.line(); line; line = await this.line()) {
      const colon = line.indexOf(':')
      headers.push([line.slice(0, colon), line.slice(colon + 1)])
    }
    return { version: Number(version), status: Number(status), headers: checkedHeaders(headers) }
  }

  close() {
    this.stream.close()
  }
}

/** Puts received pieces together, copying each of them once. */
export function joinBytes(pieces: Uint8Array[]): Uint8Array<ArrayBuffer> {
  const all = new Uint8Array(pieces.reduce((size, piece) => size + piece.length, 0))
  let at = 0
  for (const piece of pieces) {
    all.set(piece, at)
    at += piece.length
  }
  return all
}

const brokenOff = () => new HttpError('connection', 'the answer broke off')

/** Waits for `step`, but neither longer than `timeout` nor after the user has cancelled. */
function settled<T>(
  step: Promise<T>,
  late: HttpFailure,
  { timeout, signal }: { timeout?: number; signal?: AbortSignal },
): Promise<T> {
  return new Promise((resolve, reject) => {
    const cancel = () => reject(new HttpError('cancelled'))
    if (signal?.aborted) cancel()
    signal?.addEventListener('abort', cancel)
    const timer = timeout && setTimeout(() => reject(new HttpError(late)), timeout)
    const end = () => {
      clearTimeout(timer)
      signal?.removeEventListener('abort', cancel)
    }
    step
      .then(resolve, (error) =>
        reject(error instanceof StreamError ? failureOf(error, late) : error),
      )
      .finally(end)
  })
}

function failureOf({ kind, message }: StreamError, late: HttpFailure) {
  if (kind === 'timeout') return new HttpError(late, message)
  return new HttpError(kind === 'certificate' ? kind : 'connection', message)
}

export function readAddress(address: string): URL {
  try {
    const url = new URL(address)
    if (/^(http|ws)s?:$/.test(url.protocol)) return url
  } catch {}
  throw new HttpError('malformed', `not a web address: ${address}`)
}

/** Header fields from outside; one that holds a line break or the like is refused. */
export function checkedHeaders(fields: HeadersInit = {}): Headers {
  try {
    return new Headers(fields)
  } catch (error) {
    throw new HttpError('malformed', String(error))
  }
}

export function requestHead(method: string, url: URL, headers: Headers): Uint8Array<ArrayBuffer> {
  headers.set('host', url.host)
  const fields = [...headers].map(([name, value]) => `${name}: ${value}\r\n`)
  const head = `${method} ${url.pathname}${url.search} HTTP/1.1\r\n${fields.join('')}\r\n`
  return Uint8Array.from(head, (character) => character.charCodeAt(0))
}
