/*
 * Tries the socket streams against small TLS and TCP servers on this machine: encryption from the
 * start, encryption added to an open connection, and a close during the handshake. Most tests boil
 * the outcome down to one string, either the text that was read or the kind of the error, so
 * success and failure share one assertion. Without a certificate the whole group is skipped.
 */
import net from 'node:net'
import tls from 'node:tls'
import { describe, expect, test } from 'vitest'
import type { StreamError } from '../src/platform/streams/byte-stream.ts'
import { makeCertificate } from '../tests/unit/certificate.ts'
import { sendHttp } from '@/platform/http'
import { listenForTest } from '../tests/unit/listen.ts'
import { nodeStreams } from './node-streams.ts'

const identity = makeCertificate()

/**
 * A client that turns the certificate down breaks the connection off, and an 'error' event without
 * a listener would end the test process.
 */
function greet(socket: tls.TLSSocket) {
  socket.on('error', () => {})
  socket.write('secret')
}

describe.skipIf(!identity)('encrypted', () => {
  const ca = identity?.cert

  test.each([
    ['a trusted certificate is accepted', 'localhost', ca, 'secret'],
    ['one for another name is not', '127.0.0.1', ca, 'certificate'],
    ['one of an unknown issuer is not', 'localhost', undefined, 'certificate'],
  ])('%s', async (_, host, trusted, result) => {
    const port = await listenForTest(tls.createServer({ ...identity }, greet))
    const opening = nodeStreams({ ca: trusted })({ host, port, tls: true, timeout: 5000 })
    const text = opening.then(async (stream) => String(await stream.read()))
    expect(await text.catch((error: StreamError) => error.kind)).toBe(result)
  })

  test('a request tells of the certificate', async () => {
    const port = await listenForTest(tls.createServer({ ...identity }, greet))
    const request = sendHttp({ method: 'GET', url: `https://localhost:${port}` })
    await expect(request).rejects.toMatchObject({ kind: 'certificate' })
  })

  test.each([
    ['an open connection goes on encrypted', 'localhost', 'secret'],
    ['but not with another name', 'other.example', 'certificate'],
  ])('%s', async (_, host, result) => {
    const port = await listenForTest(
      net.createServer((socket) => {
        // The 'go' leaves unencrypted before the socket is wrapped, which tells the client when it
        // may start its handshake. `once` matters: what arrives after the first data belongs to
        // the encryption.
        socket.once('data', () => {
          socket.write('go')
          greet(new tls.TLSSocket(socket, { isServer: true, ...identity }))
        })
      }),
    )
    const stream = await nodeStreams({ ca })({ host: 'localhost', port, timeout: 5000 })
    await stream.write(Buffer.from('start'))
    expect(String(await stream.read())).toBe('go')
    // The connection already goes to localhost, so `host` decides only which name the certificate
    // must carry.
    const text = stream.startTls(host).then(async () => String(await stream.read()))
    expect(await text.catch((error: StreamError) => error.kind)).toBe(result)
    stream.close()
  })

  test('ends when it is closed before the encryption stands', async () => {
    const port = await listenForTest(net.createServer())
    const stream = await nodeStreams()({ host: 'localhost', port, timeout: 60_000 })
    // The server accepts the connection but never answers the handshake. Only this close can end
    // the wait so soon, as the timeout is a whole minute.
    setTimeout(() => stream.close(), 50)
    await expect(stream.startTls('localhost')).rejects.toMatchObject({ kind: 'closed' })
  })
})
