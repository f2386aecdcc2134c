/*
 * Sends real requests over local sockets and checks what sendHttp makes of the answers, from whole
 * and broken ones to servers that hang and bodies of many megabytes. Raw socket servers give
 * answers byte for byte or stay silent, and Node's HTTP server steps in where the request itself
 * or a large transfer matters. Failures are compared by the kind of their HttpError, so a time
 * limit that ran out is told from a lost connection or a cancelled request.
 */
import { createServer, type RequestListener } from 'node:http'
import net from 'node:net'
import { describe, expect, test } from 'vitest'
import { listenForTest } from '../../../tests/unit/listen.ts'
import { HttpError, multipartBody, sendHttp, type HttpFailure, type HttpRequest } from './index'

const listen = async (server: net.Server) => `http://127.0.0.1:${await listenForTest(server)}`

/** A server that says exactly this to whoever has sent a request head, then hangs up or takes no more. */
const saying = (answer: string, { hangUp = true } = {}) =>
  listen(
    net.createServer((socket) => {
      // The client may close while data is still under way, and a socket error without a listener
      // would end the test process.
      socket.on('error', () => {})
      socket.once('data', () => {
        // Each character becomes one byte, so a test can put any bytes into an answer, including a
        // UTF-8 name spelled out as single characters.
        socket.write(answer, 'latin1')
        if (hangUp) socket.end()
        else socket.pause()
      })
    }),
  )

const serving = (listener: RequestListener) => listen(createServer(listener))

/**
 * An unexpected success turns into a text and a foreign error is handed on as it is, so either one
 * shows up in the failed comparison.
 */
const failureOf = (request: HttpRequest) =>
  sendHttp(request).then(
    () => 'an answer',
    (error: unknown) => (error instanceof HttpError ? error.kind : error),
  )

describe('answers', () => {
  // "okmore" must stop after its two bytes, while the answer without a length runs until the
  // server hangs up. Chunk sizes are hexadecimal, so "A" announces ten bytes, and what follows the
  // semicolon is passed over. The 304 names a length of 7 but has no content; waiting for it would
  // end in a failure.
  test.each([
    ['with a length', 'HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nokmore', 200, 'ok'],
    ['until the end', 'HTTP/1.0 200\r\n\r\nall of it', 200, 'all of it'],
    [
      'in chunks',
      'HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n3;x=y\r\nabc\r\nA\r\n0123456789\r\n0\r\n\r\n',
      200,
      'abc0123456789',
    ],
    ['after a notice', 'HTTP/1.1 100 Continue\r\n\r\nHTTP/1.1 404 No\r\n\r\nnone', 404, 'none'],
    ['without content', 'HTTP/1.1 204 No Content\r\n\r\n', 204, ''],
    ['not modified', 'HTTP/1.1 304 Same\r\nContent-Length: 7\r\n\r\n', 304, ''],
    ['an error', 'HTTP/1.1 500 Oops\r\nContent-Length: 4\r\n\r\noops', 500, 'oops'],
  ])('%s', async (_, answer, status, text) => {
    const response = await sendHttp({ method: 'GET', url: await saying(answer) })
    expect([response.status, response.text()]).toEqual([status, text])
  })

  // An answer that ends too early counts as "connection", one that breaks the format as
  // "malformed". For "no colon" indexOf gives -1, so the name becomes "no colo", which Headers
  // refuses because of the space.
  test.each([
    ['nothing', '', 'connection'],
    ['half a head', 'HTTP/1.1 200 OK\r\nContent-', 'connection'],
    ['half a body', 'HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\nhalf', 'connection'],
    [
      'half a chunk',
      'HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n9\r\nhalf',
      'connection',
    ],
    ['no HTTP', '220 mail server ready\r\n', 'malformed'],
    ['no header', 'HTTP/1.1 200 OK\r\nno colon\r\n\r\n', 'malformed'],
    ['a bad length', 'HTTP/1.1 200 OK\r\nContent-Length: -1\r\n\r\n', 'malformed'],
    ['a bad chunk', 'HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\nxyz\r\n', 'malformed'],
  ])('broken: %s', async (_, answer, failure) => {
    expect(await failureOf({ method: 'GET', url: await saying(answer) })).toBe(failure)
  })

  test('header values keep their bytes, and text that is no JSON is told', async () => {
    // The two Chinese characters take six bytes and ".xlsx" five, so the header value has eleven
    // characters, each standing for one byte. Headers would not accept the characters themselves.
    const name = Buffer.from('报价.xlsx').toString('latin1')
    const url = await saying(`HTTP/1.1 200 OK\r\nContent-Disposition: ${name}\r\n\r\n{"half":`)
    const response = await sendHttp({ method: 'GET', url })
    const disposition = response.headers.get('content-disposition') ?? ''
    expect(Buffer.from(disposition, 'latin1').toString()).toBe('报价.xlsx')
    expect(() => response.json()).toThrow(HttpError)
  })
})

describe('requests', () => {
  test('carry method, address, headers and text', async () => {
    const url = await serving(async (request, response) => {
      const body = (await request.toArray()).join('')
      const { method, url: path, headers } = request
      response.end(JSON.stringify({ method, path, token: headers.token, body }))
    })
    const response = await sendHttp({
      method: 'POST',
      url: `${url}/app/v1/客户?a=1 2#top`,
      headers: { token: 'abc' },
      body: '{"name":"王"}',
    })
    // URL escapes the Chinese characters and the space, and the request line is built from path
    // and search alone, so "#top" is not sent.
    expect(response.json()).toEqual({
      method: 'POST',
      path: '/app/v1/%E5%AE%A2%E6%88%B7?a=1%202',
      token: 'abc',
      body: '{"name":"王"}',
    })
  })

  test('to a port where nobody listens fail', async () => {
    expect(await failureOf({ method: 'GET', url: 'http://127.0.0.1:1' })).toBe('connection')
  })

  test.each([
    ['a line break in a header', { headers: { token: 'a\r\nadmin: yes' } }],
    ['an address without a host', { url: 'http://' }],
    ['another protocol', { url: 'httpx://127.0.0.1' }],
  ])('refuse %s', async (_, wrong) => {
    // Nobody listens at the default address, so a request that got as far as connecting would fail
    // with "connection". "malformed" shows that it was refused before that.
    expect(await failureOf({ method: 'GET', url: 'http://127.0.0.1:1', ...wrong })).toBe(
      'malformed',
    )
  })

  test('a form can be read back, with Chinese names and names that would end themselves', async () => {
    // Every byte value occurs once, so content that was treated as text on its way would come back
    // changed.
    const content = new Blob([Uint8Array.from({ length: 256 }, (_, i) => i)])
    const { body, contentType } = multipartBody([
      { name: 'file', fileName: '报价 "A".png', type: 'image/png', content },
      { name: 'file', fileName: 'a\r\nX: y', type: 'text/plain\r\nX: y', content: new Blob(['b']) },
    ])
    // Response parses the form independently of the code that built it. A quote or line break left
    // bare in a name would end the field early and give other names or extra headers here.
    const form = await new Response(body, { headers: { 'content-type': contentType } }).formData()
    const files = form.getAll('file').map((file) => file as File)
    expect(files.map(({ name, type }) => [name, type])).toEqual([
      ['报价 "A".png', 'image/png'],
      ['a\r\nX: y', 'application/octet-stream'],
    ])
    expect(await files[0]?.arrayBuffer()).toEqual(await content.arrayBuffer())
  })
})

/** Accepts connections and neither reads nor speaks. */
const silent = () => listen(net.createServer({ pauseOnConnect: true }))

/**
 * Nine bytes are announced and four sent while the socket stays open, so the client has to wait
 * for the rest and does not see the answer break off.
 */
const halfAnAnswer = () =>
  saying('HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\nhalf', { hangUp: false })

const megabytes = (count: number) => new Blob([new Uint8Array(count << 20).fill(7)])

describe('a server that hangs', () => {
  // The requests are functions, so each server starts only when its test runs. With https the
  // socket does connect, but the TLS handshake gets no reply, so it is the connect limit that runs
  // out. The upload needs 20 MB to outgrow the system's buffers; a small one would be taken
  // without anybody reading it.
  const stages: [string, HttpFailure, () => Promise<HttpRequest>][] = [
    [
      'before it is connected',
      'connect_timeout',
      async () => ({ method: 'GET', url: (await silent()).replace('http', 'https') }),
    ],
    [
      'during an upload',
      'send_timeout',
      async () => ({ method: 'POST', url: await silent(), body: megabytes(20) }),
    ],
    ['before it answers', 'receive_timeout', async () => ({ method: 'GET', url: await silent() })],
    [
      'within its answer',
      'receive_timeout',
      async () => ({ method: 'GET', url: await halfAnAnswer() }),
    ],
  ]

  test.each(stages)('%s is given up', async (_, failure, request) => {
    const limits = { connectTimeout: 5000, sendTimeout: 5000, receiveTimeout: 5000 }
    // "send_timeout" names the option "sendTimeout". That one gets 100 ms and the others 5
    // seconds, so a step that went by the wrong limit would not end with the expected kind.
    const limit = failure.replace('_timeout', 'Timeout')
    expect(await failureOf({ ...(await request()), ...limits, [limit]: 100 })).toBe(failure)
  })

  test.each(stages)('%s: the user can cancel', async (_, _failure, request) => {
    // No time limits are given, so the default of 60 seconds holds and the signal is what ends the
    // request.
    const signal = AbortSignal.timeout(100)
    expect(await failureOf({ ...(await request()), signal })).toBe('cancelled')
  })
})

describe('large bodies', () => {
  test('20 MB go there and back, with progress', async () => {
    const url = await serving(async (request, response) => {
      const body = Buffer.concat(await request.toArray())
      response.setHeader('content-length', body.length).end(body)
    })
    const size = 20 << 20
    const sent: number[] = []
    const received: number[] = []
    const response = await sendHttp({
      method: 'POST',
      url,
      body: megabytes(20),
      onSendProgress: (count, total) => sent.push(count / total),
      onReceiveProgress: (count, total) => received.push(count / total),
    })
    expect(response.body.length).toBe(size)
    expect(response.body.every((byte) => byte === 7)).toBe(true)
    for (const progress of [sent, received]) {
      // The upload goes out in pieces of 131,072 bytes, which makes 160 steps for 20 MB. The head
      // is left out of the count, so the last step comes to exactly 1.
      expect(progress.length).toBeGreaterThan(100)
      expect(progress).toEqual(progress.toSorted((a, b) => a - b))
      expect(progress.at(-1)).toBe(1)
    }
  })

  test('upload progress stands still when the server does', async () => {
    let reached = 0
    await failureOf({
      method: 'POST',
      url: await silent(),
      body: megabytes(40),
      sendTimeout: 200,
      onSendProgress: (sent, total) => (reached = sent / total),
    })
    // Some pieces fit into the system's buffers although nobody reads them, hence more than 0.
    // Progress is told after a write has finished, so it stops once the buffers are full, far from
    // half of 40 MB.
    expect(reached).toBeGreaterThan(0)
    expect(reached).toBeLessThan(0.5)
  })

  test.each([
    ['hangs up', { hangUp: true }],
    ['takes no more of it', { hangUp: false }],
  ])('a refused upload gets its answer although the server %s', async (_, behaviour) => {
    // The server answers after the first data it gets. If it then hangs up, the failed sending is
    // passed over and the answer still read; if it stops reading, the sending stays stuck, and the
    // answer must be taken up without waiting for it.
    const answer = 'HTTP/1.1 413 Too Large\r\nContent-Length: 3\r\n\r\nbig'
    const url = await saying(answer, behaviour)
    const response = await sendHttp({ method: 'POST', url, body: megabytes(40) })
    expect([response.status, response.text()]).toEqual([413, 'big'])
  })

  test('a download goes out in chunks no faster than they are taken, an error does not', async () => {
    let status = 200
    const url = await serving((_, response) => {
      response.writeHead(status).end(Buffer.alloc(1 << 20, 7))
    })
    let taken = 0
    let busy = false
    const download = () =>
      sendHttp({
        method: 'GET',
        url,
        async onChunk(chunk) {
          // The timer below gives further data the chance to arrive while this chunk is still
          // being handled. A chunk handed over before the earlier promise was fulfilled would find
          // busy set.
          expect(busy).toBe(false)
          busy = true
          await new Promise((resolve) => setTimeout(resolve))
          busy = false
          taken += chunk.length
        },
      })
    expect((await download()).body.length).toBe(0)
    expect(taken).toBe(1 << 20)
    status = 404
    expect((await download()).body.length).toBe(1 << 20)
    // The count has not moved since the first download: the content of the 404 went into the body
    // and not to onChunk.
    expect(taken).toBe(1 << 20)
  })
})
