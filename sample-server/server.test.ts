/*
 * Runs a sample server and talks to it over real HTTP and WebSocket connections, checking sign-in,
 * tokens, faulty requests, uploads, device binding and the means for disturbing it on purpose. A
 * new server is started before each test and closed after it, because tests change passwords,
 * token lifetimes and bindings. `send` adds the address and the method, `post` builds on it for
 * JSON calls, and `signIn` builds on `post` to get a token. The tests pass that token on as a
 * header.
 */
import { once } from 'node:events'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { WebSocket } from 'ws'
import { startSampleServer, type SampleServer } from './server.ts'

/**
 * An `err_code` of 0 means success. Many refusals arrive with HTTP status 200, so this code has to
 * be checked, not the status. The type is not verified when an answer is parsed.
 */
interface Envelope {
  err_code: number
  err_msg: string
  result: Record<string, unknown>
}

const day = 24 * 3_600_000
/**
 * The device named here is the one that the binding test rejects and accepts again, which is why
 * these credentials stop and start working there.
 */
const credentials = { app_id: 'app', device_id: 'phone-1', user_name: 'demo', password: 'demo123' }

let server: SampleServer
beforeEach(async () => {
  server = await startSampleServer()
})
afterEach(() => server.close())

/**
 * `options` is spread last, so a caller can replace POST, as the downloads do with GET.
 */
const send = (path: string, options: RequestInit) =>
  fetch(`http://127.0.0.1:${server.port}${path}`, { method: 'POST', ...options })

async function post(path: string, body: object, headers = {}): Promise<Envelope> {
  const response = await send(`/app/v1/${path}`, {
    headers: { 'content-type': 'application/json', language: 'en', ...headers },
    body: JSON.stringify(body),
  })
  return response.json()
}

/**
 * The result has the shape of a headers object for `post`, but also serves as the body where an
 * endpoint takes the token there, as `token/refresh` does.
 */
async function signIn(userName = 'demo'): Promise<{ token: string }> {
  const { result } = await post('login', { ...credentials, user_name: userName })
  return { token: `${result.token}` }
}

test('a port that is taken is reported', async () => {
  // Asks for the port that the running server holds. The failure has to arrive as a rejected
  // promise for the caller to catch.
  await expect(startSampleServer({ port: server.port })).rejects.toThrow('EADDRINUSE')
})

test('signs in and tells who the user is and what he may do', async () => {
  const login = await post('login', credentials)
  expect(login).toMatchObject({ err_code: 0, result: { personal_name: '沈嘉宁' } })
  expect(Date.parse(`${login.result.expired_at}`)).toBeGreaterThan(Date.now() + day / 2)

  const { result } = await post('system/login-user', { size: 128 }, { token: login.result.token })
  expect(result).toMatchObject({ e_name: 'Jenny Shen', is_admin: false, manage_type: 2 })
  expect(`${result.modules}`.split(',')).toContain('1700')
  expect(result.authority).toHaveProperty('1700', expect.arrayContaining([170001]))
  // All of the sales departments below the manager's own, and nobody else.
  expect(result.manage_user).toHaveLength(9)
})

const json = { 'content-type': 'application/json' }
// The columns are the case, path, body, headers, HTTP status and a pattern for the message. One
// pattern serves both languages: a field name must appear untranslated in each, while the last two
// rows offer an alternative per language.
test.each([
  ['an unknown path', 'sale/nothing', '{}', json, 404, 'sale/nothing'],
  ['a missing field', 'login', '{"app_id":"app","password":"x"}', json, 200, 'user_name'],
  ['an empty field', 'token/refresh', '{"token":""}', json, 200, 'token'],
  ['an unknown field', 'login', '{"app":"x"}', json, 200, 'app'],
  ['a field of another type', 'login', '{"app_id":7}', json, 200, 'app_id'],
  ['half a JSON', 'login', '{"app_id":"ap', json, 200, 'JSON'],
  ['a list for an object', 'login', '[]', json, 200, 'JSON'],
  ['JSON under another type', 'login', '{}', { 'content-type': 'text/plain' }, 200, 'content-type'],
  ['no token', 'system/version', '', json, 200, 'sign in first|请先登录'],
  ['an unknown token', 'system/version', '', { ...json, token: 'x' }, 200, 'not valid|已失效'],
])(
  'names what is wrong with %s in both languages',
  async (_, path, body, headers, status, what) => {
    // `Promise.all` keeps the order of the languages whichever answer comes first, so index 0 is
    // Chinese and index 1 English. `send` is used because `post` could not produce half a JSON or
    // another content type.
    const messages = await Promise.all(
      ['zh', 'en'].map(async (language) => {
        const response = await send(`/app/v1/${path}`, { body, headers: { ...headers, language } })
        const envelope: Envelope = await response.json()
        expect(response.status).toBe(status)
        expect(envelope.err_code).toBeGreaterThan(0)
        expect(envelope.err_msg).toMatch(new RegExp(what))
        return envelope.err_msg
      }),
    )
    expect(messages[0]).toMatch(/[\u4e00-\u9fff]/)
    expect(messages[1]).not.toMatch(/[\u4e00-\u9fff]/)
  },
)

test('an expired token is good for nothing but a new one, and after 15 days not even for that', async () => {
  const old = await signIn()
  server.store.expireTokens()
  expect((await post('system/version', {}, old)).err_msg).toContain('expired')
  expect((await post('login-check', { app_id: 'app', ...old })).err_code).toBe(0)

  const { result } = await post('token/refresh', old)
  expect((await post('system/version', {}, { token: result.token })).result.version).toBe('5.2')

  // A negative lifetime creates a token that ran out 15 days ago, so no waiting is needed. It must
  // be set before signing in.
  server.store.tokenLifetime = -15 * day
  const ancient = await signIn()
  expect((await post('token/refresh', ancient)).err_msg).toContain('expired')
})

test('a changed password replaces the old one', async () => {
  const headers = await signIn()
  const change = (old_password: string) =>
    post('system/change-password', { old_password, new_password: ' new ' }, headers)
  expect((await change('demo124')).err_msg).toBe('The old password is wrong')
  expect((await change('demo123')).err_code).toBe(0)
  expect((await post('login', credentials)).err_msg).toContain('wrong')
  expect((await post('login', { ...credentials, password: ' new ' })).err_code).toBe(0)
})

/**
 * No content type is given: `fetch` derives it from the form data, including the boundary without
 * which the server could not split the parts.
 */
function upload(content: BlobPart, name: string, headers: Record<string, string>) {
  const body = new FormData()
  body.append('upload', new Blob([content]), name)
  return send('/file/upload/2', { body, headers })
}

test('an uploaded file comes back as it was sent, and a picture can become the avatar', async () => {
  const headers = await signIn()
  // The pattern runs through every byte value from 0 to 255, so any treatment as text would damage
  // it. It is no real picture either, so the `image/png` expected below has to come from the file
  // name.
  const bytes = Uint8Array.from({ length: 300_000 }, (_, index) => index % 256)
  const file: Record<string, string> = await (await upload(bytes, '我的 头像.png', headers)).json()
  expect(file).toMatchObject({ name: '我的 头像.png', size: bytes.length, suffix: '.png' })

  expect((await post('system/change-avatar', { file_guid: file.guid }, headers)).err_code).toBe(0)
  for (const path of [file.url, file.thumb_url, '/file/image/avatar?user_code=demo']) {
    const response = await send(`${path}`, { method: 'GET' })
    expect(response.headers.get('content-type')).toBe('image/png')
    expect(Buffer.from(await response.arrayBuffer()).equals(bytes)).toBe(true)
  }
})

test('an upload needs a token and the right field', async () => {
  // Uploads answer with real HTTP statuses, 401 and 400, and not with an envelope under status
  // 200.
  expect((await upload('x', 'x.txt', {})).status).toBe(401)
  const response = await send('/file/upload/2', { body: new FormData(), headers: await signIn() })
  expect([response.status, await response.text()]).toEqual([400, expect.stringContaining('upload')])
})

test('only an administrator decides about devices, and a rejected one cannot sign in', async () => {
  const application = { name: '沈', mobile: '13800000003', device_type: 'ios', remark: 'new phone' }
  await post('bind/request', { device_id: 'phone-1', ...application })
  // The request becomes record 4, and after its deletion three are left. Status 0 is a request
  // still open, 2 a rejected one and 1 an accepted one.
  const record = { id: 4, device_id: 'phone-1' }

  expect((await post('bind/list', {}, await signIn())).err_code).toBe(403)
  const boss = await signIn('boss')
  expect((await post('bind/list', {}, boss)).result).toContainEqual(
    expect.objectContaining({ ...record, ...application, status: 0 }),
  )
  await post('bind/check', { ...record, status: 2 }, boss)
  expect((await post('login', credentials)).err_msg).toContain('not bound')
  await post('bind/check', { ...record, status: 1 }, boss)
  expect((await post('login', credentials)).err_code).toBe(0)
  await post('bind/delete', record, boss)
  expect((await post('bind/list', {}, boss)).result).toHaveLength(3)
})

/**
 * `once` rejects when the socket emits an error, so a refused handshake surfaces here with its
 * HTTP status in the message. The ping has to wait for the open event, as `ws` throws while still
 * connecting.
 */
async function openSocket(path: string, headers: Record<string, string>) {
  const socket = new WebSocket(`ws://127.0.0.1:${server.port}/app/v1/${path}`, { headers })
  await once(socket, 'open')
  socket.ping()
  await once(socket, 'pong')
}

test('the message socket opens for a good token only, and answers pings', async () => {
  await openSocket('ws/message', await signIn())
  await expect(openSocket('ws/message', { token: 'x' })).rejects.toThrow('401')
  await expect(openSocket('ws/other', await signIn())).rejects.toThrow('404')
})

test('goes wrong where a test wants it to, and remembers the requests without their secrets', async () => {
  // The body is cut off on purpose, so it is read as text through `send`; `post` would fail on
  // parsing it.
  server.disturb('login', { status: 502, body: '{"err_co' })
  const response = await send('/app/v1/login', { headers: json, body: JSON.stringify(credentials) })
  expect([response.status, await response.text()]).toEqual([502, '{"err_co'])
  // Arrays must match in length too, so exactly one request is recorded, even though its answer
  // was disturbed.
  expect(server.requests).toMatchObject([
    { path: 'login', method: 'POST', body: { user_name: 'demo', password: '***' } },
  ])

  server.disturb('login', { hang: true })
  const signal = AbortSignal.timeout(100)
  await expect(send('/app/v1/login', { signal })).rejects.toThrow('aborted')

  server.disturb('login', { delay: 50 })
  const start = performance.now()
  const headers = await signIn()
  // Leaves 5 ms of room below the 50 ms asked for, since timers are not exact.
  expect(performance.now() - start).toBeGreaterThan(45)

  await post('system/version', {}, headers)
  expect(server.requests.at(-1)?.headers.token).toBe('***')
})
