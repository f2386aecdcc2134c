import { StreamError, type ByteStream, type StreamTarget } from './byte-stream'

/** What the page asks of the desktop host; with neither of the last three: the next bytes. */
export interface BridgeCall {
  call: number
  /** The number that the page has given to the stream. */
  stream: number
  open?: StreamTarget
  tls?: string
  close?: boolean
}

/** Answers a call that gives no bytes. */
export interface BridgeAnswer {
  call: number
  failure?: string
  message?: string
}

interface WaitingCall {
  resolve(bytes?: Uint8Array<ArrayBuffer>): void
  reject(error: StreamError): void
}

/**
 * The web socket to the desktop host, which has the sockets that a page lacks. One carries all
 * streams: browsers open many of them only one by one, and after some with delays of seconds.
 * Bytes travel in binary frames, behind the number of their call and, to the host, of their stream.
 * They are asked for and confirmed piece by piece: neither side piles up what the other can't take.
 */
class Bridge {
  private calls = new Map<number, WaitingCall>()
  private lastNumber = 0

  constructor(private socket: WebSocket) {
    socket.binaryType = 'arraybuffer'
    socket.addEventListener('message', ({ data }: MessageEvent<string | ArrayBuffer>) => {
      if (typeof data !== 'string') {
        return this.end(new DataView(data).getUint32(0))?.resolve(new Uint8Array(data, 4))
      }
      const { call, failure, message }: BridgeAnswer = JSON.parse(data)
      if (failure) this.end(call)?.reject(StreamError.named(failure, message))
      else this.end(call)?.resolve()
    })
    socket.addEventListener('close', () => {
      for (const call of this.calls.keys()) this.end(call)?.reject(new StreamError('closed'))
    })
  }

  /** Sends a call, or the `bytes` that the stream shall write; answers the bytes that were read. */
  ask(question: Omit<BridgeCall, 'call'>, bytes?: Uint8Array) {
    return new Promise<Uint8Array<ArrayBuffer> | undefined>((resolve, reject) => {
      if (this.socket.readyState !== WebSocket.OPEN) return reject(new StreamError('closed'))
      const call = ++this.lastNumber
      this.calls.set(call, { resolve, reject })
      this.socket.send(
        bytes ? writeFrame(call, question.stream, bytes) : JSON.stringify({ call, ...question }),
      )
    })
  }

  private end(call: number) {
    const waiting = this.calls.get(call)
    this.calls.delete(call)
    return waiting
  }
}

function writeFrame(call: number, stream: number, bytes: Uint8Array) {
  const frame = new Uint8Array(8 + bytes.length)
  const head = new DataView(frame.buffer)
  head.setUint32(0, call)
  head.setUint32(4, stream)
  frame.set(bytes, 8)
  return frame
}

let bridge: Promise<Bridge> | undefined

function openBridge() {
  bridge ??= new Promise((resolve, reject) => {
    const socket = new WebSocket(`ws://${location.host}/tcp`)
    socket.addEventListener('open', () => resolve(new Bridge(socket)))
    socket.addEventListener('close', () => {
      bridge = undefined
      reject(new StreamError('unreachable', 'the desktop host does not answer'))
    })
  })
  return bridge
}

let lastStream = 0

export async function openBridgeStream(target: StreamTarget): Promise<ByteStream> {
  const host = await openBridge()
  const stream = ++lastStream
  await host.ask({ stream, open: target })
  return {
    read: () => host.ask({ stream }),
    write: async (bytes) => void (await host.ask({ stream }, bytes)),
    startTls: async (name) => void (await host.ask({ stream, tls: name })),
    close: () => void host.ask({ stream, close: true }).catch(() => {}),
  }
}
