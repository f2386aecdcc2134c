/*
 * Opens plain or encrypted connections and hands each out as an object to read from, write to,
 * encrypt later and close. Both the opener and `startTls` wait in `connected`, which makes one
 * promise out of a socket's events and gives each failure its kind. A stream holds a socket
 * together with the iterator over its data; `startTls` must replace both, or reads would go on
 * past the encryption.
 */
import net from 'node:net'
import tls from 'node:tls'
import {
  StreamError,
  type ByteStream,
  type StreamOpener,
} from '../src/platform/streams/byte-stream.ts'

/** Node's sockets as byte streams; `ca` is a certificate to trust in place of the system's. */
export function nodeStreams({ ca }: { ca?: string } = {}): StreamOpener {
  return async ({ host, port, tls: encrypted, timeout }) => {
    const socket = encrypted
      ? tls.connect({ port, ...identity(host, ca) })
      : net.connect({ host, port })
    socket.setNoDelay(true)
    // A TLS socket emits 'connect' too, but before the certificate is checked, so an encrypted one
    // has to wait for 'secureConnect'.
    await connected(socket, encrypted ? 'secureConnect' : 'connect', timeout)
    return new NodeStream(socket, timeout, ca)
  }
}

class NodeStream implements ByteStream {
  private chunks: AsyncIterator<Buffer<ArrayBuffer>, undefined>

  constructor(
    private socket: net.Socket,
    private timeout: number,
    private ca?: string,
  ) {
    this.chunks = socket[Symbol.asyncIterator]()
  }

  /**
   * Resolves with one chunk as it came, of whatever size, and with `undefined` once the other side
   * has ended.
   */
  async read() {
    try {
      return (await this.chunks.next()).value
    } catch (error) {
      throw new StreamError('closed', String(error))
    }
  }

  write(bytes: Uint8Array) {
    // Settles only when the socket is done with these bytes, so a caller that awaits each write
    // can't pile up data in memory.
    return new Promise<void>((resolve, reject) => {
      this.socket.write(bytes, (error) =>
        error ? reject(new StreamError('closed', error.message)) : resolve(),
      )
    })
  }

  async startTls(host: string) {
    const socket = tls.connect({ socket: this.socket, ...identity(host, this.ca) })
    await connected(socket, 'secureConnect', this.timeout)
    // Replaced only after the handshake. Until then `close` destroys the plain socket, which takes
    // the TLS socket on top down with it and ends the wait as 'closed'.
    this.socket = socket
    this.chunks = socket[Symbol.asyncIterator]()
  }

  close() {
    this.socket.destroy()
  }
}

function identity(host: string, ca?: string): tls.ConnectionOptions {
  return {
    host,
    // An address can't be asked for by name.
    servername: net.isIP(host) ? '' : host,
    ca,
    // Also when the environment says otherwise.
    rejectUnauthorized: true,
  }
}

function connected(socket: net.Socket, event: 'connect' | 'secureConnect', timeout: number) {
  return new Promise<void>((resolve, reject) => {
    // Destroying the socket with this error brings it to the 'error' listener below, which passes
    // a StreamError on as it is, so the kind stays 'timeout'.
    const timer = setTimeout(() => socket.destroy(new StreamError('timeout')), timeout)
    socket.once(event, () => {
      clearTimeout(timer)
      resolve()
    })
    // This listener stays for the life of the socket. Later errors reject a promise that is
    // already settled, which does nothing, but without a listener they would end the process.
    socket.on('error', (error) => {
      clearTimeout(timer)
      if (error instanceof StreamError) return reject(error)
      const refused = socket instanceof tls.TLSSocket && socket.authorizationError
      reject(new StreamError(refused ? 'certificate' : 'unreachable', error.message))
    })
    // Whoever gives up in the middle hears of no error.
    socket.on('close', () => {
      // 'close' also follows an error, but the promise is rejected by then. This rejection counts
      // only for a socket that was closed without one.
      clearTimeout(timer)
      reject(new StreamError('closed'))
    })
  })
}
