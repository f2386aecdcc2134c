import { expiringCache } from '@/core/cache'
import { closeLocalDatabase } from '@/core/database'
import { parseDateTimeValue } from '@/core/dates'
import { textOf } from '@/core/json'
import { logMessage } from '@/core/log'
import {
  postRequest,
  readEnvelope,
  refreshTokenIfNeeded,
  RequestError,
  withoutSecrets,
} from '@/core/requests'
import { serverList } from '@/core/servers'
import { translateKey } from '@/core/translations'
import { getDeviceInfo } from '@/platform/device'
import { saveAppSettings, saveSessionToUserInfo, settings } from './app-settings'
import { loadLoginProfile } from './login-profile'
import { session } from './user-session'

const TIMEOUT = 3000
const MAX_ATTEMPTS = 3
/** After so many seconds without an attempt the count starts anew. */
const ATTEMPT_PAUSE = 60

/** A sign-in that is refused, with the message for the user. */
export class LoginError extends Error {
  override name = 'LoginError'
}

/** What must be loaded for a signed-in user before he sees the first page, in this order. */
export const signInSteps: (() => Promise<void>)[] = []

let attempts = 0
let lastAttempt = -Infinity

/** Signs in at the default server and fills the session. Answers its token. */
export async function login(password: string, userName: string) {
  countAttempt()
  const data = await postSignIn('login', { user_name: userName, password })
  lastAttempt = -Infinity
  session.userName = userName
  session.lastLogin = new Date()
  session.token = textOf(data.token)
  session.expiredAt = parseDateTimeValue(data.expired_at)
  session.guid = textOf(data.guid)
  session.personal_name = textOf(data.personal_name)
  session.avatar = textOf(data.avatar)
  return session.token
}

/** Asks the server whether it still accepts the session; a refusal is a `LoginError`. */
export async function checkLogin() {
  try {
    // The token in the body must be the one that is good after a refresh.
    await refreshTokenIfNeeded()
    await postSignIn('login-check', { token: session.token })
  } catch (error) {
    // A server without this check accepts every session.
    if (!(error instanceof RequestError && error.status === 404)) throw error
  }
}

/** Completes a login. Whatever fails ends it, and the user is not signed in. */
export async function startSignedInSession() {
  serverList.setCurrentServerGuid(session.guid)
  await saveSessionToUserInfo()
  expiringCache.clearExpiringCache()
  settings.lastLogin = new Date()
  settings.userName = session.userName
  settings.server = serverList.currentServer
  settings.user = session
  await saveAppSettings()
  await loadSignedInData()
}

/** Loads what pages need of the signed-in user, after a login as well as after a restart. */
export async function loadSignedInData() {
  await loadLoginProfile()
  for (const load of signInSteps) await load()
  session.signedIn = true
}

export async function signOut() {
  await notifySignOutListeners()
  session.token = ''
  session.expiredAt = undefined
  settings.user = undefined
  await saveAppSettings()
  try {
    await saveSessionToUserInfo()
  } finally {
    await closeLocalDatabase()
    serverList.currentServer = undefined
    session.modules = []
    session.managedUsers = []
    session.rights = {}
    session.signedIn = false
  }
}

async function notifySignOutListeners() {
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

function countAttempt() {
  const now = Date.now()
  const pause = Math.trunc((now - lastAttempt) / 1000)
  attempts = pause < 0 || pause > ATTEMPT_PAUSE ? 1 : attempts + 1
  if (attempts > MAX_ATTEMPTS) throw new LoginError(translateKey('common.login_attempt_limit'))
  lastAttempt = now
}

async function postSignIn(path: string, credentials: Record<string, string>) {
  const { deviceId } = await getDeviceInfo()
  const data = { app_id: session.appId || 'app', device_id: deviceId, ...credentials }
  const answer = readEnvelope(await postRequest(path, { data, timeoutMs: TIMEOUT }))
  if (answer.code > 0) {
    throw new LoginError(answer.message || translateKey('common.authenticate_failed'))
  }
  return answer.data ?? {}
}
