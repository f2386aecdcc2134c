import { HttpError, joinBytes, type HttpConnection } from './connection'
import type { HttpRequest } from './index'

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

/** Reads the answer to a request. `isOpen`: the server listens to a next one. */
export async function receive(
  connection: HttpConnection,
  { onReceiveProgress, onChunk }: HttpRequest,
  sending: Promise<void>,
) {
  let head = await connection.readHead()
  // Who refuses an upload early need not take the rest of it.
  if (head.status < 400) await sending
  // What the server says beforehand, such as "100 Continue".
  while (head.status < 200) head = await connection.readHead()
  const { status, headers } = head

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
  const content = joinBytes(pieces)
  const isPacked = content.length && headers.get('content-encoding')?.trim() === 'gzip'
  const response = new HttpResponse(status, headers, isPacked ? await unpack(content) : content)
  const isClosing = !head.version || /close/i.test(headers.get('connection') ?? '')
  const isComplete = !isClosing && (inChunks ? await endChunks(connection) : length < Infinity)
  return { response, isOpen: isComplete && !connection.hasRest }
}

async function unpack(content: Uint8Array<ArrayBuffer>) {
  try {
    const unpacked = new Response(content).body?.pipeThrough(new DecompressionStream('gzip'))
    return new Uint8Array(await new Response(unpacked).arrayBuffer())
  } catch {
    throw new HttpError('malformed', 'not packed as it says')
  }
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

/** Reads what follows the last chunk: more headers, and an empty line. Answers whether it came. */
async function endChunks(connection: HttpConnection) {
  connection.receiveTimeout = 1000
  try {
    while (await connection.line());
    return true
  } catch {
    return false
  }
}
