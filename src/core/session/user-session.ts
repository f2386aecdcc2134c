import { markRaw, shallowRef } from 'vue'
import { ExpiringCache } from '@/core/cache'
import { LocalTable } from '@/core/database'
import { formatDateTimeText, parseDateTimeValue } from '@/core/dates'
import { inTurn } from '@/core/in-turn'
import { textOf, type JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { CONNECT_TIMEOUT, RequestError, ServerRequests, type ServerAddress } from '@/core/requests'
import { protectText, revealText } from '@/platform/key-store'
import { insertion } from '@/platform/sqlite'
import { saveAppSettings, settings } from './app-settings'
import { postSignIn } from './sign-in-request'

/** Whose records the user may see besides his own, in the order of the server's numbers. */
export const manageTypes = ['umtNone', 'umtAll', 'umtDepart', 'umtRange', 'umtCustom'] as const

/** A user whose records the signed-in user manages. */
export interface ManagedUser {
  opCode: string
  opName: string
  englishName: string
  isShown: boolean
  /** By module id, for those who manage by module only. */
  modules: Record<string, unknown>
}

/** The columns of the local table UserInfo. */
const userInfoColumns =
  'appId text, expiredAt datetime, lastLogin datetime, theme integer, token text, userName text, ' +
  'locale text, guid text, personal_name text, avatar text'

let askForPassword: (
  session: UserSession,
  cause: { background: boolean },
) => Promise<void> = async () => {}

/** Tells who has the signed-in user sign in again when the server no longer accepts his token. */
export function onSignInLost(ask: typeof askForPassword) {
  askForPassword = ask
}

const REFRESHABLE = 15 * 24 * 60 * 60 * 1000

/**
 * A user's time at one server, from the login to the sign-out. Whoever works for it asks through it, and what belongs
 * to it ends with it.
 */
export class UserSession extends ServerRequests {
  appId = 'app'
  userName = ''
  lastLogin: Date | undefined
  theme = ''
  locale = ''
  /** The company's account on the server. */
  guid = ''
  avatar = ''
  personal_name = ''

  // The profile, loaded at every sign-in.
  company_name = ''
  organize_name = ''
  position_name = ''
  e_name = ''
  address = ''
  phone = ''
  mobile = ''
  email = ''
  qq = ''
  msn = ''
  aliww = ''
  skype = ''
  summary = ''
  is_admin = false
  ui_scheme_id = 0
  modules: number[] = []
  rights: Record<string, number[]> = {}
  manageType: (typeof manageTypes)[number] = 'umtNone'
  managedUsers: ManagedUser[] = []

  /** What pages share of the server's answers. */
  readonly cache = markRaw(new ExpiringCache())
  /** Run, all at once, before a sign-out takes the token away. */
  readonly signOutListeners = new Set<() => Promise<void>>()

  /** Writes the session as the only row of its local database. */
  readonly saveSessionToUserInfo = inTurn(async () => {
    if (!this.guid) return
    const row = await this.sessionToMap()
    const database = await this.openUserInfo()
    await database.batch([
      ['delete from UserInfo'],
      insertion('UserInfo', Object.keys(row), [Object.values(row)]),
    ])
  })

  /** Names the local database: two servers never share one, whatever companies they serve. */
  get databaseName() {
    return this.server && this.guid ? databaseNameOf({ ...this.server, guid: this.guid }) : ''
  }

  get signedIn() {
    return !!this.server && !this.ended
  }

  /** Whether he manages other people in one module than in another. */
  get managesByModule() {
    return ['umtRange', 'umtCustom'].includes(this.manageType)
  }

  /** Names what the preferences keep for this user alone. */
  preferenceKey(...parts: (string | number)[]) {
    return [this.guid, this.userName, ...parts].join('|')
  }

  /** Whether the sign-in can go on: an expired token is exchanged for a new one for 15 days. */
  get isSessionValid() {
    return !!this.token && !!this.expiredAt && Date.now() - this.expiredAt.getTime() < REFRESHABLE
  }

  /** What the device kept of the session; undefined: nothing, or nothing readable. */
  async readUserInfo(): Promise<JsonMap | undefined> {
    try {
      const [row] = await (await this.openUserInfo()).query('select * from UserInfo')
      return row
    } catch (error) {
      debugLog('readUserInfo: ', error)
      return undefined
    }
  }

  /** The only form in which a session is stored: without this device's key nobody reads the token. */
  async sessionToMap() {
    return {
      appId: this.appId,
      expiredAt: this.expiredAt?.toISOString() ?? null,
      lastLogin: formatDateTimeText(this.lastLogin),
      theme: this.theme,
      // A device that keeps no secrets asks for the password at the next start.
      token: this.token && (await protectText(this.token).catch(() => '')),
      userName: this.userName,
      locale: this.locale,
      guid: this.guid,
      personal_name: this.personal_name,
      avatar: this.avatar,
    }
  }

  async sessionFromJson(map: JsonMap) {
    this.appId = textOf(map.appId) || 'app'
    this.expiredAt = parseDateTimeValue(map.expiredAt)
    this.lastLogin = parseDateTimeValue(map.lastLogin)
    this.theme = textOf(map.theme)
    this.token = (await revealText(textOf(map.token))) ?? ''
    this.userName = textOf(map.userName)
    this.locale = textOf(map.locale)
    this.guid = textOf(map.guid)
    this.personal_name = textOf(map.personal_name)
    this.avatar = textOf(map.avatar)
  }

  /** Goes on with the newer token that the same user has got there: the server may refuse the one before. */
  async followOtherPage(stored: JsonMap) {
    const expiredAt = parseDateTimeValue(stored.expiredAt)
    if (!this.isSameUser(stored) || !expiredAt || expiredAt <= (this.expiredAt ?? 0)) return
    const token = await revealText(textOf(stored.token))
    if (token) this.useToken(token, expiredAt)
  }

  /** Somebody else may sit here now. What the user has typed waits until he has entered his password. */
  async followSignOut(ended: JsonMap) {
    if (!this.isSameUser(ended)) return
    Object.assign(this, { token: '', expiredAt: undefined })
    await this.signInAgain({ background: false })
  }

  override end() {
    super.end()
    this.cache.clearExpiringCache()
  }

  /** The next start goes on with the new token. */
  protected override async keepToken() {
    // What isn't complete yet is not for the next start.
    if (settings.user !== this) return
    await saveAppSettings()
    await this.saveSessionToUserInfo()
  }

  protected override async isTokenAccepted() {
    const { token } = this
    try {
      await postSignIn(this, 'login-check', { token }, { timeoutMs: CONNECT_TIMEOUT })
      return true
    } catch (error) {
      // Without an answer, or on a server without this check, nobody knows.
      const isOpen = error instanceof RequestError && (error.mayHaveArrived || error.notFound)
      return isOpen ? undefined : false
    }
  }

  protected override async signInAgain(cause: { background: boolean }) {
    if (this === currentSession()) await askForPassword(this, cause)
  }

  private isSameUser({ guid, userName }: JsonMap) {
    return guid === this.guid && userName === this.userName
  }

  private openUserInfo() {
    return new LocalTable('UserInfo', userInfoColumns, this.databaseName).getDatabase()
  }
}

export function databaseNameOf({ guid, host, port }: ServerAddress & { guid: string }) {
  return `${guid}@${host}:${port}`
}

const current = shallowRef(new UserSession(undefined))

/**
 * The signed-in user's session; while nobody is signed in, an empty one that refuses every request. What goes on for
 * longer than a moment asks once and keeps it.
 */
export function currentSession() {
  return current.value
}

/** Whoever was signed in before is no longer. */
export function setCurrentSession(session: UserSession) {
  if (session !== current.value) current.value.end()
  current.value = session
}

/** What belongs to a session: made when it is first asked for, and gone with it. Once forgotten, it is made anew. */
export function perSession<Part>(make: (session: UserSession) => Part) {
  const parts = new WeakMap<UserSession, Part>()
  const find = (session = currentSession()): Part => {
    const known = parts.get(session)
    if (known !== undefined) return known
    const part = make(session)
    parts.set(session, part)
    return part
  }
  return Object.assign(find, { forget: (session: UserSession) => parts.delete(session) })
}
