import { formatDateTimeText, parseDateTimeValue } from '@/core/dates'
import { inTurn } from '@/core/in-turn'
import { isJsonMap, parseJsonMap, textOf, type JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { Model } from '@/core/model'
import {
  isSameAddress,
  serverConnectionFromMap,
  serverConnectionToMap,
  serverList,
  type ServerConnection,
} from '@/core/servers'
import { preferences } from '@/platform/preferences'

const storageKey = 'settings.Repository'

/** The signed-in user, who alone knows what of him may be stored. */
interface SignedInUser {
  sessionToMap(): Promise<JsonMap>
  /** Told what another page of the browser has stored of whoever is signed in at the same server. */
  followOtherPage(stored: JsonMap): Promise<void>
  /** Told whom another page has signed out at the same server. */
  followSignOut(ended: JsonMap): Promise<void>
}

/** What survives a restart of the app. */
export class AppSettings extends Model {
  theme = ''
  /** The chosen language, such as "zh_CN". */
  locale = ''
  /** The build whose onboarding pages were shown last. */
  loadVersion = ''
  /** The server of the last sign-in. */
  server: ServerConnection | undefined
  /** Who signed in last, and when. */
  userName = ''
  lastLogin: Date | undefined
  user: SignedInUser | undefined
  /** What was stored of him. */
  storedUser: JsonMap | undefined
}

export const settings = new AppSettings()

/** Who was signed in when this page last read or wrote the settings. */
let keptUser = ''

/** Loads what is stored. Where that is broken, the defaults stay. */
export async function initAppStore() {
  await serverList.start()
  preferences.onOtherPage(storageKey, (text, before) => void followOtherPage(text, before))
  try {
    const stored = await readStored()
    keptUser = signedInUser(stored)
    if (stored) Object.assign(settings, appSettingsFromJson(stored))
  } catch (error) {
    debugLog('initAppStore: ', error)
  }
}

/** What the user has changed in another page of the browser, this one must not change back. */
async function followOtherPage(text: string, before: string) {
  const stored = appSettingsFromJson(parseJsonMap(text) ?? {})
  const { theme, locale, loadVersion, server, storedUser } = stored
  Object.assign(settings, { theme, locale, loadVersion })
  const isHere = server && settings.server && isSameAddress(server, settings.server)
  if (!isHere) return
  if (storedUser) return settings.user?.followOtherPage(storedUser)
  const ended = parseJsonMap(before)?.user
  if (isJsonMap(ended)) await settings.user?.followSignOut(ended)
}

/** Has the next save store the user of this page again whom another one has signed out. Who is signed in there stays. */
export async function keepAgain() {
  if (!signedInUser(await readStored())) keptUser = ''
}

/** Writes the settings as they are when their turn comes. Answers whether that worked. */
export const saveAppSettings = inTurn(async () => {
  try {
    const map = await appSettingsToMap()
    await preferences.set(storageKey, JSON.stringify({ ...map, ...(await readOtherSignIn(map)) }))
    return true
  } catch (error) {
    debugLog('saveAppSettings: ', error)
    return false
  }
})

/**
 * In another page of the browser the user may have signed out, or somebody else in: that must not be undone here. A
 * sign-in takes the place of the last one, a sign-out ends only its own.
 */
async function readOtherSignIn(map: JsonMap) {
  const user = signedInUser(map)
  const stored = await readStored()
  const storedUser = signedInUser(stored)
  const isChangedHere = user ? user !== keptUser : storedUser === keptUser
  keptUser = user
  if (isChangedHere || storedUser === user) return undefined
  const { lastLogin, userName, server, user: other = null } = stored ?? {}
  return { lastLogin, userName, server, user: other }
}

async function readStored() {
  return parseJsonMap((await preferences.get(storageKey)) ?? '')
}

function signedInUser(map: JsonMap | undefined) {
  return isJsonMap(map?.user) ? textOf(map.user.userName) : ''
}

async function appSettingsToMap() {
  const { lastLogin, theme, userName, locale, loadVersion, server, user, storedUser } = settings
  return {
    lastLogin: formatDateTimeText(lastLogin) || null,
    theme,
    userName,
    locale,
    loadVersion,
    server: server ? serverConnectionToMap(server) : null,
    user: (await user?.sessionToMap()) ?? storedUser ?? null,
  }
}

function appSettingsFromJson(map: JsonMap): Partial<AppSettings> {
  return {
    lastLogin: parseDateTimeValue(map.lastLogin),
    theme: textOf(map.theme),
    userName: textOf(map.userName),
    locale: textOf(map.locale),
    loadVersion: textOf(map.loadVersion),
    server: isJsonMap(map.server) ? serverConnectionFromMap(map.server) : undefined,
    storedUser: isJsonMap(map.user) ? map.user : undefined,
  }
}
