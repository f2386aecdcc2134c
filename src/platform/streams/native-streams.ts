import { fromBase64, toBase64 } from './base64'
import { StreamError, type ByteStream, type StreamOpener, type StreamTarget } from './byte-stream'

/** The phone's sockets. Bytes travel in base64; a failure carries its `StreamFailure` as `code`. */
export interface StreamsPlugin {
  connect(target: Required<StreamTarget>): Promise<{ id: string }>
  /** No data at the end; an iPhone's empty answer is none at all. */
  read(options: { id: string }): Promise<{ data?: string } | undefined>
  write(options: { id: string; data: string }): Promise<void>
  startTls(options: { id: string; host: string }): Promise<void>
  /** Ends a waiting read too. */
  close(options: { id: string }): Promise<void>
  closeAll(): Promise<void>
}

export function nativeStreams(plugin: StreamsPlugin): StreamOpener {
  // The phone can start the page anew, which leaves open what the old one had.
  const ready = plugin.closeAll().catch(() => {})
  return async (target) => {
    await ready
    const { id } = await answerOf(plugin.connect({ tls: false, ...target }))
    return new NativeStream(plugin, id)
  }
}

class NativeStream implements ByteStream {
  private closed = false

  constructor(
    private plugin: StreamsPlugin,
    private id: string,
  ) {}

  async read() {
    const answer = await answerOf(this.plugin.read({ id: this.id }))
    if (this.closed) throw new StreamError('closed')
    return answer?.data ? fromBase64(answer.data) : undefined
  }

  write(bytes: Uint8Array) {
    return answerOf(this.plugin.write({ id: this.id, data: toBase64(bytes) }))
  }

  startTls(host: string) {
    return answerOf(this.plugin.startTls({ id: this.id, host }))
  }

  close() {
    this.closed = true
    this.plugin.close({ id: this.id }).catch(() => {})
  }
}

async function answerOf<T>(call: Promise<T>): Promise<T> {
  try {
    return await call
  } catch (error) {
    if (!(error instanceof Error)) throw new StreamError('closed', String(error))
    throw StreamError.named('code' in error && error.code, error.message)
  }
}
