import { textOf } from '@/core/json'
import { debugLog } from '@/core/log'
import { RequestError } from '@/core/requests'
import { currentSession, type ManagedUser } from '@/core/session'
import type { OrganizationUser } from './organization'

export interface MemberScope {
  /** A field's control type that limits whom it offers; `managed`: whose records the user may see. */
  scopeType?: string
  /** What the type needs to know: ids or codes joined by ";", or a module's id or a right after a "|". */
  scopeText?: string
  excludeSelf?: boolean
  /** Only those who belong to a department. */
  inDepartments?: boolean
}

type Test = (user: OrganizationUser) => boolean

const scopes: Record<string, (scopeText: string) => Test | Promise<Test>> = {
  managed(scopeText) {
    if (currentSession().manageType === 'umtAll') return isAnybody
    return hasCode(codesOf(listSessionUserScopes(targetOf(scopeText))))
  },

  ctModuleManaged(scopeText) {
    if (!currentSession().managesByModule) return isAnybody
    const moduleId = targetOf(scopeText)
    // In no module he manages nobody.
    return hasCode(
      moduleId ? codesOf(listSessionUserScopes(moduleId)) : [currentSession().userName],
    )
  },

  async ctAuthManaged(scopeText) {
    const right = targetOf(scopeText)
    const module = Math.trunc(right / 100)
    const managed = currentSession().managedUsers.filter(({ modules }) => modules[module])
    const isManaged = hasCodeIfAny(codesOf(managed))
    const isAuthorised = hasCodeIfAny(await loadAuthorityUsers(right))
    return (user) => isManaged(user) && isAuthorised(user)
  },

  ctAuthUser: async (scopeText) => hasCodeIfAny(await loadAuthorityUsers(targetOf(scopeText))),

  ctDepartment(scopeText) {
    const ids = scopeText.split(';')
    return ({ organizationId }) => ids.includes(`${organizationId}`)
  },

  ctPosition(scopeText) {
    const ids = scopeText.split(';')
    return ({ positionId }) => ids.includes(`${positionId}`)
  },

  ctUser: (scopeText) => hasCode(scopeText.split(';')),
}

/** Those of the users whom a picker offers. */
export async function limitMembers(
  users: readonly OrganizationUser[],
  { scopeType = '', scopeText = '', excludeSelf }: MemberScope,
) {
  const isOffered = (await scopes[scopeType]?.(scopeText)) ?? isAnybody
  const isMe = hasCode([currentSession().userName])
  return users.filter((user) => isOffered(user) && !(excludeSelf && isMe(user)))
}

const isAnybody: Test = () => true

function hasCode(codes: readonly string[]): Test {
  const known = new Set(codes.map((code) => code.toLowerCase()))
  return ({ code }) => known.has(code.toLowerCase())
}

const hasCodeIfAny = (codes: readonly string[]) => (codes.length ? hasCode(codes) : isAnybody)

const codesOf = (users: readonly ManagedUser[]) => users.map(({ opCode }) => opCode)

/** Whom the signed-in user manages, in a module if one is given, and at the end he himself. */
export function listSessionUserScopes(moduleId = 0): ManagedUser[] {
  const { managedUsers, managesByModule, userName, personal_name, e_name } = currentSession()
  const own = { opCode: userName, opName: personal_name, englishName: e_name }
  return [
    ...managedUsers.filter(({ modules }) => !moduleId || !managesByModule || modules[moduleId]),
    { ...own, isShown: true, modules: {} },
  ]
}

/** The number behind the "|": a module or a right. */
const targetOf = (scopeText: string) => Number.parseInt(scopeText.split('|')[1] ?? '', 10) || 0

/** Where the server tells none, all are offered. Without an answer it fails: nobody knows who has the right. */
async function loadAuthorityUsers(right: number) {
  if (right < 1) return []
  try {
    const data = { tag_num: right }
    const codes = await currentSession().getPostDataList('authority/authority-users', { data })
    return codes?.map(textOf) ?? []
  } catch (error) {
    if (!(error instanceof RequestError) || error.mayHaveArrived) throw error
    debugLog('loadAuthorityUsers: ', error)
    return []
  }
}
