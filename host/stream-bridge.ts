import type { EventEmitter } from 'node:events'
import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import { WebSocketServer, type WebSocket } from 'ws'
import type { BridgeAnswer } from '../src/platform/streams/bridge-streams.ts'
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
    const [path, query] = (request.url ?? '').split('?')
    if (path !== '/tcp') {
      // The development server has a socket of its own; elsewhere nobody else would answer.
      if (server.listenerCount('upgrade') === 1) socket.destroy()
      return
    }
    const { localAddress = '', localPort } = request.socket
    const isLocal = /^(::1$|(::ffff:)?127\.)/.test(localAddress)
    const isOwnPage = ownOrigins(localPort).includes(request.headers.origin ?? '')
    if (!isLocal || !isOwnPage || !isMeantForUs(request)) {
      socket.end('HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n')
      return
    }
    bridge.handleUpgrade(request, socket, head, (page) => {
      void serveStream(page, new URLSearchParams(query))
    })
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

async function serveStream(page: WebSocket, query: URLSearchParams) {
  const fail = (error: unknown) => {
    const failure = error instanceof StreamError ? error.kind : 'unreachable'
    page.send(say({ failure, message: String(error) }))
    page.close()
  }
  page.on('error', () => page.terminate())
  try {
    const stream = await openStream({
      host: query.get('host') ?? '',
      port: Number(query.get('port')),
      tls: query.get('tls') === 'true',
      timeout: Number(query.get('timeout')),
    })
    page.on('close', () => stream.close())
    if (page.readyState !== page.OPEN) return stream.close()
    page.on('message', (data: Buffer, isBinary) => {
      const done = isBinary ? write(stream, data) : carryOut(stream, data.toString())
      done.then((answer) => page.send(answer), fail)
    })
    page.send(say({ done: 'open' }))
  } catch (error) {
    fail(error)
  }
}

async function write(stream: ByteStream, bytes: Buffer) {
  await stream.write(bytes)
  return say({ done: 'written' })
}

async function carryOut(stream: ByteStream, order: string) {
  if (order === 'read') return (await stream.read()) ?? say({ done: 'end' })
  await stream.startTls(order.replace('tls ', ''))
  return say({ done: 'tls' })
}

const say = (answer: BridgeAnswer) => JSON.stringify(answer)
