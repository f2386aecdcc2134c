import {
  checkedHeaders,
  HttpConnection,
  HttpError,
  joinBytes,
  readAddress,
  requestHead,
  type ConnectionOptions,
} from './connection'
import { receive, type HttpResponse } from './response'
import { restConnection, takeRestingConnection } from './resting-connections'

export { HttpError, type HttpFailure } from './connection'
export { multipartBody } from './multipart'
export { HttpResponse } from './response'
export { allowRestingConnections } from './resting-connections'

export interface HttpRequest extends ConnectionOptions {
  method: 'GET' | 'POST'
  url: string
  headers?: Record<string, string>
  body?: string | Blob
  /** It changes nothing on the server: it may take a connection that is there, and be sent again if that turns out closed. */
  reads?: boolean
  onSendProgress?(sent: number, total: number): void
  /** `total` is -1 when the server doesn't tell. */
  onReceiveProgress?(received: number, total: number): void
  /** Takes the content of a successful answer piece by piece, in place of its `body`. */
  onChunk?(chunk: Uint8Array<ArrayBuffer>): void | Promise<void>
}

/** What is sent at once: the steps of the progress. */
const SEND_PIECE = 0x20000
/** What is read of a file at once: each reading takes its time, however little it is. A smaller one goes with the head. */
const FILE_PIECE = 0x100000
/** The server has waited too long for a request. */
const REQUEST_TIMEOUT = 408
/** How long a connection that has rested may stay silent before another one is asked as well, at first and at most. */
const FIRST_PATIENCE = 2000
const LONGEST_PATIENCE = 8000
const canUnpack = 'DecompressionStream' in globalThis

let patience = FIRST_PATIENCE

/** A request as it goes out. */
interface Message {
  url: URL
  head: Uint8Array<ArrayBuffer>
  start: Uint8Array<ArrayBuffer>
  /** What is too large to go with the start. */
  file: Blob | undefined
  size: number
}

/** Sends a request. Every status is an answer; else it is an `HttpError`. */
export async function sendHttp(request: HttpRequest): Promise<HttpResponse> {
  const { method, body = '', onChunk } = request
  const file = typeof body !== 'string' && body.size > FILE_PIECE ? body : undefined
  const start = file ? new Uint8Array() : await readBody(body)
  const size = file?.size ?? start.length

  const url = readAddress(request.url)
  const headers = checkedHeaders(request.headers)
  headers.set('connection', onChunk ? 'close' : 'keep-alive')
  headers.set('accept-encoding', canUnpack && !onChunk ? 'gzip' : 'identity')
  if (size || method === 'POST') headers.set('content-length', String(size))
  const message = { url, head: requestHead(method, url, headers), start, file, size }

  const rested = request.reads && !onChunk ? takeRestingConnection(url) : undefined
  const opened = async () => exchange(await HttpConnection.open(url, request), request, message)
  if (!rested) return opened()
  const { connection, isSure } = rested
  const answering = answerOnRested(connection, request, message)
  if (isSure || (await saysSomething(connection, answering))) return (await answering) ?? opened()

  return soonerOf(connection, answering, opened())
}

/** The answer on a connection that has rested and stays silent, or on another one that has asked as well. */
function soonerOf(
  rested: HttpConnection,
  answering: Promise<HttpResponse | undefined>,
  other: Promise<HttpResponse>,
) {
  let isSettled = false
  const first = answering.finally(() => (isSettled = true))
  const late = first.then(
    (answer) => {
      // Who is only slow has enough to do without being asked for everything twice.
      if (answer) patience = Math.min(2 * patience, LONGEST_PATIENCE)
      return answer ?? other
    },
    // A long answer may be on its way there, which has time limits of its own.
    () => other,
  )
  const goOnWithOther = () => {
    // By then the rested one may serve another request.
    if (!isSettled) {
      rested.close()
      patience = FIRST_PATIENCE
    }
    return other
  }
  // Who has too much to do turns others away, and still answers the first one.
  const sooner = other.then(
    ({ status }) => (status < 500 ? goOnWithOther() : late),
    (error: unknown) => (error instanceof HttpError && error.isSent ? late : goOnWithOther()),
  )
  return Promise.race([sooner, late])
}

/** Whether anything comes within a short time, were it that the server has hung up, or the user has cancelled. */
function saysSomething(connection: HttpConnection, answering: Promise<unknown>) {
  return new Promise<boolean>((resolve) => {
    // Time must be left for the other one.
    const limit = Math.min(patience, connection.receiveTimeout / 2)
    const waiting = setTimeout(() => resolve(false), limit)
    const end = () => {
      clearTimeout(waiting)
      resolve(true)
    }
    void connection.listen().then(end)
    answering.catch(end)
  })
}

/** Nothing if the server has given the connection up meanwhile. */
async function answerOnRested(connection: HttpConnection, request: HttpRequest, message: Message) {
  connection.serve(request)
  try {
    const answer = await exchange(connection, request, message)
    // Some say so before they hang up on who was silent for too long.
    return answer.status === REQUEST_TIMEOUT ? undefined : answer
  } catch (error) {
    if (error instanceof HttpError && error.kind === 'connection') return undefined
    throw error
  }
}

async function exchange(
  connection: HttpConnection,
  request: HttpRequest,
  { url, head, start, file, size }: Message,
) {
  let isKept = false
  try {
    const answering = connection.listen()
    const sending = send(connection, joinBytes([head, start]), file, (sent) => {
      if (sent > head.length) request.onSendProgress?.(sent - head.length, size)
    }).catch((error: unknown) => {
      // Who refuses an upload may hang up before its end, but not without an answer.
      if (!(error instanceof HttpError) || error.kind !== 'connection') throw error
    })
    await Promise.race([sending, answering])
    const { response, isOpen } = await receive(connection, request, sending)
    isKept = isOpen && !request.onChunk && response.status < 400
    if (isKept) restConnection(url, connection, response.headers.get('keep-alive') ?? '')
    return response
  } catch (error) {
    if (error instanceof HttpError) error.isSent = true
    throw error
  } finally {
    if (!isKept) connection.close()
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
