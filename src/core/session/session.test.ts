/*
 * Plays sign-in, restart, token exchange and sign-out against a running sample server. Signing in
 * leaves the session both in the settings and in the local database, and a restart refills the
 * settings from what is stored before it restores the session. The server, the settings and the
 * server list are shared by all tests, so whoever disturbs a path or edits the list has to put it
 * back. Calling disturb with a path alone ends the disturbance.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { deleteLocalDatabaseFile } from '@/core/database'
import { serverList } from '@/core/servers'
import { pause } from '@/core/pause'
import { protectText } from '@/platform/key-store'
import { preferences } from '@/platform/preferences'
import { startSampleServer } from '../../../sample-server/server.ts'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import {
  currentSession,
  initAppStore,
  login,
  LoginError,
  onSignInLost,
  restoreSession,
  resumeSession,
  saveAppSettings,
  settings,
  signInAgain,
  signOut,
  startSignedInSession,
  UserSession,
} from '.'
import { AppSettings } from './app-settings'

const server = await connectSampleServer()

async function signIn(userName = 'demo') {
  const session = await login('demo123', userName)
  await startSignedInSession(session)
  // Awaited so that the database row is surely there when a test takes the settings away.
  await session.saveSessionToUserInfo()
  return session
}

/** Starts the app anew, up to the stored session. */
async function restart() {
  // The settings object is refilled, not replaced, because the session code holds on to the same
  // object.
  Object.assign(settings, new AppSettings())
  await initAppStore()
  return restoreSession()
}

/**
 * Turns the rejection into a value, so that a test can compare the error itself.
 */
const failedLogin = () => login('wrong', 'demo').catch((error: unknown) => error)
const wait = (seconds: number) => vi.setSystemTime(Date.now() + seconds * 1000)
const requestsTo = (path: string) => server.requests.filter((request) => request.path === path)

describe('the stored session', () => {
  let session: UserSession
  beforeEach(async () => (session = await signIn()))

  it('holds no readable token', async () => {
    const row = await session.readUserInfo()
    const values = await Promise.all((await preferences.keys()).map(preferences.get))
    expect(row).toMatchObject({ userName: 'demo', guid: session.guid })
    // The readable user name shows that the search covers the stored session; otherwise the
    // missing token below would prove nothing.
    expect(values.join()).toContain('"userName":"demo"')
    expect(JSON.stringify([row, values])).not.toContain(session.token)
  })

  // The session is stored in two places. Each row destroys one of them, and the other must be
  // enough.
  it.each([
    ['from the local database', () => preferences.remove('settings.Repository')],
    ['from the settings', () => deleteLocalDatabaseFile(session.databaseName)],
  ])('comes back after a restart %s', async (_, lose) => {
    const { token, guid, expiredAt } = session
    await lose()
    const restored = await restart()
    expect(restored).toMatchObject({ token, guid, userName: 'demo', expiredAt })
    if (restored) await resumeSession(restored)
    expect(settings).toMatchObject({ userName: 'demo', server: { port: server.port } })
  })

  it('keeps none of the other settings from being stored', async () => {
    // Fails a single encryption, the one that the save needs for the token. The theme must be
    // stored all the same.
    vi.spyOn(crypto.subtle, 'encrypt').mockRejectedValueOnce(new Error('the key store is broken'))
    settings.theme = 'dark'
    expect(await saveAppSettings()).toBe(true)
    await restart()
    expect(settings.theme).toBe('dark')
  })

  it('goes on with the token that it was exchanged for', async () => {
    const { token } = session
    // The request below is refused for its old token, exchanges it and still succeeds. The restart
    // then shows that the new token was stored too.
    server.store.expireTokens()
    await session.loadData('system/login-user', { data: { size: 1 } })
    expect(session.token).not.toBe(token)
    expect(await restart()).toMatchObject({ token: session.token, expiredAt: session.expiredAt })
  })

  it('is tried again with the token that it was exchanged for', async () => {
    // With a stored expiry in the past, resuming exchanges the token first and fails only
    // afterwards, at the profile.
    session.expiredAt = new Date(Date.now() - 1000)
    await saveAppSettings()
    server.disturb('system/login-user', { status: 500 })
    const restored = await restart()
    await expect(restored && resumeSession(restored)).rejects.toThrow()
    server.disturb('system/login-user')
    expect(restored?.token).not.toBe(session.token)
    // The failed attempt must not lose the exchanged token: restoring again has to give that one,
    // not the one it replaced.
    expect(await restoreSession()).toMatchObject({ token: restored?.token })
  })

  it('goes on with the password where the server has forgotten it, and only there', async () => {
    const asked: UserSession[] = []
    onSignInLost(async (lost) => {
      asked.push(lost)
      await signInAgain(lost, 'demo123')
    })
    const { token } = session
    // Now neither the token nor its exchange is accepted, so only the password helps. Both
    // requests running at once must come through.
    server.store.forgetTokens()
    const names = () => session.loadData('system/login-user', { data: { size: 1 } })
    await Promise.all([names(), names()])
    expect(session.token).not.toBe(token)
    expect(asked[0]).toBe(session)

    // Emptied in place, since the listener above keeps pushing into this same array.
    asked.length = 0
    server.store.forgetTokens()
    // A failing exchange does not tell whether the sign-in is over, so nobody may be asked for the
    // password.
    server.disturb('token/refresh', { status: 502 })
    await expect(names()).rejects.toThrow()
    server.disturb('token/refresh')
    expect(asked).toEqual([])
  })

  describe('is looked at after a refusal whose code says nothing of it:', () => {
    const names = () => session.loadData('system/login-user', { data: { size: 1 } })
    // Does nothing unless a test gives it an implementation, as if the user left the question for
    // the password unanswered.
    const asked = vi.fn(async (_session: UserSession) => {})
    beforeEach(() => {
      asked.mockReset()
      onSignInLost(asked)
      server.disturb('system/login-user', { body: '{"err_code":1001,"err_msg":"no"}' })
      // The sign-in of the outer setup has sent requests of its own, which the counts must leave
      // out.
      server.requests.length = 0
    })
    afterEach(() => {
      vi.useRealTimers()
      for (const path of ['system/login-user', 'login-check']) server.disturb(path)
    })
    // Requests for the profile, checks of the sign-in and token exchanges, in this order.
    const counts = () =>
      ['system/login-user', 'login-check', 'token/refresh'].map((path) => requestsTo(path).length)

    it.each([1001, 500])('it is over, and goes on with the password: %d', async (err_code) => {
      server.disturb('system/login-user', { body: JSON.stringify({ err_code, err_msg: 'no' }) })
      asked.mockImplementation((lost) => {
        server.disturb('system/login-user')
        return signInAgain(lost, 'demo123')
      })
      server.store.forgetTokens()
      expect(await Promise.all([names(), names()])).toMatchObject([{}, {}])
      // Two refused requests and their two repeats make 4, while both share one check and one
      // attempt at an exchange.
      expect(counts()).toEqual([4, 1, 1])
    })

    it('it is good, and the refusal meant something else', async () => {
      await Promise.allSettled([names(), names()])
      await expect(names()).rejects.toThrow('no')
      // The first two share a check that finds the sign-in good. The third is refused without
      // another check, and nothing is repeated.
      expect(counts()).toEqual([3, 1, 0])
    })

    it('its token is old, and may only need an exchange', async () => {
      // Moves the clock two hours ahead. Only the date is faked, so the timers that the requests
      // rely on keep running.
      vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 2 * 3_600_000 })
      await expect(names()).rejects.toThrow('no')
      // After the exchange the request is sent once more, and that second refusal is what the
      // caller gets.
      expect(counts()).toEqual([2, 1, 1])
    })

    it('its token is old, and the server keeps to it', async () => {
      vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 2 * 3_600_000 })
      server.disturb('token/refresh', { body: '{"err_code":5,"err_msg":"still good"}' })
      // The first call brings the check and the refused exchange. The second sends its request
      // alone, so the counts end at 2, 1 and 1.
      for (const _ of [1, 2]) await expect(names()).rejects.toThrow('no')
      server.disturb('token/refresh')
      expect(counts()).toEqual([2, 1, 1])
    })

    it('nothing is sent again that a server has failed at, and may have done', async () => {
      vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 2 * 3_600_000 })
      // Same as with code 1001 up to the exchange, but the request is not repeated, because the
      // server may already have carried it out.
      server.disturb('system/login-user', { body: '{"err_code":500,"err_msg":"no"}' })
      await expect(names()).rejects.toThrow('no')
      expect(counts()).toEqual([1, 1, 1])
    })

    it.each([404, 500])('nobody knows, where the check ends with %d', async (status) => {
      // A check that fails itself settles nothing: no exchange, no repeat and no question for the
      // password.
      server.disturb('login-check', { status })
      await expect(names()).rejects.toThrow('no')
      expect(counts()).toEqual([1, 1, 0])
      expect(asked).not.toHaveBeenCalled()
    })
  })

  it('ends with the sign-out, which remembers the user', async () => {
    const tokens: string[] = []
    const { token, cache } = session
    cache.putCachedValue('forms', 1)
    // A listener that fails must stop neither the next listener nor the sign-out.
    session.signOutListeners.add(() => Promise.reject(new Error('push is off')))
    // Notes the token at the moment of the call, which shows that listeners still run with a valid
    // session.
    session.signOutListeners.add(async () => void tokens.push(session.token))
    // Left unanswered on purpose: the sign-out has to cancel it.
    const running = session.loadData('system/login-user')
    await signOut(session)
    await expect(running).rejects.toMatchObject({ cancelled: true })
    expect(tokens).toEqual([token])
    expect(cache.getCachedValue('forms')).toBeUndefined()
    expect(currentSession()).toMatchObject({ signedIn: false, userName: '', token: '' })
    expect(await restart()).toBeUndefined()
    expect(settings).toMatchObject({ userName: 'demo', server: { port: server.port } })
  })

  it('stays ended when the database could not be written', async () => {
    // The row written at sign-in may then still be in the database, and must not bring the session
    // back.
    vi.spyOn(session, 'saveSessionToUserInfo').mockRejectedValue(new Error('disk full'))
    await signOut(session)
    expect(currentSession().signedIn).toBe(false)
    expect(await restart()).toBeUndefined()
  })

  it('stays ended in the other pages of the browser', async () => {
    const key = 'settings.Repository'
    const before = JSON.parse((await preferences.get(key)) ?? '')
    const other = { ...before, userName: 'xuhan', user: { ...before.user, userName: 'xuhan' } }
    // First the other page has signed the user out, then somebody else in. This page's user is
    // still the one it last stored, so the save adopts the stored sign-in and adds only the theme.
    for (const stored of [{ ...before, user: null }, other]) {
      await preferences.set(key, JSON.stringify(stored))
      settings.theme = 'dark'
      // The second time this page knows no more than the first time.
      for (const _ of [1, 2]) await saveAppSettings()
      const kept = JSON.parse((await preferences.get(key)) ?? '')
      expect(kept).toEqual({ ...stored, theme: 'dark' })
    }
  })

  it('takes over the newer token of another page of the browser, if it is his', async () => {
    const key = 'settings.Repository'
    // The spy lets the real call through and records it, so the test can play the other page by
    // calling the registered callback.
    const followed = vi.spyOn(preferences, 'onOtherPage')
    await initAppStore()
    // Picked by key, because the server list registers a callback of its own.
    const [, tellOtherPage] = followed.mock.calls.find(([name]) => name === key) ?? []
    const { token } = session
    const before = (await preferences.get(key)) ?? ''
    const kept = JSON.parse(before)
    // Tokens are stored protected, so the new one has to be protected as well to be readable.
    const newer = { token: await protectText('newer'), expiredAt: '2999-01-01T00:00:00Z' }
    // The token of somebody else comes first and must be ignored; only the user's own replaces the
    // one in use.
    for (const [userName, expected] of [
      ['xuhan', token],
      ['demo', 'newer'],
    ]) {
      const user = { ...kept.user, ...newer, userName }
      tellOtherPage?.(JSON.stringify({ ...kept, userName, user }), before)
      // The callback returns no promise to wait for.
      await pause(50)
      expect(session.token).toBe(expected)
    }
  })

  it('goes on only with the password once another page has signed its user out, and nobody else', async () => {
    const key = 'settings.Repository'
    const asked = vi.fn(async (_session: UserSession) => {})
    onSignInLost(asked)
    const followed = vi.spyOn(preferences, 'onOtherPage')
    await initAppStore()
    // The last one belongs to the call just made, even if the spy has recorded earlier ones.
    const [, tellOtherPage] = followed.mock.calls.findLast(([name]) => name === key) ?? []
    const stored = (await preferences.get(key)) ?? ''
    const kept = JSON.parse(stored)
    const other = JSON.stringify({ ...kept, user: { ...kept.user, userName: 'xuhan' } })
    const nobody = JSON.stringify({ ...kept, user: null })
    const names = () => session.loadData('system/login-user', { data: { size: 1 } })

    // Somebody else signs in and out again elsewhere. The second call names that other user as the
    // one before, so this session is not meant.
    tellOtherPage?.(other, stored)
    tellOtherPage?.(nobody, other)
    await names()
    expect(asked).not.toHaveBeenCalled()

    // Stored before the page is told, as in a real browser, so that later saves find nobody signed
    // in.
    await preferences.set(key, nobody)
    tellOtherPage?.(nobody, stored)
    // The sign-out alone raises the question, before any request has been refused.
    await vi.waitFor(() => expect(asked).toHaveBeenCalledOnce())
    await expect(names()).rejects.toThrow()
    // Whatever is saved meanwhile signs nobody in.
    await saveAppSettings()
    expect(JSON.parse((await preferences.get(key)) ?? '')).toMatchObject({ user: null })

    // With the password given, this page's user is stored again although the other page had signed
    // him out.
    asked.mockImplementation((lost) => signInAgain(lost, 'demo123'))
    expect(await names()).toBeDefined()
    expect(await restart()).toMatchObject({ token: session.token })
  })

  // In the first row this page has signed out before the other user is stored, in the second only
  // afterwards. Either way the stored user is not the one this page kept, so its save must leave
  // him.
  it.each([
    ['that nobody has signed in', () => signOut(session)],
    ['that signs somebody out', async () => {}],
  ])('outlives a page %s', async (_, begin) => {
    await begin()
    const key = 'settings.Repository'
    const stored = { userName: 'xuhan', user: { userName: 'xuhan' } }
    await preferences.set(key, JSON.stringify(stored))
    if (currentSession().signedIn) await signOut(session)
    await saveAppSettings()
    expect(JSON.parse((await preferences.get(key)) ?? '')).toMatchObject(stored)
  })

  it('belongs to the address of its server', async () => {
    const [connection] = serverList.list
    const { port } = server
    // Both names lead to the same machine, but addresses are compared as text, so this counts as
    // another server and its account is cleared.
    serverList.updateServerConnection(0, 'sample', 'localhost', port, true)
    await serverList.saveServerList()
    expect(await restart()).toBeUndefined()
    // A copy of the server with the same company.
    if (connection) connection.guid = session.guid
    // The same account under a different address must not be enough to restore the session.
    await serverList.saveServerList()
    expect(await restart()).toBeUndefined()
    // The tests below need the old address back.
    serverList.updateServerConnection(0, 'sample', '127.0.0.1', port, true)
    await serverList.saveServerList()
  })
})

it('a login stays with the server that it began at', async () => {
  const other = await startSampleServer()
  // Holds the answer back long enough for the default server to change while the login is under
  // way.
  server.disturb('login', { delay: 100 })
  const signingIn = signIn()
  serverList.addServerConnection('other', '127.0.0.1', other.port, true)
  const session = await signingIn
  server.disturb('login')
  expect(session.server?.port).toBe(server.port)
  // The account is noted at the server that was asked, not at the new default.
  expect(serverList.list).toMatchObject([{ guid: session.guid }, { guid: '' }])
  expect(other.requests).toEqual([])
  serverList.removeServerConnection(1)
  // Removing the default leaves the list without one, and later sign-ins need it.
  serverList.setServerDefault(0, true)
  await other.close()
})

it('keeps nothing of a sign-in whose profile does not come', async () => {
  // Leaves "demo" as the remembered user, so that the last line can show that the failed sign-in
  // did not replace him.
  await signOut(await signIn())
  server.disturb('system/login-user', { status: 500 })
  const session = await login('demo123', 'xuhan')
  // The token is exchanged before the profile is asked for.
  session.expiredAt = new Date(Date.now() + 60_000)
  await expect(startSignedInSession(session)).rejects.toThrow('common.request_server_error')
  server.disturb('system/login-user')
  expect(currentSession().signedIn).toBe(false)
  expect(await session.readUserInfo()).not.toMatchObject({ userName: 'xuhan' })
  expect(await restart()).toBeUndefined()
  expect(settings.userName).toBe('demo')
})

describe('the profile', () => {
  it('tells whom the user manages, and for which modules', async () => {
    const session = await signIn('linyue')
    expect(session).toMatchObject({ manageType: 'umtRange', is_admin: false })
    expect(session.managedUsers.map((user) => user.opCode)).toEqual(['xuhan', 'fangzhi'])
    expect(Object.keys(session.managedUsers[0]?.modules ?? {})).not.toEqual([])
    // This user manages by department, so his managed users come with empty module maps.
    const head = await signIn('demo')
    expect(head.manageType).toBe('umtDepart')
    expect(head.managedUsers.map((user) => user.modules)).toContainEqual({})
  })

  it('of the system account is not asked for', async () => {
    server.requests.length = 0
    const session = await signIn('000')
    // The made-up profile also leaves the fields it lacks empty, such as the company name.
    expect(requestsTo('system/login-user')).toEqual([])
    expect(session).toMatchObject({
      is_admin: true,
      personal_name: '系统设置账号',
      company_name: '',
    })
  })
})

describe('a login', () => {
  it('takes the code of the user as the company spells it', async () => {
    const { accounts } = server.store
    const demo = accounts.get('demo')
    // Lets the server accept the login under a second spelling, while the company's own list of
    // users still has "demo".
    if (demo) accounts.set('DEMO', demo)
    const session = await signIn('DEMO')
    accounts.delete('DEMO')
    expect(session.userName).toBe('demo')
    expect(settings.userName).toBe('demo')
  })

  it('may take the server a minute', async () => {
    // Leaves setImmediate real, which the loop below needs to wait until the request has reached
    // the server.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    server.requests.length = 0
    server.disturb('login', { hang: true })
    const ended = vi.fn()
    void login('demo123', 'demo').catch(ended)
    while (!requestsTo('login').length) await new Promise(setImmediate)
    // Nothing may happen after 59 seconds; the one second more completes the minute.
    await vi.advanceTimersByTimeAsync(59_000)
    expect(ended).not.toHaveBeenCalled()
    await vi.advanceTimersByTimeAsync(1000)
    expect(ended).toHaveBeenCalledOnce()
    server.disturb('login')
    vi.useRealTimers()
  })

  it('is refused without a request after three attempts in quick succession', async () => {
    await login('demo123', 'demo')
    server.requests.length = 0
    vi.useFakeTimers({ toFake: ['Date'] })
    for (let attempt = 0; attempt < 3; attempt++) {
      expect(await failedLogin()).toEqual(new LoginError('用户名或密码错误'))
      wait(10)
    }
    // Three failures 10 seconds apart put this attempt 30 seconds after the first. It is refused
    // on the spot, so the server has seen only three.
    expect(await failedLogin()).toEqual(new LoginError('common.login_attempt_limit'))
    expect(requestsTo('login')).toHaveLength(3)
    wait(60)
    await login('demo123', 'demo')
    vi.useRealTimers()
  })

  it('goes on after a restart if the server accepts it, or has no check for that', async () => {
    // Signs in afresh each time, and lifts the disturbance even if resuming fails, so that the
    // next call starts undisturbed.
    const resume = async (disturbance = {}) => {
      const session = await signIn()
      server.disturb('login-check', disturbance)
      await resumeSession(session).finally(() => server.disturb('login-check'))
    }
    await resume()
    // A server that does not know the check counts as accepting the session.
    await resume({ status: 404 })
    expect(currentSession().signedIn).toBe(true)
    await expect(resume({ status: 500 })).rejects.toThrow('common.request_server_error')
    // An answer with an error code is a refusal of the sign-in and ends it, unlike the failing
    // server above, which gives a plain request error.
    await expect(resume({ body: '{"err_code":1}' })).rejects.toThrow(LoginError)
    expect(currentSession().signedIn).toBe(false)
  })
})
