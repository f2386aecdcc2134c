/*
 * Starts one host on a free port over a temporary folder and talks to it through real connections.
 * The first group asks for files with plain HTTP requests; the second opens web sockets at "/tcp"
 * and runs the page's own stream code through them against small servers. All tests share `host`,
 * which exists only once `beforeAll` has run, and the folder is removed after the host has closed.
 */
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, request as httpRequest, type RequestListener } from 'node:http'
import net from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { gunzipSync } from 'node:zlib'
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest'
import { WebSocket } from 'ws'
import { sendHttp } from '@/platform/http'
import { installStreamOpener } from '@/platform/streams'
import { openBridgeStream } from '@/platform/streams/bridge-streams'
import { listenForTest } from '../tests/unit/listen.ts'
import { startHost } from './server.ts'

const folder = mkdtempSync(join(tmpdir(), 'host-'))
const root = join(folder, 'dist')
/**
 * The name holds a quote, an ampersand and angle brackets, signs with a meaning of their own in
 * the HTML attribute that the list is written into.
 */
const servers = [{ name: '"A" & <b>', host: '127.0.0.1', port: 8080 }]
let host: Awaited<ReturnType<typeof startHost>>

beforeAll(async () => {
  mkdirSync(join(root, 'assets/icons'), { recursive: true })
  // Both secrets lie beside the served folder. The path of 'distant.txt' also begins with the same
  // letters as 'dist', so a comparison without the separator after the folder's name would let it
  // through.
  const files = {
    'dist/index.html': '<html><head></head></html>',
    'dist/assets/index-B4_x-9aZ.js': 'let a = 1\n'.repeat(1000),
    'dist/assets/reader.wasm': 'wasm',
    'dist/assets/icons/arrow-straight.svg': '<svg/>',
    'secret.txt': 'secret',
    'distant.txt': 'secret',
  }
  for (const [name, text] of Object.entries(files)) writeFileSync(join(folder, name), text)
  host = await startHost({ root, port: 0, servers })
})

afterAll(async () => {
  await host.close()
  rmSync(folder, { recursive: true })
})

/** As it is written: `fetch` would tidy the path and refuse the headers. */
async function get(path: string, headers: Record<string, string> = {}) {
  // `once` listens for 'error' as well, so a failed connection rejects here instead of leaving the
  // test to hang.
  const request = httpRequest({ port: host.port, host: '127.0.0.1', path, headers }).end()
  const [response] = await once(request, 'response')
  const body = Buffer.concat(await response.toArray())
  return { status: response.statusCode, headers: response.headers, body }
}

describe('files', () => {
  // Only the script may be kept for a year: it lies directly in assets and "B4_x-9aZ" has the
  // eight signs of a hash. "straight" has eight letters after a hyphen too, but its file lies in a
  // subfolder, which `isHashed` doesn't accept. The query "?v=1" is cut off before the path is
  // looked at.
  test.each([
    ['/', 'text/html; charset=utf-8', 'no-cache'],
    [
      '/assets/index-B4_x-9aZ.js?v=1',
      'text/javascript; charset=utf-8',
      'public, max-age=31536000, immutable',
    ],
    ['/assets/reader.wasm', 'application/wasm', 'no-cache'],
    ['/assets/icons/arrow-straight.svg', 'image/svg+xml', 'no-cache'],
  ])('%s has its type and may be kept or not', async (path, type, caching) => {
    const { status, headers } = await get(path)
    expect([status, headers['content-type'], headers['cache-control']]).toEqual([
      200,
      type,
      caching,
    ])
  })

  test('are packed for those who can read that', async () => {
    const path = '/assets/index-B4_x-9aZ.js'
    const plain = await get(path)
    const packed = await get(path, { 'accept-encoding': 'br, gzip' })
    expect(packed.headers['content-encoding']).toBe('gzip')
    // The file is a line of 10 bytes repeated 1000 times, so 10,000 bytes shrink to very few.
    expect(packed.body.length).toBeLessThan(200)
    expect(gunzipSync(packed.body)).toEqual(plain.body)
  })

  // The paths fail at different steps, and each must end as 404. Encoded dots and slashes are
  // decoded before the path is joined, so they lead out of the folder and are turned away there.
  // "%zz" can't be decoded, "%00" is no valid file name, and "/assets" and "//" name folders,
  // which can't be read as files.
  test.each([
    ['/../secret.txt'],
    ['/..%2fsecret.txt'],
    ['/assets/%2e%2e/%2e%2e/secret.txt'],
    ['/..%2fdistant.txt'],
    ['/%00'],
    ['/%zz'],
    ['/assets'],
    ['//'],
    ['/none'],
  ])('%s is not there', async (path) => {
    expect((await get(path)).status).toBe(404)
  })

  // Both requests reach the same address and differ only in the Host header, as when a foreign
  // name resolves to this machine.
  test('a foreign name for this machine is refused', async () => {
    expect((await get('/', { host: `evil.example:${host.port}` })).status).toBe(403)
    expect((await get('/', { host: `localhost:${host.port}` })).status).toBe(200)
  })

  test('the first page names the preset servers', async () => {
    expect(String((await get('/')).body)).toContain('name="preset-servers"')
  })

  test('no foreign page can show the app in a frame', async () => {
    const { headers } = await get('/')
    expect(headers['content-security-policy']).toBe("frame-ancestors 'self'")
  })
})

/**
 * A function, because the port isn't known before `beforeAll` has started the host.
 */
const own = () => `127.0.0.1:${host.port}`

const serve = async (listener: RequestListener) =>
  `http://127.0.0.1:${await listenForTest(createServer(listener))}`

describe('byte streams for the page', () => {
  /** The page's own code, with a socket that says from which page it comes, as browsers do. */
  beforeAll(() => {
    // The `ws` client sends no origin of its own accord, and the host refuses a socket without
    // one.
    class PageSocket extends WebSocket {
      constructor(address: string) {
        super(address, { origin: `http://${own()}` })
      }
    }
    vi.stubGlobal('location', { host: own() })
    vi.stubGlobal('WebSocket', PageSocket)
    installStreamOpener(openBridgeStream)
  })

  // The options are functions because the table is built before the host has a port. In the last
  // row the origin is right and only the Host header is wrong, so that check has to refuse alone.
  test.each([
    ['of a foreign page', () => ({ origin: 'https://evil.example' })],
    ['of another server on this machine', () => ({ origin: 'http://127.0.0.1:1' })],
    ['of no page', () => ({})],
    [
      'under a foreign name',
      () => ({ origin: `http://${own()}`, headers: { host: `evil.example:${host.port}` } }),
    ],
  ])('a request %s is refused', async (_, options) => {
    const socket = new WebSocket(`ws://${own()}/tcp`, options())
    // Asked for 'error' itself, `once` resolves with the error instead of rejecting.
    const [error] = await once(socket, 'error')
    expect(String(error)).toContain('403')
  })

  // "x" fails to parse, "null" parses but has no call number to take out, and five bytes hold the
  // first number of four bytes but not the second. None of them can be answered, so the host ends
  // the socket.
  test.each([
    ['no JSON', 'x'],
    ['nothing', 'null'],
    ['half a head', Buffer.alloc(5)],
  ])('a message with %s ends its page and not the host', async (_, message) => {
    const socket = new WebSocket(`ws://${own()}/tcp`, { origin: `http://${own()}` })
    await once(socket, 'open')
    socket.send(message)
    await once(socket, 'close')
    expect((await get('/')).status).toBe(200)
  })

  test('requests go through to a server and back, many at once', async () => {
    const url = await serve(async (request, response) => {
      response.end(Buffer.concat(await request.toArray()))
    })
    // The sizes run from 0 to 570,000 bytes, so an empty body is among them. Each is filled with
    // its own number, so an answer that went to the wrong request would show.
    const bodies = Array.from({ length: 20 }, (_, i) => Buffer.alloc(i * 30_000, `${i},`))
    const answers = await Promise.all(
      bodies.map((body) => sendHttp({ method: 'POST', url, body: new Blob([body]) })),
    )
    expect(answers.every(({ body }, i) => bodies[i]?.equals(body))).toBe(true)
  })

  test('failures keep their kind', async () => {
    const target = { host: '127.0.0.1', port: 1, timeout: 100 }
    // The limit is raised from 100 ms to 10 seconds here, so that the refused connection is
    // reported before the time is up.
    const nobody = openBridgeStream({ ...target, timeout: 10_000 })
    await expect(nobody).rejects.toMatchObject({ kind: 'unreachable' })
    // This server accepts connections and never says a word, so both ways of starting the
    // encryption run into the limit of 100 ms.
    const port = await listenForTest(net.createServer())
    const encrypted = openBridgeStream({ ...target, port, tls: true })
    await expect(encrypted).rejects.toMatchObject({ kind: 'timeout' })

    const stream = await openBridgeStream({ ...target, port })
    await expect(stream.startTls('localhost')).rejects.toMatchObject({ kind: 'timeout' })
    const open = await openBridgeStream({ ...target, port })
    // Left waiting on purpose: no data will come, so only the close can settle it.
    const reading = open.read()
    open.close()
    await expect(reading).rejects.toMatchObject({ kind: 'closed' })
  })

  test('neither side sends more than the other takes', async () => {
    // 41,943,040 bytes, far more than the buffers on the way should take in.
    const size = 40 << 20
    let sent = 0
    // Paused sockets never read, so the buffers fill up and the upload comes to a halt.
    const deaf = await listenForTest(net.createServer({ pauseOnConnect: true }))
    const upload = sendHttp({
      method: 'POST',
      url: `http://127.0.0.1:${deaf}`,
      body: new Blob([new Uint8Array(size)]),
      sendTimeout: 300,
      onSendProgress: (count) => (sent = count),
    })
    await expect(upload).rejects.toMatchObject({ kind: 'send_timeout' })
    // Progress beyond 20 MiB would mean that bytes are counted as sent while they pile up between
    // the page and the server.
    expect(sent).toBeLessThan(size / 2)

    let delivered = false
    const url = await serve((_, response) => {
      // 'finish' comes once the last bytes have been handed to the system, so it must not come
      // while the reader holds the data back.
      response.end(Buffer.alloc(size)).on('finish', () => (delivered = true))
    })
    const download = sendHttp({
      method: 'GET',
      url,
      async onChunk() {
        // The first chunk is held for 300 ms, time enough for the server to push everything out if
        // nothing slowed it down. The error then ends the download.
        await new Promise((resolve) => setTimeout(resolve, 300))
        throw new Error('enough')
      },
    })
    await expect(download).rejects.toThrow('enough')
    expect(delivered).toBe(false)
  })
})
