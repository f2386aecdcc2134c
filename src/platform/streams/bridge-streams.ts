import { StreamError, type ByteStream, type StreamTarget } from './byte-stream'

/** What the desktop host says beside the bytes themselves. */
export interface BridgeAnswer {
  /** What has been done; "end" answers a read when no more bytes come. */
  done?: 'open' | 'written' | 'tls' | 'end'
  failure?: string
  message?: string
}

type Expected = 'open' | 'bytes' | 'written' | 'tls'

/**
 * A stream that the desktop host opens for the page: a page has no sockets of its own.
 * Binary frames are bytes. The page asks for each piece ("read") and gets each of its own
 * confirmed, so that neither side piles up what the other can't take yet.
 */
class BridgeStream implements ByteStream {
  private waiting = new Map<
    Expected,
    { resolve(bytes?: Uint8Array<ArrayBuffer>): void; reject(error: StreamError): void }
  >()
  private failure?: StreamError

  constructor(private socket: WebSocket) {
    socket.binaryType = 'arraybuffer'
    socket.addEventListener('message', ({ data }: MessageEvent<string | ArrayBuffer>) => {
      if (typeof data !== 'string') return this.settle('bytes', new Uint8Array(data))
      const { done, failure, message }: BridgeAnswer = JSON.parse(data)
      if (done) this.settle(done === 'end' ? 'bytes' : done)
      else this.fail(StreamError.named(failure, message))
    })
    socket.addEventListener('close', () => this.fail(new StreamError('closed')))
  }

  /** Waits for one answer of the host, to `question` if there is one. */
  expect(answer: Expected, question?: string | Uint8Array<ArrayBuffer>) {
    return new Promise<Uint8Array<ArrayBuffer> | undefined>((resolve, reject) => {
      if (this.failure) return reject(this.failure)
      this.waiting.set(answer, { resolve, reject })
      if (question !== undefined) this.socket.send(question)
    })
  }

  read() {
    return this.expect('bytes', 'read')
  }

  async write(bytes: Uint8Array<ArrayBuffer>) {
    await this.expect('written', bytes)
  }

  async startTls(host: string) {
    await this.expect('tls', `tls ${host}`)
  }

  close() {
    this.fail(new StreamError('closed'))
    this.socket.close()
  }

  private settle(answer: Expected, bytes?: Uint8Array<ArrayBuffer>) {
    const waiting = this.waiting.get(answer)
    this.waiting.delete(answer)
    waiting?.resolve(bytes)
  }

  private fail(failure: StreamError) {
    this.failure ??= failure
    for (const { reject } of this.waiting.values()) reject(this.failure)
    this.waiting.clear()
  }
}

export async function openBridgeStream({ host, port, tls, timeout }: StreamTarget) {
  const query = new URLSearchParams({
    host,
    port: String(port),
    tls: String(tls ?? false),
    timeout: String(timeout),
  })
  const stream = new BridgeStream(new WebSocket(`ws://${location.host}/tcp?${query}`))
  await stream.expect('open')
  return stream
}
