import { textOf } from '@/core/json'
import { debugLog } from '@/core/log'
import { getPostDataList } from '@/core/requests'
import { session } from '@/core/session'
import type { OrganizationUser } from './organization'

export interface MemberScope {
  /** A field's control type that limits whom it offers; `managed`: whose records the user may see. */
  scopeType?: string
  /** What the type needs to know: ids or codes joined by ";", or a module's id or a right after a "|". */
  scopeText?: string
  excludeSelf?: boolean
}

type Test = (user: OrganizationUser) => boolean

const scopes: Record<string, (scopeText: string) => Test | Promise<Test>> = {
  managed(scopeText) {
    if (session.manageType === 'umtAll') return isAnybody
    const codes = managedCodes(session.manageType === 'umtDepart' ? '' : targetOf(scopeText))
    return hasCode([session.userName, ...codes])
  },

  ctModuleManaged(scopeText) {
    if (!['umtRange', 'umtCustom'].includes(session.manageType)) return isAnybody
    return hasCode([session.userName, ...managedCodes(targetOf(scopeText))])
  },

  async ctAuthManaged(scopeText) {
    const right = rightOf(scopeText)
    const managed = hasCodeIfAny(managedCodes(`${Math.trunc(right / 100)}`))
    const authorised = hasCodeIfAny(await loadAuthorityUsers(right))
    return (user) => managed(user) && authorised(user)
  },

  ctAuthUser: async (scopeText) => hasCodeIfAny(await loadAuthorityUsers(rightOf(scopeText))),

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
  const isMe = hasCode([session.userName])
  return users.filter((user) => isOffered(user) && !(excludeSelf && isMe(user)))
}

const isAnybody: Test = () => true

function hasCode(codes: readonly string[]): Test {
  const known = new Set(codes.map((code) => code.toLowerCase()))
  return ({ code }) => known.has(code.toLowerCase())
}

const hasCodeIfAny = (codes: readonly string[]) => (codes.length ? hasCode(codes) : isAnybody)

/** Whom the signed-in user manages, for a module only where one is given. */
function managedCodes(moduleId: string) {
  return session.managedUsers
    .filter(({ modules }) => !moduleId || modules[moduleId])
    .map(({ opCode }) => opCode)
}

const targetOf = (scopeText: string) => scopeText.split('|')[1] ?? ''
const rightOf = (scopeText: string) => Number.parseInt(targetOf(scopeText), 10) || 0

async function loadAuthorityUsers(right: number) {
  if (right < 1) return []
  try {
    const data = { tag_num: right }
    return ((await getPostDataList('authority/authority-users', { data })) ?? []).map(textOf)
  } catch (error) {
    debugLog('loadAuthorityUsers: ', error)
    return []
  }
}
