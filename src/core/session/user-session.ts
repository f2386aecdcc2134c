import { Model } from '@/core/model'

/** Whose records the user may see besides his own, in the order of the server's numbers. */
export const manageTypes = ['umtNone', 'umtAll', 'umtDepart', 'umtRange', 'umtCustom'] as const

/** A user whose records the signed-in user manages. */
export interface ManagedUser {
  opCode: string
  opName: string
  englishName: string
  isShown: boolean
  /** By module id, for the manage types `umtRange` and `umtCustom` only. */
  modules: Record<string, unknown>
}

export class UserSession extends Model {
  appId = 'app'
  userName = ''
  token = ''
  /** When the token expires. */
  expiredAt: Date | undefined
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

  /** True from the moment when everything that a signed-in user needs is loaded, until the sign-out. */
  signedIn = false
  /** Run, all at once, before a sign-out takes the token away. */
  readonly signOutListeners = new Set<() => Promise<void>>()
}

export const session = new UserSession()

/** Whether there is a token that has not expired. */
export function isSessionTokenValid() {
  return expiresAfter(Date.now())
}

const REFRESHABLE = 15 * 24 * 60 * 60 * 1000

/** Whether the stored sign-in can go on: an expired token is exchanged for a new one for 15 days. */
export function isSessionValid() {
  return expiresAfter(Date.now() - REFRESHABLE)
}

function expiresAfter(time: number) {
  return !!session.token && !!session.expiredAt && session.expiredAt.getTime() > time
}
