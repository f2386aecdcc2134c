import { closeLocalDatabase } from '@/core/database'
import { textOf } from '@/core/json'
import { debugLog, logMessage } from '@/core/log'
import { RequestError, START_TIMEOUT, withoutSecrets, type ServerAddress } from '@/core/requests'
import { isSameAddress, serverList } from '@/core/servers'
import { translateKey } from '@/core/translations'
import { keepAgain, saveAppSettings, settings } from './app-settings'
import { loadLoginProfile, takeOwnCode } from './login-profile'
import { LoginError, postSignIn } from './sign-in-request'
import { setCurrentSession, UserSession } from './user-session'

const MAX_ATTEMPTS = 3
/** After so many seconds without an attempt the count starts anew. */
const ATTEMPT_PAUSE = 60

let attempts = 0
let lastAttempt = -Infinity

/** Signs in at the default server. The session is not complete before `startSignedInSession`. */
export async function login(password: string, userName: string) {
  const session = sessionAt(serverList.defaultServer)
  const data = await postLogin(session, password, userName)
  session.userName = userName
  session.lastLogin = new Date()
  await session.takeToken(data)
  session.guid = textOf(data.guid)
  session.personal_name = textOf(data.personal_name)
  session.avatar = textOf(data.avatar)
  return session
}

/** Gets another token for a session that the server no longer accepts, from the same account. */
export async function signInAgain(session: UserSession, password: string) {
  const data = await postLogin(session, password, session.userName)
  if (textOf(data.guid) !== session.guid) {
    throw new LoginError(translateKey('common.authenticate_failed'))
  }
  await keepAgain()
  await session.takeToken(data)
}

async function postLogin(session: UserSession, password: string, userName: string) {
  countAttempt()
  const data = await postSignIn(session, 'login', { user_name: userName, password })
  if (!textOf(data.token)) throw new LoginError(translateKey('common.authenticate_failed'))
  lastAttempt = -Infinity
  return data
}

/** Asks the server whether it still accepts the session; a refusal is a `LoginError`. */
async function checkLogin(session: UserSession) {
  try {
    // The token in the body must be the one that is good after a refresh.
    await session.refreshTokenIfNeeded()
    const { token } = session
    await postSignIn(session, 'login-check', { token }, { timeoutMs: START_TIMEOUT })
  } catch (error) {
    // A server without this check accepts every session.
    if (!(error instanceof RequestError && error.status === 404)) throw error
  }
}

/** Completes a login. Whatever fails ends it: the user is not signed in, and the next start knows nothing of him. */
export async function startSignedInSession(session: UserSession) {
  await completed(session, Promise.all([loadLoginProfile(session), takeOwnCode(session)]))
  await enter(session)
}

/** Goes on with the session of the last start if the server still accepts it. */
export async function resumeSession(session: UserSession) {
  const profile = loadLoginProfile(session, { timeout: START_TIMEOUT })
  await completed(session, Promise.all([checkLogin(session), profile]))
  await enter(session)
}

async function completed(session: UserSession, loading: Promise<unknown>) {
  try {
    await loading
  } catch (error) {
    session.end()
    throw error
  }
}

async function enter(session: UserSession) {
  settings.server = serverList.setServerGuid(session.server, session.guid)
  settings.userName = session.userName
  settings.lastLogin = new Date()
  settings.user = session
  await saveAppSettings()
  setCurrentSession(session)
  // The settings alone are enough for the next start, and the database takes its time.
  void session.saveSessionToUserInfo().catch(debugLog)
}

/**
 * Whether the last user has signed out, or there was none: the settings alone tell it, whatever a database says that
 * could not be written at the sign-out.
 */
export function isNobodyKept() {
  return !serverList.defaultServer?.guid || (!!settings.userName && !settings.storedUser)
}

/** The session that the device keeps of the last user at the default server, if it can go on. */
export async function restoreSession() {
  const server = serverList.defaultServer
  const { user, userName } = settings
  // An earlier try may have exchanged the token.
  const storedUser = (await user?.sessionToMap()) ?? settings.storedUser
  if (!server || isNobodyKept()) return undefined
  const session = sessionAt(server)
  session.guid = server.guid
  const belongsHere = !!settings.server && isSameAddress(settings.server, server)
  // A browser may lose the settings and keep the database, which takes longer to start than all the rest.
  for (const read of [() => (belongsHere ? storedUser : undefined), () => session.readUserInfo()]) {
    const stored = await read()
    if (!stored || stored.guid !== server.guid) continue
    if (userName && stored.userName !== userName) continue
    await session.sessionFromJson(stored)
    if (session.isSessionValid) break
  }
  if (!session.isSessionValid) return undefined
  session.lastLogin = new Date()
  settings.user = session
  return session
}

/** Ends the session with everything that still runs for it. */
export async function signOut(session: UserSession) {
  await notifySignOutListeners(session)
  session.end()
  session.token = ''
  session.expiredAt = undefined
  settings.user = undefined
  settings.storedUser = undefined
  await saveAppSettings()
  // The settings alone tell the next start that nobody is signed in.
  await session.saveSessionToUserInfo().catch(debugLog)
  setCurrentSession(new UserSession(undefined))
  await closeLocalDatabase()
}

async function notifySignOutListeners(session: UserSession) {
  const runs = [...session.signOutListeners].map(async (listener) => {
    try {
      await listener()
    } catch (error) {
      await logMessage(
        'while dispatching notifications for UserSession',
        withoutSecrets(String(error)),
      )
    }
  })
  await Promise.all(runs)
}

function sessionAt(server: ServerAddress | undefined) {
  // A copy: whatever happens to the list, the session stays with the server that it began at.
  return new UserSession(server && { host: server.host, port: server.port })
}

function countAttempt() {
  const now = Date.now()
  const pause = Math.trunc((now - lastAttempt) / 1000)
  attempts = pause < 0 || pause > ATTEMPT_PAUSE ? 1 : attempts + 1
  if (attempts > MAX_ATTEMPTS) throw new LoginError(translateKey('common.login_attempt_limit'))
  lastAttempt = now
}
