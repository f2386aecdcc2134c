import { currentSession } from '@/core/session'
import { equalsIgnoringCase } from '@/core/text'

/**
 * Whether the signed-in user holds a right, for his own records or those of an owner. 0 is a right that everybody has,
 * and nobody has a missing one.
 */
export function hasUserRight(code: number | undefined, owner = '') {
  if (code === undefined) return false
  if (code === 0) return true
  const { userName, rights, manageType, managedUsers } = currentSession()
  const isHeld = rights[Math.trunc(code / 100)]?.includes(code) ?? false
  if (!owner || equalsIgnoringCase(owner, userName)) return isHeld

  const managed = managedUsers.find(({ opCode }) => equalsIgnoringCase(opCode, owner))
  if (!managed || manageType === 'umtNone') return false
  if (manageType === 'umtAll' || manageType === 'umtDepart') return isHeld
  return Object.values(managed.modules).some((codes) => Array.isArray(codes) && codes.includes(code))
}
