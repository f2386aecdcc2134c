import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { serverList } from '@/core/servers'
import { session } from '@/core/session/user-session'
import { loadLocalization } from '@/core/translations'
import { startSampleServer, type SampleServer } from '../../../sample-server/server.ts'
import {
  getPostData,
  getPostDataList,
  getRequest,
  onServerMessage,
  postForResult,
  postMultipart,
  postRequest,
  RequestError,
} from '.'

const HOUR = 3_600_000

let server: SampleServer
let messages: string[]
let log: string[]

beforeAll(async () => {
  server = await startSampleServer()
  // The one text that holds more than itself.
  vi.stubGlobal('document', { documentElement: {} })
  vi.stubGlobal('fetch', () => Response.json({ common: { request_server_error: '%d: %s' } }))
  await loadLocalization({ languageCode: 'zh', countryCode: 'CN' })
  vi.unstubAllGlobals()
})
afterAll(() => server.close())

beforeEach(() => {
  useServers(server.port)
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

function useServers(current: number, byDefault = current) {
  const connection = { host: '127.0.0.1', guid: '' }
  serverList.list = [
    { ...connection, name: 'current', port: current, isDefault: false },
    { ...connection, name: 'default', port: byDefault, isDefault: true },
  ]
  serverList.currentServer = serverList.list[0]
}

function signIn({ expiresIn }: { expiresIn: number }) {
  const account = server.store.accounts.get('demo')
  if (!account) throw new Error('no sample user')
  session.token = server.store.issueToken(account).token
  session.expiredAt = new Date(Date.now() + expiresIn)
}

const loadProfile = () => getPostData('system/login-user', { data: { size: 1 } })
const received = (path: string) => server.requests.filter((request) => request.path === path)

/** What a call ends with, and what it has the user shown. */
async function outcome(call: Promise<unknown>) {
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
  const rows = { rows: 1 }

  it.each([
    // The answer, and what getPostData, getPostDataList and postForResult make of it.
    [{ err_code: 0, result: rows }, done(rows), done(undefined), done(true)],
    [{ err_code: 0, result: [1, 2] }, done({ data: [1, 2] }), done([1, 2]), done(true)],
    [{ err_code: 0, result: false }, done({ data: false }), done(undefined), done(true)],
    [{ err_code: 0, result: null }, done(undefined), done(undefined), done(true)],
    [{ err_code: 3, err_msg: 'no', result: null }, failed, shown(undefined), failed],
    [
      { err_code: 3, err_msg: 'no', result: rows },
      { error: 'no', shown: ['no'] },
      shown(undefined),
      shown(false),
    ],
  ])('%j', async (answer, data, list, result) => {
    server.disturb('any', { body: JSON.stringify(answer) })
    expect(await outcome(getPostData('any'))).toEqual(data)
    expect(await outcome(getPostDataList('any'))).toEqual(list)
    expect(await outcome(postForResult('any'))).toEqual(result)
  })

  it('changes only the counts that it tells', async () => {
    const pageCounts = { row_count: 1, page_count: 2 }
    server.disturb('any', { body: '{"err_code":0,"result":[],"row_count":40}' })
    await getPostDataList('any', { pageCounts })
    expect(pageCounts).toEqual({ row_count: 40, page_count: 2 })
  })
})

describe('a failure gives one message:', () => {
  const errorPage = `<style>p { color: red }</style><h1>Bad\nGateway</h1><p>${'.'.repeat(9999)}`

  it.each([
    ['an answer with status 500', { status: 500 }, '500: '],
    ['a refusal with a status', { status: 401, body: '{"err_msg":"expired"}' }, '401: expired'],
    ['an error page', { status: 502, body: errorPage }, `502: Bad Gateway ${'.'.repeat(188)}`],
    ['an unknown path', {}, 'common.request_not_found'],
    ['half a JSON', { body: '{"err_code":0,"res' }, 'common.request_exception'],
    ['an answer that is no envelope', { body: '[]' }, 'common.request_exception'],
    ['a server that hangs', { hang: true }, 'common.request_receive_timeout'],
  ])('%s', async (_, disturbance, message) => {
    server.disturb('any', disturbance)
    const call = getPostData('any', { timeout: 200 })
    expect(await outcome(call)).toEqual({ error: message, shown: [] })
  })

  it('a server that is off, and none at all', async () => {
    const off = await startSampleServer()
    await off.close()
    useServers(off.port)
    expect(await outcome(getPostData('any'))).toMatchObject({ error: 'common.request_error' })
    serverList.currentServer = undefined
    expect(await outcome(getPostData('any'))).toMatchObject({ error: 'common.no_server' })
  })

  it('none for an unknown path that the caller reckons with', async () => {
    const call = getPostData('any', { notFoundIsError: false })
    expect(await outcome(call)).toEqual({ value: undefined, shown: [] })
  })
})

it('tells a cancelled upload from a failed one', async () => {
  server.disturb('/file/upload/1', { hang: true })
  const abort = new AbortController()
  const upload = postMultipart('/file/upload/1', [], { basePath: '', signal: abort.signal })
  setTimeout(() => abort.abort(), 50)
  await expect(upload).rejects.toMatchObject({ cancelled: true })
})

it('waits a minute for an answer, and five minutes after an upload', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const calls = {
    any: [postRequest, 60_000],
    upload: [(path: string) => postMultipart(path, []), 300_000],
  } as const
  for (const [path, [call, timeout]] of Object.entries(calls)) {
    server.disturb(path, { hang: true })
    let end = 'none yet'
    call(path).catch((error: Error) => {
      end = error.message
    })
    while (!received(path).length) await new Promise(setImmediate)
    await vi.advanceTimersByTimeAsync(timeout - 1)
    expect(end).toBe('none yet')
    await vi.advanceTimersByTimeAsync(1)
    expect(end).toBe('common.request_receive_timeout')
  }
})

it('asks the default server without a token to sign in, and the current one for all else', async () => {
  const other = await startSampleServer()
  useServers(server.port, other.port)
  await Promise.allSettled(['login', 'bind/request', 'any'].map((path) => postRequest(path)))
  await getRequest('/upgrade/check-version', { basePath: '', queryParameters: { app: 'a&b' } })
  await other.close()

  const headers = { language: 'zh', 'content-type': 'application/json' }
  expect(other.requests.map(({ path }) => path).toSorted()).toEqual(['bind/request', 'login'])
  const login = other.requests.find(({ path }) => path === 'login')
  expect(login?.headers).toMatchObject(headers)
  expect(login?.headers).not.toHaveProperty('token')
  expect(received('any')[0]?.headers).toMatchObject({ ...headers, token: '***' })
  expect(received('/upgrade/check-version')[0]).toMatchObject({ method: 'GET' })
})

describe('the token', () => {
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

  it('outlives an answer without a new one', async () => {
    signIn({ expiresIn: HOUR })
    const { token } = session
    server.disturb('token/refresh', { body: '{"err_code":0,"result":{}}' })
    await loadProfile()
    expect(session.token).toBe(token)
  })

  it('does not come back after a sign-out', async () => {
    signIn({ expiresIn: HOUR })
    server.disturb('token/refresh', { delay: 100 })
    const call = outcome(loadProfile())
    await vi.waitUntil(() => received('token/refresh').length)
    session.token = ''
    await call
    expect(session.token).toBe('')
  })
})

it('writes no secret into the log or a message', async () => {
  const secrets = { password: 'geheim1"x', old_password: 'geheim2\\', accessToken: 'geheim3' }
  const data = { user_name: 'demo', ...secrets, accounts: JSON.stringify([secrets]) }
  server.disturb('any', { body: JSON.stringify({ err_code: 1, result: data }) })
  await outcome(getPostData('any', { data }))
  server.disturb('any', { status: 500, body: JSON.stringify(data).slice(0, -5) })
  const { error } = { error: '', ...(await outcome(getPostData('any', { data }))) }
  expect(log.join()).toContain('"user_name":"demo"')
  expect(log.join() + error).not.toContain('geheim')
})
