/*
 * Fills a session with its user's texts, rights, modules and managed users. The profile comes from
 * the server, or is made up for the system account, and takes the same path into the session
 * either way. Correcting the spelling of the user's code is a separate step with its own request,
 * and the display name is read from the current session.
 */
import { isJsonMap, isTrue, listMaps, textOf, type JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { RENEWAL_TIMEOUT, RequestError } from '@/core/requests'
import { equalsIgnoringCase } from '@/core/text'
import { locale, translateKey } from '@/core/translations'
import { currentSession, manageTypes, type ManagedUser, type UserSession } from './user-session'

/** The account for setting the system up; the server keeps no profile of it. */
const SYSTEM_ACCOUNT = '000'

const profileTexts = [
  'company_name',
  'organize_name',
  'position_name',
  'e_name',
  'address',
  'phone',
  'mobile',
  'email',
  'qq',
  'msn',
  'aliww',
  'skype',
  'summary',
] as const

/** Until the server must be reached, in milliseconds. */
const PROFILE_CONNECT_TIMEOUT = 5000

/** Fills the session with who the signed-in user is and what he may do. */
export async function loadLoginProfile(
  session: UserSession,
  { timeout }: { timeout?: number } = {},
) {
  // The made-up profile passes the current avatar along because applying a profile overwrites it.
  // Fields left out here end as empty texts, and the manage type falls to the first entry.
  const profile = equalsIgnoringCase(session.userName, SYSTEM_ACCOUNT)
    ? { is_admin: true, personal_name: '系统设置账号', avatar_url: session.avatar }
    : await session.loadData('system/login-user', {
        data: { size: 128 },
        connectTimeout: PROFILE_CONNECT_TIMEOUT,
        timeout,
      })
  if (profile) applyProfile(session, profile)
}

/** Some servers take a user's code in any letter case. What he writes bears it as the company spells it. */
export async function takeOwnCode(session: UserSession) {
  try {
    const data = { dict_name: ['DictUser'] }
    const answer = await session.loadData('dictionary/get', { data, timeout: RENEWAL_TIMEOUT })
    const codes = listMaps(Object.values(answer ?? {})[0]).map((user) => textOf(user.key_field))
    // An exact match wins, so a code that exists as typed is kept. Otherwise "DEMO" becomes "demo"
    // if only that is listed.
    if (codes.includes(session.userName)) return
    const own = codes.find((code) => equalsIgnoringCase(code, session.userName))
    if (own) session.userName = own
  } catch (error) {
    // The sign-in goes on with the code as it was typed.
    debugLog('takeOwnCode: ', error)
  }
}

function applyProfile(session: UserSession, profile: JsonMap) {
  // A missing type counts as 0. An unknown one is refused before any field is written, so the
  // session is never half filled.
  const manageType = manageTypes[Number(profile.manage_type ?? 0)]
  if (!manageType) throw new RequestError(translateKey('common.request_exception'))

  for (const name of profileTexts) session[name] = textOf(profile[name])
  session.personal_name = textOf(profile.personal_name) || session.userName
  session.avatar = textOf(profile.avatar_url)
  session.is_admin = isTrue(profile.is_admin)
  session.ui_scheme_id = Number(profile.ui_scheme_id ?? 0)
  const { modules = null } = profile
  // Without modules in the profile the session keeps its own. An empty text gives an empty list,
  // and "3,,7" gives 3 and 7.
  if (modules !== null) session.modules = parseIds(textOf(modules).split(','))
  session.rights = parseRights(profile.authority)
  // Must be set before the managed users are parsed, which read it from the session.
  session.manageType = manageType
  session.managedUsers = parseManagedUsers(profile, session)
}

function parseRights(authority: unknown) {
  const rights: UserSession['rights'] = {}
  if (!isJsonMap(authority)) return rights
  for (const [key, codes] of Object.entries(authority)) {
    if (Array.isArray(codes)) rights[key] = parseIds(codes)
  }
  return rights
}

function parseManagedUsers(
  { manage_user, manage_user_module }: JsonMap,
  { manageType, managesByModule }: UserSession,
): ManagedUser[] {
  if (manageType === 'umtNone') return []
  const users = listMaps(manage_user)
  // Unless the session manages by module, each user gets an empty map.
  const modules = managesByModule && isJsonMap(manage_user_module) ? manage_user_module : {}
  return users.map((user) => {
    const opCode = textOf(user.op_code)
    const userModules = modules[opCode]
    return {
      opCode,
      opName: textOf(user.op_name),
      englishName: textOf(user.e_name),
      isShown: isTrue(user.is_show),
      modules: isJsonMap(userModules) ? userModules : {},
    }
  })
}

function parseIds(values: unknown[]) {
  // Whatever does not begin with a number becomes NaN and is dropped.
  return values.map((value) => Number.parseInt(textOf(value), 10)).filter(Number.isInteger)
}

/** How the signed-in user is called in the language in use. */
export function currentUserDisplayName() {
  const session = currentSession()
  const englishName = locale.languageCode === 'en' ? session.e_name : ''
  return englishName || session.personal_name || session.userName
}
