import type { JsonMap } from '@/core/json'
import { currentSession } from '@/core/session'
import { equalsIgnoringCase } from '@/core/text'
import { findBoxTypeForStatus, type BoxType } from './model/list-boxes'
import type { BillModule } from './model/module'
import type { ModuleModel } from './model/module-model'
import { kindOf } from './model/record-kinds'
import { isLive } from './model/standing'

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
  if (!managed) return false
  if (manageType === 'umtAll' || manageType === 'umtDepart') return isHeld
  return Object.values(managed.modules).some(
    (codes) => Array.isArray(codes) && codes.some((held) => Number(held) === code),
  )
}

/** Whether the signed-in user holds a right to change a record, which can depend on its kind. */
export function holdsEditRight(module: BillModule, record: JsonMap) {
  const kind = kindOf(module, record)
  const rights = kind ? (kind.changeRights ?? [kind.right]) : [module.rights.edit]
  return rights.some((right) => hasUserRight(right))
}

/** Whether the signed-in user may change a record as it stands now; otherwise he may look at it. */
export async function mayEditRecord({ module, boxes }: ModuleModel, record: JsonMap) {
  const { rights, mayEdit } = module
  if (mayEdit) return mayEdit(record)
  if (!isLive(record) || !holdsEditRight(module, record)) return false

  const needed: Partial<Record<BoxType, number | undefined>> = {
    bmDraft: 0,
    bmUnAudit: rights.edit_unaudited,
    bmAudit: rights.edit_audited,
    bmExec: rights.edit_audited,
  }
  const box = findBoxTypeForStatus({ module, boxes }, record)
  return hasUserRight(box && needed[box])
}
