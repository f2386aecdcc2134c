/*
 * Runs `ServerRequests` against a sample server that is started once, and checks what callers get,
 * what the user is shown, what is logged and which requests arrive. Before each test a new session
 * signs in and the server's record of requests is emptied. Typically a test sets a faulty answer
 * with `disturb`, makes the call through `outcome` and counts arrivals with `received`. The
 * session, messages and log are shared variables, so the tests must run one after another.
 */
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { loadLocalization } from '@/core/translations'
import { startSampleServer, type SampleServer } from '../../../sample-server/server.ts'
import { onServerMessage, RequestError, ServerRequests } from '.'

// The one text that holds more than itself.
vi.mock('../../../public/locale/zh.json', () => ({
  default: { common: { request_server_error: '%d: %s' } },
}))
vi.mock('../../../public/packages/zarn_common/locale/zh.json', () => ({ default: {} }))

const HOUR = 3_600_000

let server: SampleServer
let session: ServerRequests
let messages: string[]
let log: string[]

beforeAll(async () => {
  server = await startSampleServer()
  vi.stubGlobal('document', { documentElement: {} })
  await loadLocalization({ languageCode: 'zh', countryCode: 'CN' })
  vi.unstubAllGlobals()
})
afterAll(() => server.close())

beforeEach(() => {
  session = serverAt(server.port)
  server.requests.length = 0
  for (const path of ['any', 'token/refresh']) server.disturb(path)
  signIn({ expiresIn: 24 * HOUR })
  onServerMessage((message) => messages.push(message))
  log = []
  vi.spyOn(console, 'debug').mockImplementation((...parts) => log.push(parts.join(' ')))
})
afterEach(() => {
  vi.restoreAllMocks()
  vi.useRealTimers()
})

const serverAt = (port: number) => new ServerRequests({ host: '127.0.0.1', port })

function signIn({ expiresIn }: { expiresIn: number }) {
  const account = server.store.accounts.get('demo')
  if (!account) throw new Error('no sample user')
  session.token = server.store.issueToken(account).token
  // Only the session hears of this expiry: the token itself is fresh, so the server takes it even
  // where the session holds it for expired.
  session.expiredAt = new Date(Date.now() + expiresIn)
}

const loadProfile = () => session.loadData('system/login-user', { data: { size: 1 } })
const received = (path: string) => server.requests.filter((request) => request.path === path)

/** What a call ends with, and what it has the user shown. */
async function outcome(call: Promise<unknown>) {
  // A new list for each call, so that several outcomes in one test don't mix; the listener pushes
  // to whichever list the variable holds.
  messages = []
  const end = await call.then(
    (value) => ({ value }),
    (error: unknown) => ({ error: error instanceof RequestError ? error.message : error }),
  )
  return { ...end, shown: messages }
}

const done = (value: unknown) => ({ value, shown: [] })
const shown = (value: unknown) => ({ value, shown: ['no'] })

describe('the answer of the server', () => {
  const failed = { error: 'no', shown: [] }
  // A text that the mocked translations lack comes out as its key.
  const unexplained = { error: 'common.request_exception', shown: [] }
  const rows = { rows: 1 }

  it.each([
    // The answer, and what writeData, getPostDataList and postForResult make of it.
    [{ err_code: 0, result: rows }, done(rows), done(undefined), done(true)],
    [{ err_code: 0, result: [1, 2] }, done({ data: [1, 2] }), done([1, 2]), done(true)],
    [{ err_code: 0, result: false }, done({ data: false }), done(undefined), done(true)],
    [{ err_code: 0, result: null }, done({}), done(undefined), done(true)],
    [{ err_code: 3, err_msg: 'no', result: null }, failed, shown(undefined), failed],
    [
      { err_code: 3, result: null },
      unexplained,
      { value: undefined, shown: [unexplained.error] },
      unexplained,
    ],
    [
      { err_code: 3, err_msg: 'no', result: rows },
      { error: 'no', shown: ['no'] },
      shown(undefined),
      shown(false),
    ],
  ])('%j', async (answer, data, list, result) => {
    server.disturb('any', { body: JSON.stringify(answer) })
    expect(await outcome(session.writeData('any'))).toEqual(data)
    // A success with a null result is the one case where the two differ: writeData answers an
    // empty map, loadData nothing.
    const asked = answer.err_code || answer.result !== null ? data : done(undefined)
    expect(await outcome(session.loadData('any'))).toEqual(asked)
    expect(await outcome(session.getPostDataList('any'))).toEqual(list)
    expect(await outcome(session.postForResult('any'))).toEqual(result)
  })

  it('changes only the counts that it tells', async () => {
    const pageCounts = { row_count: 1, page_count: 2 }
    server.disturb('any', { body: '{"err_code":0,"result":[],"row_count":40}' })
    await session.getPostDataList('any', { pageCounts })
    expect(pageCounts).toEqual({ row_count: 40, page_count: 2 })
  })
})

describe('a failure gives one message:', () => {
  // The message keeps 200 characters of the page after style and tags are gone and the line break
  // has become a space: "Bad Gateway " takes 12, which leaves 188 dots.
  const errorPage = `<style>p { color: red }</style><h1>Bad\nGateway</h1><p>${'.'.repeat(9999)}`

  it.each([
    ['an answer with status 500', { status: 500 }, '500'],
    ['a refusal with a status', { status: 401, body: '{"err_msg":"expired"}' }, '401: expired'],
    ['an error page', { status: 502, body: errorPage }, `502: Bad Gateway ${'.'.repeat(188)}`],
    ['an unknown path', {}, 'common.request_not_found'],
    ['half a JSON', { body: '{"err_code":0,"res' }, 'common.request_exception'],
    ['an answer that is no envelope', { body: '[]' }, 'common.request_exception'],
    ['a server that hangs', { hang: true }, 'common.request_receive_timeout'],
  ])('%s', async (_, disturbance, message) => {
    server.disturb('any', disturbance)
    const call = session.writeData('any', { timeout: 200 })
    expect(await outcome(call)).toEqual({ error: message, shown: [] })
  })

  it('a server that is off, and none at all', async () => {
    const off = await startSampleServer()
    await off.close()
    const failureOf = (session: ServerRequests) => outcome(session.writeData('any'))
    expect(await failureOf(serverAt(off.port))).toMatchObject({ error: 'common.request_error' })
    const nowhere = new ServerRequests(undefined)
    expect(await failureOf(nowhere)).toMatchObject({ error: 'common.no_server' })
  })

  it('none for an unknown path that the caller reckons with', async () => {
    const options = { notFoundIsError: false }
    const expected = { value: undefined, shown: [] }
    expect(await outcome(session.writeData('any', options))).toEqual(expected)
    expect(await outcome(session.loadDataList('any', options))).toEqual({ ...expected, value: [] })
  })
})

it('tells a cancelled upload from a failed one', async () => {
  server.disturb('/file/upload/1', { hang: true })
  const abort = new AbortController()
  // The server never answers, so it is the abort after 50 ms that ends the upload. `cancelled` is
  // true only for an HttpError of that kind; a timeout would not match.
  const upload = session.postMultipart('/file/upload/1', [], { basePath: '', signal: abort.signal })
  setTimeout(() => abort.abort(), 50)
  await expect(upload).rejects.toMatchObject({ cancelled: true })
})

it('waits a minute for an answer, and five minutes after an upload', async () => {
  // Only the timeouts are faked: the network and setImmediate must go on for the request to reach
  // the server.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const calls = {
    any: [(path: string) => session.postRequest(path), 60_000],
    upload: [(path: string) => session.postMultipart(path, []), 300_000],
  } as const
  for (const [path, [call, timeout]] of Object.entries(calls)) {
    server.disturb(path, { hang: true })
    let end = 'none yet'
    call(path).catch((error: Error) => {
      end = error.message
    })
    // The clock may move only once the request has arrived, or the wait for an answer might not
    // have begun.
    while (!received(path).length) await new Promise(setImmediate)
    await vi.advanceTimersByTimeAsync(timeout - 1)
    expect(end).toBe('none yet')
    await vi.advanceTimersByTimeAsync(1)
    expect(end).toBe('common.request_receive_timeout')
  }
})

it('signs in without a token, and asks everything else with it', async () => {
  await Promise.allSettled(['login', 'any'].map((path) => session.postRequest(path)))
  const query = { app: 'a&b' }
  await session.getRequest('/upgrade/check-version', { basePath: '', queryParameters: query })

  const headers = { language: 'zh', 'content-type': 'application/json' }
  expect(received('login')[0]?.headers).toMatchObject(headers)
  expect(received('login')[0]?.headers).not.toHaveProperty('token')
  expect(received('any')[0]?.headers).toMatchObject({ ...headers, token: '***' })
  expect(received('/upgrade/check-version')[0]).toMatchObject({ method: 'GET' })
})

// Only a real scheme counts: the host httpd.local and the path http.png begin with the same
// letters and are still completed. The port is added after https too, and without a server an
// address stays as it is.
it.each([
  ['erp.local', 'file/a.png', 'http://erp.local:80/file/a.png'],
  ['https://erp.local', '/file/a.png', 'https://erp.local:80/file/a.png'],
  ['httpd.local', 'http.png', 'http://httpd.local:80/http.png'],
  ['erp.local', 'https://other/a.png', 'https://other/a.png'],
  ['erp.local', '', ''],
])('on %s the address of "%s" is "%s"', (host, address, full) => {
  expect(new ServerRequests({ host, port: 80 }).resolveServerUrl(address)).toBe(full)
  expect(new ServerRequests(undefined).resolveServerUrl(address)).toBe(address)
})

// Rows that are no maps are dropped, and null, {} and a null under "data" count as an empty list;
// a map with other content is an error, as is a refusal even when it brings a list.
it('answers a list or says why there is none', async () => {
  const answers = [
    ['{"err_code":0,"result":[{"a":1},2]}', { value: [{ a: 1 }], shown: [] }],
    ...['null', '{}', '{"data":null}', '[]'].map(
      (result) => [`{"err_code":0,"result":${result}}`, { value: [], shown: [] }] as const,
    ),
    ['{"err_code":3,"err_msg":"no","result":[1]}', { error: 'no', shown: [] }],
    ['{"err_code":0,"result":{"a":1}}', { error: 'common.request_exception', shown: [] }],
  ] as const
  for (const [body, expected] of answers) {
    server.disturb('any', { body })
    expect(await outcome(session.loadDataList('any'))).toEqual(expected)
  }
})

// A null result is an empty list to loadDataList, but a 204 has no envelope at all and fails.
it('takes an answer without content for no list', async () => {
  server.disturb('any', { status: 204 })
  for (const call of ['getPostDataList', 'loadDataList'] as const) {
    const failed = { error: 'common.request_exception', shown: [] }
    expect(await outcome(session[call]('any'))).toEqual(failed)
  }
})

describe('the token', () => {
  // The session exchanges a token with 1.5 hours left but not one with 2.2, and one that ran out
  // ten days ago but not sixteen, which is sent as it is. The ten requests start together and
  // share a single exchange.
  it.each([
    [2.2 * HOUR, 0],
    [1.5 * HOUR, 1],
    [-10 * 24 * HOUR, 1],
    [-16 * 24 * HOUR, 0],
  ])('that expires in %d ms is exchanged %d times for ten requests', async (expiresIn, times) => {
    signIn({ expiresIn })
    const { token } = session
    await Promise.all(Array.from({ length: 10 }, loadProfile))
    expect(received('token/refresh')).toHaveLength(times)
    expect(session.token === token).toBe(times === 0)
  })

  it('that has just come is good, however far ahead the clock of the device is', async () => {
    // By the device's clock this token ran out an hour ago, yet it is used without an exchange; an
    // hour after its arrival the session exchanges it.
    const expired_at = new Date(Date.now() - HOUR).toISOString()
    await session.takeToken({ token: session.token, expired_at })
    await loadProfile()
    expect(received('token/refresh')).toEqual([])
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + HOUR })
    await loadProfile()
    expect(received('token/refresh')).toHaveLength(1)
  })

  it('outlives an answer without a new one', async () => {
    signIn({ expiresIn: HOUR })
    const { token } = session
    server.disturb('token/refresh', { body: '{"err_code":0,"result":{}}' })
    await loadProfile()
    expect(session.token).toBe(token)
  })

  it('serves while it is good, also when no new one comes', async () => {
    server.disturb('token/refresh', { status: 500 })
    // With an hour left, a failed exchange is passed over and the old token serves; once it has
    // run out, the failure of the exchange is what the caller gets.
    signIn({ expiresIn: HOUR })
    expect(await loadProfile()).toBeDefined()
    signIn({ expiresIn: -HOUR })
    await expect(loadProfile()).rejects.toThrow('500')
  })

  it('is left alone for a while where its exchange fails or takes long', async () => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
    for (const disturbance of [{ status: 500 }, { hang: true }]) {
      server.requests.length = 0
      server.disturb('token/refresh', disturbance)
      signIn({ expiresIn: 1.5 * HOUR })
      const first = loadProfile()
      while (!received('token/refresh').length) await new Promise(setImmediate)
      // Three seconds are enough for the session to stop waiting for a hanging exchange and send
      // the request with the old token.
      await vi.advanceTimersByTimeAsync(3000)
      expect(await first).toBeDefined()
      expect(await loadProfile()).toBeDefined()
      expect(received('token/refresh')).toHaveLength(1)
      // Six minutes on, the session tries an exchange again; otherwise the next round would wait
      // forever for that request in its loop.
      vi.setSystemTime(Date.now() + HOUR / 10)
    }
  })

  it('that the server refuses is exchanged once, and the request repeated', async () => {
    signIn({ expiresIn: 24 * HOUR })
    // The session still reckons with 24 hours, so it learns of the expiry only from the refusals,
    // and both calls share one exchange.
    server.store.expireTokens()
    expect(await Promise.all([loadProfile(), loadProfile()])).toMatchObject([{}, {}])
    expect(received('token/refresh')).toHaveLength(1)
    // Refused again after the exchange, the request isn't sent a third time.
    server.disturb('any', { status: 401 })
    await outcome(session.getRequest('any'))
    expect(received('any')).toHaveLength(2)

    session.token = 'forged'
    server.requests.length = 0
    expect(await outcome(loadProfile())).toMatchObject({ error: expect.stringMatching(/登录/) })
    expect(received('system/login-user')).toHaveLength(1)
  })

  it('is not asked for anew as long as the server exchanges it', async () => {
    const signInAgain = vi.fn(async () => {})
    Object.assign(session, { signInAgain })
    // This path stays refused whatever token comes. While exchanges succeed, even with the same
    // token, that isn't taken for a lost sign-in; only a refused exchange calls signInAgain.
    server.disturb('any', { status: 401 })
    server.disturb('token/refresh', {
      body: JSON.stringify({ err_code: 0, result: { token: session.token } }),
    })
    await outcome(session.writeData('any'))
    expect(signInAgain).not.toHaveBeenCalled()
    server.disturb('token/refresh', { status: 401 })
    await outcome(session.writeData('any'))
    expect(signInAgain).toHaveBeenCalledOnce()
  })

  it('does not change after a sign-out', async () => {
    signIn({ expiresIn: HOUR })
    server.disturb('token/refresh', { delay: 100 })
    const call = outcome(loadProfile())
    // The exchange must be on its way before the session ends, or its late answer would not be
    // tested.
    await vi.waitUntil(() => received('token/refresh').length)
    const { token } = session
    session.end()
    expect(await call).toEqual({ error: '', shown: [] })
    expect(session.token).toBe(token)
  })
})

it('writes no secret into the log or a message', async () => {
  // The quote and the backslash are escaped in JSON, and escaped again in `accounts`, a JSON text
  // inside the data, so a simple search for the closing quote would miss where a value ends.
  const secrets = { password: 'geheim1"x', old_password: 'geheim2\\', accessToken: 'geheim3' }
  const data = { user_name: 'demo', ...secrets, accounts: JSON.stringify([secrets]) }
  server.disturb('any', { body: JSON.stringify({ err_code: 1, result: data }) })
  await outcome(session.writeData('any', { data }))
  // Cut short, the body no longer parses as JSON, and a failure's message may quote such text.
  server.disturb('any', { status: 500, body: JSON.stringify(data).slice(0, -5) })
  const { error } = { error: '', ...(await outcome(session.writeData('any', { data }))) }
  // Shows that the data were logged at all, so the next check can't pass on an empty log.
  expect(log.join()).toContain('"user_name":"demo"')
  expect(log.join() + error).not.toContain('geheim')
})
