import {
  checkedHeaders,
  HttpConnection,
  HttpError,
  joinBytes,
  readAddress,
  requestHead,
  type ConnectionOptions,
} from './connection'

export { HttpError, type HttpFailure } from './connection'
export { multipartBody } from './multipart'

export interface HttpRequest extends ConnectionOptions {
  method: 'GET' | 'POST'
  url: string
  headers?: Record<string, string>
  body?: string | Blob
  onSendProgress?(sent: number, total: number): void
  /** `total` is -1 when the server doesn't tell. */
  onReceiveProgress?(received: number, total: number): void
  /** Takes the content of a successful answer piece by piece, in place of its `body`. */
  onChunk?(chunk: Uint8Array<ArrayBuffer>): void | Promise<void>
}

export class HttpResponse {
  constructor(
    readonly status: number,
    readonly headers: Headers,
    readonly body: Uint8Array<ArrayBuffer>,
  ) {}

  text(): string {
    return new TextDecoder().decode(this.body)
  }

  json(): unknown {
    try {
      return JSON.parse(this.text())
    } catch {
      // The engine's own message quotes the text, and with it maybe a secret.
      throw new HttpError('malformed', 'not JSON')
    }
  }
}

/** What is sent at once: the steps of the progress. */
const SEND_PIECE = 0x20000
/** What is read of a file at once: each reading takes its time, however little it is. A smaller one goes with the head. */
const FILE_PIECE = 0x100000

/** Sends a request on a connection of its own. Every status is an answer; else it is an `HttpError`. */
export async function sendHttp(request: HttpRequest): Promise<HttpResponse> {
  const { method, body = '' } = request
  const file = typeof body !== 'string' && body.size > FILE_PIECE ? body : undefined
  const start = file ? new Uint8Array() : await readBody(body)
  const size = file?.size ?? start.length

  const url = readAddress(request.url)
  const headers = checkedHeaders(request.headers)
  headers.set('connection', 'close')
  headers.set('accept-encoding', 'identity')
  if (size || method === 'POST') headers.set('content-length', String(size))
  const head = requestHead(method, url, headers)

  const connection = await HttpConnection.open(url, request)
  try {
    const answering = connection.listen()
    const sending = send(connection, joinBytes([head, start]), file, (sent) => {
      if (sent > head.length) request.onSendProgress?.(sent - head.length, size)
    }).catch((error: unknown) => {
      // Who refuses an upload may hang up before its end, but not without an answer.
      if (!(error instanceof HttpError) || error.kind !== 'connection') throw error
    })
    await Promise.race([sending, answering])
    return await receive(connection, request, sending)
  } finally {
    connection.close()
  }
}

async function readBody(body: string | Blob) {
  return typeof body === 'string'
    ? new TextEncoder().encode(body)
    : new Uint8Array(await body.arrayBuffer())
}

async function send(
  connection: HttpConnection,
  start: Uint8Array<ArrayBuffer>,
  file: Blob | undefined,
  onProgress: (sent: number) => void,
) {
  let sent = 0
  for await (const bytes of blocks(start, file)) {
    for (let at = 0; at < bytes.length; at += SEND_PIECE) {
      const piece = bytes.subarray(at, at + SEND_PIECE)
      await connection.write(piece)
      onProgress((sent += piece.length))
    }
  }
}

async function* blocks(start: Uint8Array<ArrayBuffer>, file?: Blob) {
  yield start
  if (!file) return
  for (let at = 0; at < file.size; at += FILE_PIECE) {
    yield new Uint8Array(await file.slice(at, at + FILE_PIECE).arrayBuffer())
  }
}

async function receive(
  connection: HttpConnection,
  { onReceiveProgress, onChunk }: HttpRequest,
  sending: Promise<void>,
): Promise<HttpResponse> {
  let { status, headers } = await connection.readHead()
  // Who refuses an upload early need not take the rest of it.
  if (status < 400) await sending
  // What the server says beforehand, such as "100 Continue".
  while (status < 200) ({ status, headers } = await connection.readHead())

  const length = status === 204 || status === 304 ? 0 : contentLength(headers)
  const inChunks = length > 0 && headers.has('transfer-encoding')
  const pieces: Uint8Array[] = []
  let received = 0
  for await (const piece of inChunks ? readChunks(connection) : connection.pieces(length)) {
    received += piece.length
    if (onChunk && status < 300) await onChunk(piece)
    else pieces.push(piece)
    onReceiveProgress?.(received, length === Infinity ? -1 : length)
  }
  return new HttpResponse(status, headers, joinBytes(pieces))
}

/** Infinity when only the end tells. */
function contentLength(headers: Headers): number {
  const length = headers.get('content-length')
  if (length === null || headers.has('transfer-encoding')) return Infinity
  if (!/^\d+$/.test(length)) throw new HttpError('malformed', `content length ${length}`)
  return Number(length)
}

async function* readChunks(connection: HttpConnection) {
  for (;;) {
    const [size] = /^[\da-f]+(?=\s*(;|$))/i.exec(await connection.line()) ?? []
    if (!size) throw new HttpError('malformed', 'a chunk without a size')
    if (!Number(`0x${size}`)) return
    yield* connection.pieces(Number(`0x${size}`))
    if (await connection.line()) throw new HttpError('malformed', 'a chunk longer than its size')
  }
}
