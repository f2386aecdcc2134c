import { beforeEach, describe, expect, it, vi } from 'vitest'
import { deleteLocalDatabaseFile, openLocalDatabase } from '@/core/database'
import { serverList } from '@/core/servers'
import { preferences } from '@/platform/preferences'
import { connectSampleServer } from '../../../host/sample-server-for-test.ts'
import {
  checkLogin,
  initAppStore,
  isSessionTokenValid,
  isSessionValid,
  loadSessionFromUserInfo,
  login,
  LoginError,
  session,
  settings,
  signInSteps,
  signOut,
  startSignedInSession,
} from '.'
import { AppSettings } from './app-settings'
import { UserSession } from './user-session'

const server = await connectSampleServer()

async function signIn(userName = 'demo') {
  await login('demo123', userName)
  await startSignedInSession()
}

/** Starts the app anew, up to the stored session. */
async function restart() {
  Object.assign(session, new UserSession())
  Object.assign(settings, new AppSettings())
  serverList.currentServer = undefined
  await initAppStore()
  await loadSessionFromUserInfo(serverList.defaultServer?.guid ?? '', settings.userName)
}

const failedLogin = () => login('wrong', 'demo').catch((error: unknown) => error)
const wait = (seconds: number) => vi.setSystemTime(Date.now() + seconds * 1000)
const requestsTo = (path: string) => server.requests.filter((request) => request.path === path)

describe('the stored session', () => {
  beforeEach(() => signIn())

  it('holds no readable token', async () => {
    const database = await openLocalDatabase(session.guid)
    const rows = await database.query('select * from UserInfo')
    const values = await Promise.all((await preferences.keys()).map(preferences.get))
    expect(rows).toMatchObject([{ userName: 'demo', guid: session.guid }])
    expect(values.join()).toContain('"userName":"demo"')
    expect(JSON.stringify([rows, values])).not.toContain(session.token)
  })

  it.each([
    ['from the local database', () => preferences.remove('settings.Repository')],
    ['from the settings', () => deleteLocalDatabaseFile(session.guid)],
  ])('comes back after a restart %s', async (_, lose) => {
    const { token, guid } = session
    await lose()
    await restart()
    expect(session).toMatchObject({ token, guid, userName: 'demo' })
    expect(isSessionTokenValid()).toBe(true)
  })

  it('ends with the sign-out, which remembers the user', async () => {
    const tokens: string[] = []
    session.signOutListeners.add(() => Promise.reject(new Error('push is off')))
    session.signOutListeners.add(async () => void tokens.push(session.token))
    const { token } = session
    await signOut()
    await signOut()
    expect(tokens).toEqual([token, ''])
    expect(session).toMatchObject({ signedIn: false, modules: [], rights: {} })
    session.signOutListeners.clear()
    await restart()
    expect(settings).toMatchObject({ userName: 'demo', server: { port: server.port } })
    expect(isSessionValid()).toBe(false)
  })
})

it('loads what the app needs in its order before the user counts as signed in', async () => {
  const seen: unknown[] = []
  for (const step of ['dictionaries', 'forms']) {
    signInSteps.push(
      async () => void seen.push([step, session.signedIn, session.modules.length > 0]),
    )
  }
  await signOut()
  await signIn()
  signInSteps.length = 0
  expect(seen).toEqual([
    ['dictionaries', false, true],
    ['forms', false, true],
  ])
  expect(session.signedIn).toBe(true)
})

describe('the profile', () => {
  it('tells whom the user manages, and for which modules', async () => {
    await signIn('linyue')
    expect(session).toMatchObject({ manageType: 'umtRange', is_admin: false })
    expect(session.managedUsers.map((user) => user.opCode)).toEqual(['xuhan', 'fangzhi'])
    expect(Object.keys(session.managedUsers[0]?.modules ?? {})).not.toEqual([])
    await signIn('demo')
    expect(session.manageType).toBe('umtDepart')
    expect(session.managedUsers.map((user) => user.modules)).toContainEqual({})
  })

  it('of the system account is not asked for', async () => {
    server.requests.length = 0
    await signIn('000')
    expect(requestsTo('system/login-user')).toEqual([])
    expect(session).toMatchObject({
      is_admin: true,
      personal_name: '系统设置账号',
      company_name: '',
    })
  })
})

describe('a login', () => {
  it('is refused without a request after three attempts in quick succession', async () => {
    await login('demo123', 'demo')
    server.requests.length = 0
    vi.useFakeTimers({ toFake: ['Date'] })
    for (let attempt = 0; attempt < 3; attempt++) {
      expect(await failedLogin()).toEqual(new LoginError('用户名或密码错误'))
      wait(10)
    }
    expect(await failedLogin()).toEqual(new LoginError('common.login_attempt_limit'))
    expect(requestsTo('login')).toHaveLength(3)
    wait(60)
    await login('demo123', 'demo')
    vi.useRealTimers()
  })

  it('is checked by the server, unless that has no such check', async () => {
    await signIn()
    await checkLogin()
    server.disturb('login-check', { status: 404 })
    await checkLogin()
    server.disturb('login-check', { status: 500 })
    await expect(checkLogin()).rejects.toThrow('common.request_server_error')
    server.disturb('login-check')
    session.token = 'forged'
    await expect(checkLogin()).rejects.toThrow(LoginError)
  })
})
