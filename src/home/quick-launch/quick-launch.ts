import { parseJsonMap } from '@/core/json'
import { currentSession } from '@/core/session'
import { findModuleEntry, type ModuleMenuEntry } from '@/bills/registry/catalogue'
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

const offered = [
  100, 200, 501, -3, 1600, 701, -2, -4, 1700, 1801, 2101, 2000, 2400, 3001, 3101, 3102, 3103, 6321,
  6371, 400, 3202, 3207, 3208, 3209, 6312, 6311, 6315, 6316, 6331, 6332, 6334, 6351, 6361, 6301,
  6330, 6341, 6313, 6314, 6333,
]

/** What is no module of the server is saved under a number of its own. */
const special: Record<number, Pick<QuickLaunchEntry, 'id' | 'permission'>> = {
  [-2]: { id: 900_002, permission: 900 },
  [-3]: { id: 4001, permission: 4 },
  [-4]: { id: 11_001, permission: 11 },
}

export const quickLaunchEntries: readonly QuickLaunchEntry[] = offered.flatMap((moduleId) => {
  const entry = findModuleEntry(moduleId)
  const names = special[moduleId] ?? { id: moduleId * 1000 + 1, permission: moduleId }
  return entry ? { ...entry, ...names } : []
})

const quickLaunchSettingKey = () => currentSession().preferenceKey('quick_launch_setting')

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
