/*
 * Sends requests through `sendHttp` to a local TCP server that answers with hand-written bytes,
 * and checks which of them share a connection. `serving` numbers the connections and logs each
 * request as its method and that number, so 'GET 1' twice means that the first connection was used
 * again. Outcomes are reduced to a text or an error kind, which lets a test compare plain values.
 */
import net from 'node:net'
import { gzipSync } from 'node:zlib'
import { afterEach, expect, test, vi } from 'vitest'
import { listenForTest } from '../../../tests/unit/listen.ts'
import { allowRestingConnections, HttpError, sendHttp, type HttpRequest } from './index'

// Forbidding closes and forgets the connections still resting; allowing must come second, or the
// next test would find resting switched off.
afterEach(() => {
  allowRestingConnections(false)
  allowRestingConnections(true)
})

const ok = 'HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nok'

type Reply = (socket: net.Socket) => void

/** Deals with the first and the later requests of each connection; tells on which connection each one came. */
async function serving(first: Reply, later: Reply = (socket) => socket.write(ok)) {
  const arrivals: string[] = []
  let connections = 0
  const server = net.createServer((socket) => {
    const number = (connections += 1)
    let count = 0
    socket.on('error', () => {})
    socket.on('data', (bytes) => {
      arrivals.push(`${bytes.toString().split(' ')[0]} ${number}`)
      // `count++` gives the old value: 0 for the first request on this connection, so `first`
      // replies, and `later` from then on.
      if (count++) later(socket)
      else first(socket)
    })
  })
  const url = `http://127.0.0.1:${await listenForTest(server)}`
  const send = (request: Partial<HttpRequest> = {}) =>
    sendHttp({ method: 'GET', url, reads: true, ...request }).then(
      (answer) => answer.text(),
      (error: unknown) => (error instanceof HttpError ? error.kind : error),
    )
  return { arrivals, send }
}

const saying = (text: string | Buffer) => (socket: net.Socket) => void socket.write(text)
const save = { method: 'POST', body: 'a price', reads: false } as const
const packed = gzipSync('ok')

test.each([
  ['a length', ok],
  ['chunks', 'HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n2\r\nok\r\n0\r\nX: y\r\n\r\n'],
  [
    'packed content',
    Buffer.concat([
      Buffer.from(
        `HTTP/1.1 200 OK\r\nContent-Encoding: gzip\r\nContent-Length: ${packed.length}\r\n\r\n`,
      ),
      packed,
    ]),
  ],
])('after an answer with %s the next read goes the same way, a save its own', async (_, answer) => {
  const { arrivals, send } = await serving(saying(answer))
  expect([await send(), await send(), await send(save), await send()]).toEqual(Array(4).fill('ok'))
  // The save opens connection 2 although 1 rests. Both rest afterwards, and the last read takes 2,
  // the one put to rest last.
  expect(arrivals).toEqual(['GET 1', 'GET 1', 'POST 2', 'GET 2'])
})

// With `timeout=0` the rest comes to min(0 * 1000, 60000) = 0, so `restConnection` closes at once.
// Without the last line `endChunks` gives up after its time limit, yet the content already read
// still counts as the answer.
test.each([
  ['says so', 'HTTP/1.1 200 OK\r\nConnection: Close\r\nContent-Length: 2\r\n\r\nok'],
  ['speaks an old HTTP', 'HTTP/1.0 200 OK\r\nContent-Length: 2\r\n\r\nok'],
  ['refuses', 'HTTP/1.1 404 No\r\nContent-Length: 2\r\n\r\nok'],
  ['says more than it told', `${ok}more`],
  ['gives it no time', ok.replace('\r\n', '\r\nKeep-Alive: timeout=0, max=9\r\n')],
  [
    'leaves out the last line',
    'HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n2\r\nok\r\n0\r\n',
  ],
])('a connection ends with the answer of a server that %s', async (_, answer) => {
  const { arrivals, send } = await serving(saying(answer))
  expect([await send(), await send()]).toEqual(['ok', 'ok'])
  expect(arrivals).toEqual(['GET 1', 'GET 2'])
})

test.each<[string, Reply, Reply?]>([
  ['while it rests', (socket) => socket.end(ok)],
  ['as the next request comes', saying(ok), (socket) => socket.end()],
  ['without a good-bye', saying(ok), (socket) => socket.resetAndDestroy()],
  ['in the middle of an answer', saying(ok), (socket) => socket.end(ok.slice(0, -1))],
  ['with a last word', saying(ok), (socket) => socket.end('HTTP/1.1 408 Late\r\n\r\n')],
])('a server that hangs up %s is read from anew', async (_, first, later) => {
  const { arrivals, send } = await serving(first, later)
  for (let count = 0; count < 3; count += 1) expect(await send()).toBe('ok')
  // When the second request on a connection fails, the log runs GET 1, GET 1, GET 2, GET 2, GET 3:
  // a read is repeated on a new connection, which then fails in its turn.
  expect(arrivals.at(-1)).toBe('GET 3')
})

test('what the server may have done goes out once, whatever becomes of the connection', async () => {
  const { arrivals, send } = await serving((socket) => {
    if (arrivals.at(-1)?.startsWith('GET')) socket.write(ok)
    else socket.resetAndDestroy()
  })
  expect([await send(), await send(save), await send(save)]).toEqual([
    'ok',
    'connection',
    'connection',
  ])
  expect(arrivals).toEqual(['GET 1', 'POST 2', 'POST 3'])
})

test('a read that takes too long, or is cancelled, is not sent again', async () => {
  const { arrivals, send } = await serving(saying(ok), () => {})
  await send()
  expect(await send({ receiveTimeout: 50 })).toBe('receive_timeout')
  await send()
  expect(await send({ signal: AbortSignal.timeout(50) })).toBe('cancelled')
  expect(arrivals).toEqual(['GET 1', 'GET 1', 'GET 2', 'GET 2'])
})

test('six connections rest, and none while the app is in the background', async () => {
  const { arrivals, send } = await serving(saying(ok))
  const sendMany = () => Promise.all(Array.from({ length: 8 }, () => send()))
  await sendMany()
  await sendMany()
  // Eight at once open 8 connections, of which 6 may rest; the next eight reuse those and open 2
  // more: 8 + 2 = 10.
  expect(new Set(arrivals).size).toBe(10)
  allowRestingConnections(false)
  await send()
  await send()
  expect(new Set(arrivals).size).toBe(12)
})

test('a connection that has died without a word, as after a long rest, holds nothing up', async () => {
  const { arrivals, send } = await serving(saying(ok), () => {})
  expect(await send()).toBe('ok')
  // Only `Date` is faked, so sockets and timers run on. Thirty seconds exceed `SURE_REST`, which
  // makes `isSure` false, while the real timer that ends the rest has not fired.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 30_000 })
  const answer = await send()
  vi.useRealTimers()
  expect(answer).toBe('ok')
  expect(arrivals).toEqual(['GET 1', 'GET 1', 'GET 2'])
})

test('a long answer comes whole, though a dead connection was tried first', async () => {
  const { arrivals, send } = await serving(
    (socket) => {
      if (arrivals.length === 1) return void socket.write(ok)
      // Never silent for as long as the time limit, but longer on its way.
      for (const [at, piece] of [ok.slice(0, -2), 'o', 'k'].entries()) {
        setTimeout(() => socket.write(piece), 400 * at)
      }
    },
    () => {},
  )
  await send()
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 30_000 })
  const answer = await send({ receiveTimeout: 1000 })
  vi.useRealTimers()
  expect(answer).toBe('ok')
})

test.each<[string, Reply]>([
  ['hangs up on', (socket) => socket.end()],
  ['turns away', saying('HTTP/1.1 503 Busy\r\nContent-Length: 0\r\n\r\n')],
])('the late answer of a server that %s whoever else comes is not lost', async (_, refuse) => {
  const { arrivals, send } = await serving(
    (socket) => (arrivals.length === 1 ? void socket.write(ok) : refuse(socket)),
    (socket) => void setTimeout(() => socket.write(ok), 1400),
  )
  await send()
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 30_000 })
  const answer = await send({ receiveTimeout: 2000 })
  vi.useRealTimers()
  // The third entry shows that a second connection was tried. Its refusal must not settle the
  // read, since connection 1 still answers after 1400 ms, within the limit of 2000.
  expect([answer, arrivals]).toEqual(['ok', ['GET 1', 'GET 1', 'GET 2']])
})

test('a server that is only slow is not asked for everything twice', async () => {
  let slow: net.Socket | undefined
  const { arrivals, send } = await serving(
    (socket) => void (slow ?? socket).write(ok),
    (socket) => {
      // The first late request just stores its socket, and the answer goes out there once a second
      // connection asks. In the next round the answer takes 2200 ms, and the log may grow by one
      // entry, not two.
      if (slow) setTimeout(() => socket.write(ok), 2200)
      else slow = socket
    },
  )
  await send()
  for (const requests of [3, 4]) {
    // The clock jumps by 90 and then 120 seconds. The connection came to rest under the first fake
    // time, so an equal jump twice would make its rest look short and sure.
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + requests * 30_000 })
    expect([await send(), arrivals.length]).toEqual(['ok', requests])
    vi.useRealTimers()
  }
})
