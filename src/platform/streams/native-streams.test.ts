import { once } from 'node:events'
import net from 'node:net'
import { expect, test } from 'vitest'
import { listenForTest } from '../../../tests/unit/listen.ts'
import { nativeStreams, type StreamsPlugin } from './native-streams'

/** Does with one socket of this machine what a phone does with its own. */
function phone(): StreamsPlugin {
  const socket = new net.Socket()
  return {
    async connect({ host, port }) {
      socket.connect(port, host)
      // `once` rejects when the socket emits an error. Node's own code, such as ECONNREFUSED, is
      // overwritten because the wrapper turns any code it doesn't know into "closed".
      await once(socket, 'connect').catch((error) => {
        throw Object.assign(error, { code: 'unreachable' })
      })
      return { id: '1' }
    },
    async read() {
      // The close event wakes a read that still waits when the socket is destroyed.
      await Promise.race([once(socket, 'readable'), once(socket, 'close')])
      const bytes: Buffer | null = socket.read()
      return bytes ? { data: bytes.toString('base64') } : undefined
    },
    async write({ data }) {
      socket.write(Buffer.from(data, 'base64'))
    },
    async startTls() {
      throw new Error('no code at all')
    },
    async close() {
      socket.destroy()
    },
    async closeAll() {},
  }
}

const open = (port: number) => nativeStreams(phone())({ host: '127.0.0.1', port, timeout: 5000 })

const echo = () => listenForTest(net.createServer((socket) => socket.pipe(socket)))

test('every byte arrives as it was, also in large pieces', async () => {
  const stream = await open(await echo())
  // 251 is no divisor of usual buffer sizes, so a lost or swapped piece shows: byte 256 is 5, not
  // 0.
  const bytes = Buffer.from(Array.from({ length: 200_000 }, (_, i) => i % 251))
  await stream.write(bytes)
  let received = Buffer.alloc(0)
  while (received.length < bytes.length) {
    received = Buffer.concat([received, (await stream.read()) ?? Buffer.alloc(0)])
  }
  expect(received.equals(bytes)).toBe(true)
  stream.close()
})

test('the end of a stream brings nothing', async () => {
  const stream = await open(await listenForTest(net.createServer((socket) => socket.end('last'))))
  expect(String(Buffer.from((await stream.read()) ?? []))).toBe('last')
  expect(await stream.read()).toBeUndefined()
})

test('failures carry their kind, and closing ends a waiting read', async () => {
  await expect(open(1)).rejects.toMatchObject({ kind: 'unreachable' })
  const stream = await open(await echo())
  await expect(stream.startTls('localhost')).rejects.toMatchObject({ kind: 'closed' })
  // The read must wait already when the stream closes; its empty answer then becomes an error, not
  // an end.
  const reading = stream.read()
  stream.close()
  await expect(reading).rejects.toMatchObject({ kind: 'closed' })
})
