/*
 * Tests the web socket client against a real `ws` server on a free local port, new for each test.
 * `connect` pairs the client with the server's side of it and records messages and the close code;
 * each test then acts on one side and looks at the other.
 */
import { once } from 'node:events'
import type { IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { WebSocketServer, type WebSocket } from 'ws'
import { openWebSocket } from './index'

let server: WebSocketServer
let url = ''

beforeEach(async () => {
  server = new WebSocketServer({
    port: 0,
    host: '127.0.0.1',
    // Without the right token the server answers 401, the status that the last test finds in the
    // error.
    verifyClient: ({ req }: { req: IncomingMessage }) => req.headers.token === 'abc',
  })
  await once(server, 'listening')
  url = `ws://127.0.0.1:${(server.address() as AddressInfo).port}/app/v1/ws/message`
})

afterEach(() => {
  for (const peer of server.clients) peer.terminate()
  server.close()
})

/** A client that notes what happens, and the server's side of it. */
async function connect(options: { pingInterval?: number; signal?: AbortSignal } = {}) {
  // Listens before the opening starts, since the server may accept the client before
  // `openWebSocket` has returned.
  const connected = once(server, 'connection')
  const socket = await openWebSocket({ url, headers: { token: 'abc' }, ...options })
  const messages: string[] = []
  const closed = new Promise<number>((resolve) => (socket.onClose = resolve))
  socket.onMessage = (text) => messages.push(text)
  const [peer] = (await connected) as [WebSocket]
  return { socket, peer, messages, closed }
}

test('texts of every size go both ways, in order', async () => {
  // In UTF-8 these are 0, 2, 600, 65,535 and 300,000 bytes, so each form of the length field
  // occurs: one byte, two up to their limit, and eight.
  const texts = ['', 'hi', '你好'.repeat(100), 'x'.repeat(65_535), '报价'.repeat(50_000)]
  const { socket, peer, messages } = await connect()
  peer.on('message', (data, isBinary) => peer.send(data, { binary: isBinary }))
  await Promise.all(texts.map((text) => socket.send(text)))
  await vi.waitFor(() => expect(messages).toEqual(texts))
})

test('a message in parts is one, also with a ping in between; binary ones are left out', async () => {
  const { peer, messages } = await connect()
  const pong = once(peer, 'pong')
  // Each character takes three bytes, so the cut after four falls inside the second one. Decoding
  // the parts one by one would fail.
  const [first, second] = [Buffer.from('你好').subarray(0, 4), Buffer.from('你好').subarray(4)]
  peer.send(first, { binary: false, fin: false })
  peer.ping('are you there')
  peer.send(second, { binary: false, fin: true })
  peer.send(Buffer.from([1, 2]))
  peer.send('next')
  await vi.waitFor(() => expect(messages).toEqual(['你好', 'next']))
  expect(String((await pong)[0])).toBe('are you there')
})

test.each([
  ['the server with a code', 4001, (peer: WebSocket) => peer.close(4001)],
  ['the server without one', 1005, (peer: WebSocket) => peer.close()],
  ['a lost connection', 1006, (peer: WebSocket) => peer.terminate()],
])('closed by %s', async (_, code, close) => {
  const { socket, peer, closed } = await connect()
  close(peer)
  expect(await closed).toBe(code)
  await expect(socket.send('late')).rejects.toThrow()
})

test('closed by the client, both sides are told', async () => {
  const { socket, peer, closed, messages } = await connect()
  const peerClosed = once(peer, 'close')
  // Sent before the server hears of the close; the client still reads it but drops it, as it is
  // closing.
  peer.send('too late')
  socket.close()
  socket.close()
  await expect(socket.send('late')).rejects.toThrow()
  expect(await closed).toBe(1000)
  expect((await peerClosed)[0]).toBe(1000)
  expect(messages).toEqual([])
})

test('pings keep a quiet connection open and find out when the server has gone', async () => {
  const { socket, peer, closed } = await connect({ pingInterval: 200 })
  // The second and third ping come only if the pong before them arrived, since a silent server is
  // cut off instead.
  for (let pings = 0; pings < 3; pings++) await once(peer, 'ping')
  await socket.send('still open')
  // A paused peer reads no ping and sends no pong, so the next ping closes the connection.
  peer.pause()
  expect(await closed).toBe(1006)
})

test('a refused handshake is an error', async () => {
  await expect(openWebSocket({ url, headers: { token: 'wrong' } })).rejects.toThrow('401')
})
