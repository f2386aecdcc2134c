import { isJsonMap, listMaps, textOf, type JsonMap } from '@/core/json'
import { translateKey } from '@/core/translations'

/** Modules that stand together under a name. */
export interface WorkspaceModuleGroup {
  /** A typed name; behind "t." a translation key. */
  title: string
  modules: number[]
  /** False for the one that keeps what belongs to no other. */
  isAllowDelete: boolean
  /** It holds the company's follow-ups, each a module of its own. */
  isTrack: boolean
}

export const makeGroup = (
  title: string,
  modules: readonly number[] = [],
): WorkspaceModuleGroup => ({
  title,
  modules: [...modules],
  isAllowDelete: true,
  isTrack: false,
})

/** Follow-ups have the ids above. */
export const FOLLOW_UP_MODULE = 390_000

const isFollowUp = (moduleId: number) => moduleId >= FOLLOW_UP_MODULE

const defaultGroups = [
  { title: 'CRM', modules: [-1, 100, 200, 501, 701, 400, -3, -4, -2, 300] },
  {
    title: 't.home.export_business',
    modules: [
      1600, 1700, 1801, 2101, 2000, 2400, 3000, 3001, 3101, 3102, 3103, 1802, 4100, 4101, 5500,
      3800,
    ],
  },
  { title: 't.home.funding', modules: [3201, 3202, 3207, 3208, 3209, 4500] },
  {
    title: 't.module.warehouse_management',
    modules: [
      6341, 6321, 6301, 6312, 6311, 6315, 6316, 6330, 6331, 6332, 6334, 6351, 6361, 6371, 6313,
      6314, 6333,
    ],
  },
]

/** How older versions saved the names of their groups. */
const formerTitles: Record<string, string> = {
  出口业务: 't.home.export_business',
  资金款项: 't.home.funding',
  仓库管理: 't.module.warehouse_management',
  跟单管理: 't.home.documentary_management',
  未分组: 't.home.unclassified',
}

export function groupCaption({ title }: WorkspaceModuleGroup) {
  return title.startsWith('t.') ? translateKey(title.slice(2)) : title
}

/** The saved groups; the usual ones when nothing, or nothing readable, is saved. */
export function readGroups(text: string): WorkspaceModuleGroup[] {
  const groups = parseGroups(text)
  if (!groups.length) groups.push(...defaultGroups.map((group) => makeGroup(group.title)))
  if (!groups.some(({ isAllowDelete }) => !isAllowDelete)) {
    groups.push({ ...makeGroup('t.home.unclassified'), isAllowDelete: false })
  }
  addMissingModules(groups)
  return groups
}

function parseGroups(text: string): WorkspaceModuleGroup[] {
  let maps: unknown
  try {
    maps = JSON.parse(text)
  } catch {
    return []
  }
  if (!Array.isArray(maps)) return []
  const placed = new Set<number>()
  return maps.filter(isJsonMap).map((map) => {
    const group = moduleGroupFromMap(map)
    // Each module has one place.
    group.modules = group.modules.filter((id) => !placed.has(id) && placed.add(id))
    return group
  })
}

function moduleGroupFromMap({ title, children, isAllowDelete, isTrack }: JsonMap) {
  const name = textOf(title)
  const modules = listMaps(children)
    // What was taken out of a group is still listed there, and shown among those without a group.
    .filter(({ isShow }) => isAllowDelete === false || isShow !== false)
    .map(({ moduleId }) => Number(moduleId))
    .filter((id) => !isFollowUp(id))
  return {
    title: formerTitles[name] ?? name,
    modules,
    isAllowDelete: isAllowDelete !== false,
    isTrack: isTrack === true,
  }
}

/** What a new version of the app brings joins the group that it belongs to, behind its neighbour. */
function addMissingModules(groups: WorkspaceModuleGroup[]) {
  const placed = new Set(groups.flatMap(({ modules }) => modules))
  for (const { title, modules } of defaultGroups) {
    const home = groups.find((group) => group.title === title)
    const group = home ?? groups.find(({ isAllowDelete }) => !isAllowDelete)
    if (!group) continue
    for (const [index, id] of modules.entries()) {
      if (placed.has(id)) continue
      const before = home ? modules.slice(0, index) : group.modules
      const neighbour = group.modules.findLastIndex((other) => before.includes(other))
      group.modules.splice(neighbour + 1, 0, id)
    }
  }
}

export function writeGroups(groups: readonly WorkspaceModuleGroup[]) {
  return JSON.stringify(groups.map(moduleGroupToMap))
}

/** The follow-ups are the server's and are not kept. */
function moduleGroupToMap({ title, modules, isAllowDelete, isTrack }: WorkspaceModuleGroup) {
  const kept = modules.filter((id) => !isFollowUp(id))
  return {
    title,
    children: kept.map((moduleId) => ({ moduleId, isShow: true })),
    isAllowDelete,
    isTrack,
  }
}

/** All follow-ups stand in their own group, in the server's order. */
export function placeFollowUps(groups: WorkspaceModuleGroup[], followUps: readonly number[]) {
  for (const group of groups) group.modules = group.modules.filter((id) => !isFollowUp(id))
  if (!followUps.length) return
  let home = groups.find(({ isTrack }) => isTrack)
  if (!home) {
    home = { ...makeGroup('t.home.documentary_management'), isTrack: true }
    const last = groups.findIndex(({ isAllowDelete }) => !isAllowDelete)
    groups.splice(last, 0, home)
  }
  home.modules.push(...followUps)
}
