import type { EventEmitter } from 'node:events'
import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import { WebSocketServer, type WebSocket } from 'ws'
import type { BridgeAnswer, BridgeCall } from '../src/platform/streams/bridge-streams.ts'
import { StreamError, type ByteStream } from '../src/platform/streams/byte-stream.ts'
import { nodeStreams } from './node-streams.ts'

const openStream = nodeStreams()

/**
 * Lets the pages of `server` open byte streams through the web socket "/tcp". Others are refused,
 * else any web site, or any machine nearby, could reach the local network through this one.
 */
export function attachStreams(server: EventEmitter): WebSocketServer {
  const bridge = new WebSocketServer({ noServer: true })
  server.on('upgrade', (request: IncomingMessage, socket: Duplex, head: Buffer) => {
    if (request.url !== '/tcp') {
      // The development server has a socket of its own; elsewhere nobody else would answer.
      if (server.listenerCount('upgrade') === 1) socket.destroy()
      return
    }
    const { localAddress = '', localPort } = request.socket
    const isLocal = /^(::1$|(::ffff:)?127\.)/.test(localAddress)
    const isOwnPage = ownOrigins(localPort).includes(request.headers.origin ?? '')
    if (!isLocal || !isOwnPage || !isMeantForUs(request)) {
      socket.on('error', () => socket.destroy())
      socket.end('HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n')
      return
    }
    bridge.handleUpgrade(request, socket, head, serveStreams)
  })
  return bridge
}

/** Whether a request names this machine itself; another name could be a foreign site's trick. */
export function isMeantForUs({ headers, socket }: IncomingMessage) {
  return ownOrigins(socket.localPort).includes(`http://${headers.host}`)
}

/** As browsers write them: without port 80. */
function ownOrigins(port = 80) {
  return ['127.0.0.1', 'localhost'].map((name) => new URL(`http://${name}:${port}`).origin)
}

function serveStreams(page: WebSocket) {
  const streams = new Map<number, ByteStream>()

  async function carryOut({ stream: number, open, tls, close }: BridgeCall, bytes?: Buffer) {
    if (open) {
      const opened = await openStream(open)
      streams.set(number, opened)
      if (page.readyState !== page.OPEN) opened.close()
      return
    }
    const stream = streams.get(number)
    if (!stream) throw new StreamError('closed')
    if (bytes) return void (await stream.write(bytes))
    if (tls) return void (await stream.startTls(tls))
    if (!close) return stream.read()
    stream.close()
    streams.delete(number)
  }

  async function answerCall(data: Buffer, isBinary: boolean) {
    const order: BridgeCall = isBinary
      ? { call: data.readUInt32BE(0), stream: data.readUInt32BE(4) }
      : JSON.parse(data.toString())
    const { call } = order
    const answer = (result: Omit<BridgeAnswer, 'call'>) =>
      page.send(JSON.stringify({ call, ...result }))
    try {
      const bytes = await carryOut(order, isBinary ? data.subarray(8) : undefined)
      if (!bytes) return answer({})
      const number = Buffer.alloc(4)
      number.writeUInt32BE(call)
      page.send(Buffer.concat([number, bytes]))
    } catch (error) {
      const { kind, message } =
        error instanceof StreamError ? error : new StreamError('unreachable', String(error))
      answer({ failure: kind, message })
    }
  }

  page.on('message', (data: Buffer, isBinary) => {
    // What is no call at all has no number under which it could be answered.
    answerCall(data, isBinary).catch(() => page.terminate())
  })
  page.on('error', () => page.terminate())
  page.on('close', () => streams.forEach((stream) => stream.close()))
}
