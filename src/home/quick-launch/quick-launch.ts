import { parseJsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { moduleIds } from '@/core/module-ids'
import { currentSession } from '@/core/session'
import { findModuleEntry, tileIds, type ModuleMenuEntry } from '@/bills/registry/catalogue'
import { hasModuleRight } from '@/bills/registry/module-handlers'
import { preferences } from '@/platform/preferences'

/** A module that can stand at hand on the home page. */
export interface QuickLaunchEntry extends ModuleMenuEntry {
  /** Names it in the saved choice. */
  readonly id: number
  /** The module that the user must have. */
  readonly permission: number
}

export const QUICK_LAUNCH_LIMIT = 5

/** In the order in which they are offered. */
const offered = [
  moduleIds.customer,
  moduleIds.mail,
  moduleIds.product,
  tileIds.approval,
  moduleIds.quotation,
  moduleIds.file,
  tileIds.chat,
  tileIds.agenda,
  moduleIds.sale,
  moduleIds.task,
  moduleIds.purchase,
  moduleIds.production,
  moduleIds.inspection,
  moduleIds.shipment,
  moduleIds.declaration,
  moduleIds.settlement,
  moduleIds.invoice,
  moduleIds.warehouseInspection,
  moduleIds.stock,
  moduleIds.express,
  moduleIds.payment,
  moduleIds.fee,
  moduleIds.payable,
  moduleIds.receivables,
  moduleIds.purchaseInbound,
  moduleIds.producedInbound,
  moduleIds.inspectedInbound,
  moduleIds.otherInbound,
  moduleIds.saleOutbound,
  moduleIds.materialOutbound,
  moduleIds.otherOutbound,
  moduleIds.movement,
  moduleIds.counting,
  moduleIds.inboundNotice,
  moduleIds.outboundNotice,
  moduleIds.initialStock,
  moduleIds.materialReturn,
  moduleIds.saleReturn,
  moduleIds.purchaseReturn,
]

/** What is no module of the server is saved under a number of its own. */
const special: Record<number, Pick<QuickLaunchEntry, 'id' | 'permission'>> = {
  [tileIds.chat]: { id: 900_002, permission: moduleIds.message },
  [tileIds.approval]: { id: 4001, permission: 4 },
  [tileIds.agenda]: { id: 11_001, permission: 11 },
}

export const quickLaunchEntries: readonly QuickLaunchEntry[] = offered.flatMap((moduleId) => {
  const entry = findModuleEntry(moduleId)
  const names = special[moduleId] ?? { id: moduleId * 1000 + 1, permission: moduleId }
  return entry ? { ...entry, ...names } : []
})

function quickLaunchSettingKey() {
  const key = currentSession().preferenceKey('quick_launch_setting')
  debugLog(`kQuickLaunchKeySetting -- ${key}`)
  return key
}

/** What the user has chosen, in his order; the first ones until he chooses. */
export async function listShownQuickLaunchModules(): Promise<QuickLaunchEntry[]> {
  const session = currentSession()
  const positions = parseJsonMap((await preferences.get(quickLaunchSettingKey())) ?? '')
  const usable = quickLaunchEntries.filter(({ permission }) => hasModuleRight(session, permission))
  if (!positions) return usable.slice(0, QUICK_LAUNCH_LIMIT)
  return usable
    .filter(({ id }) => Object.hasOwn(positions, id))
    .toSorted((a, b) => Number(positions[a.id]) - Number(positions[b.id]))
}

export async function saveQuickLaunchSetting(entries: readonly QuickLaunchEntry[]) {
  if (!entries.length) return preferences.remove(quickLaunchSettingKey())
  const positions = Object.fromEntries(entries.map(({ id }, position) => [id, position]))
  await preferences.set(quickLaunchSettingKey(), JSON.stringify(positions))
}
