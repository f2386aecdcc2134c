export type StreamFailure = 'timeout' | 'unreachable' | 'certificate' | 'closed'

const failures: StreamFailure[] = ['timeout', 'unreachable', 'certificate', 'closed']

export class StreamError extends Error {
  override name = 'StreamError'

  constructor(
    readonly kind: StreamFailure,
    message: string = kind,
  ) {
    super(message)
  }

  /** The failure that the far side of a bridge names; one without a name is a lost connection. */
  static named(name: unknown, message?: string) {
    return new StreamError(failures.find((failure) => failure === name) ?? 'closed', message)
  }
}

/** A connection to a server. One `read` and one `write` may wait at the same time. */
export interface ByteStream {
  /** The next bytes, or nothing at the end. */
  read(): Promise<Uint8Array<ArrayBuffer> | undefined>
  /** Ends when the bytes are on their way, so that no sender is faster than the network. */
  write(bytes: Uint8Array): Promise<void>
  /** Goes on encrypted; the server's certificate must bear the name `host`. */
  startTls(host: string): Promise<void>
  /** Everything that still waits fails with "closed". */
  close(): void
}

export interface StreamTarget {
  host: string
  port: number
  tls?: boolean
  /** Milliseconds within which the connection must stand; also for a later `startTls`. */
  timeout: number
}

export type StreamOpener = (target: StreamTarget) => Promise<ByteStream>
