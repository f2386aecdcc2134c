import { expiringCache } from '@/core/cache'
import { LocalTable } from '@/core/database'
import { formatDateTimeText, parseDateTimeValue } from '@/core/dates'
import { inTurn } from '@/core/in-turn'
import { isJsonMap, textOf, type JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { Model } from '@/core/model'
import {
  serverConnectionFromMap,
  serverConnectionToMap,
  serverList,
  type ServerConnection,
} from '@/core/servers'
import { protectText, revealText } from '@/platform/key-store'
import { preferences } from '@/platform/preferences'
import { insertion } from '@/platform/sqlite'
import { session, type UserSession } from './user-session'

const storageKey = 'settings.Repository'

/** The columns of the local table UserInfo. */
const userInfoColumns =
  'appId text, expiredAt datetime, lastLogin datetime, theme integer, token text, userName text, ' +
  'locale text, guid text, personal_name text, avatar text'

/** What is stored of a session. */
type StoredSession = Pick<
  UserSession,
  | 'appId'
  | 'expiredAt'
  | 'lastLogin'
  | 'theme'
  | 'token'
  | 'userName'
  | 'locale'
  | 'guid'
  | 'personal_name'
  | 'avatar'
>

/** What survives a restart of the app. */
export class AppSettings extends Model {
  theme = ''
  /** The chosen language, such as "zh_CN". */
  locale = ''
  /** The build whose onboarding pages were shown last. */
  loadVersion = ''
  server: ServerConnection | undefined
  /** The signed-in user. */
  user: StoredSession | undefined
  /** Who signed in last, and when. */
  userName = ''
  lastLogin: Date | undefined
}

export const settings = new AppSettings()

/** Loads what is stored. Where that is broken, the defaults stay. */
export async function initAppStore() {
  await serverList.loadServerList()
  try {
    const stored = await preferences.get(storageKey)
    if (stored) Object.assign(settings, await appSettingsFromJson(JSON.parse(stored)))
  } catch (error) {
    debugLog('initAppStore: ', error)
  }
}

/** Writes the settings as they are when their turn comes. Answers whether that worked. */
export const saveAppSettings = inTurn(async () => {
  try {
    await preferences.set(storageKey, JSON.stringify(await appSettingsToMap()))
    return true
  } catch (error) {
    debugLog('saveAppSettings: ', error)
    return false
  }
})

/** Writes the session as the only row of its local database. */
export const saveSessionToUserInfo = inTurn(async () => {
  if (!session.guid) return
  const row = await sessionToMap(session)
  const database = await openUserInfo(session.guid)
  await database.batch([
    ['delete from UserInfo'],
    insertion('UserInfo', Object.keys(row), [Object.values(row)]),
  ])
})

export async function persistSession() {
  await saveAppSettings()
  await saveSessionToUserInfo()
}

/** Takes up the stored session of a user, or of whoever it belongs to when no name is given. */
export async function loadSessionFromUserInfo(guid: string, userName: string) {
  expiringCache.clearExpiringCache()
  const database = await openUserInfo(guid)
  const [row] = await database.query('select * from UserInfo')
  // A browser may lose the database and keep the settings.
  const kept = [row && (await sessionFromJson(row)), settings.user]
  const stored = kept.find((user) => user?.guid === guid && [user.userName, ''].includes(userName))
  if (stored) Object.assign(session, stored, { lastLogin: new Date() })
}

function openUserInfo(guid: string) {
  return new LocalTable('UserInfo', userInfoColumns, guid).getDatabase()
}

async function appSettingsToMap() {
  const { lastLogin, theme, userName, locale, loadVersion, server, user } = settings
  return {
    lastLogin: formatDateTimeText(lastLogin) || null,
    theme,
    userName,
    locale,
    loadVersion,
    server: server ? serverConnectionToMap(server) : null,
    user: user ? await sessionToMap(user) : null,
  }
}

async function appSettingsFromJson(map: unknown): Promise<Partial<AppSettings>> {
  if (!isJsonMap(map)) throw new Error('not app settings')
  return {
    lastLogin: parseDateTimeValue(map.lastLogin),
    theme: textOf(map.theme),
    userName: textOf(map.userName),
    locale: textOf(map.locale),
    loadVersion: textOf(map.loadVersion),
    server: isJsonMap(map.server) ? serverConnectionFromMap(map.server) : undefined,
    user: isJsonMap(map.user) ? await sessionFromJson(map.user) : undefined,
  }
}

/** The only form in which a session is stored: without this device's key nobody reads the token. */
async function sessionToMap(stored: StoredSession) {
  return {
    appId: stored.appId,
    expiredAt: formatDateTimeText(stored.expiredAt),
    lastLogin: formatDateTimeText(stored.lastLogin),
    theme: stored.theme,
    token: stored.token && (await protectText(stored.token)),
    userName: stored.userName,
    locale: stored.locale,
    guid: stored.guid,
    personal_name: stored.personal_name,
    avatar: stored.avatar,
  }
}

async function sessionFromJson(map: JsonMap): Promise<StoredSession> {
  return {
    appId: textOf(map.appId) || 'app',
    expiredAt: parseDateTimeValue(map.expiredAt),
    lastLogin: parseDateTimeValue(map.lastLogin),
    theme: textOf(map.theme),
    token: (await revealText(textOf(map.token))) ?? '',
    userName: textOf(map.userName),
    locale: textOf(map.locale),
    guid: textOf(map.guid),
    personal_name: textOf(map.personal_name),
    avatar: textOf(map.avatar),
  }
}
