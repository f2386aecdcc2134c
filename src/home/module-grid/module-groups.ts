import { isJsonMap, listMaps, textOf, type JsonMap } from '@/core/json'
import { translateKey } from '@/core/translations'
import { moduleGroups } from '@/bills/registry/catalogue'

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

export const isFollowUp = (moduleId: number) => moduleId >= FOLLOW_UP_MODULE

const defaultGroups = moduleGroups.map(({ title, modules }) => ({
  title,
  modules: modules.map(({ module_id }) => module_id),
}))

/** The page that tells more of a group, if it is one of the usual ones and has such a page. */
export const routeOfGroup = ({ title, isTrack }: WorkspaceModuleGroup) =>
  isTrack ? '/tracking' : moduleGroups.find((group) => group.title === title)?.route

const FOLLOW_UPS_TITLE = 't.home.documentary_management'

/** How older versions saved the names of their groups. */
const formerTitles: Record<string, string> = {
  出口业务: 't.home.export_business',
  资金款项: 't.home.funding',
  仓库管理: 't.module.warehouse_management',
  跟单管理: FOLLOW_UPS_TITLE,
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
  const savedName = textOf(title)
  const name = formerTitles[savedName] ?? savedName
  const modules = listMaps(children)
    // What was taken out of a group is still listed there, and shown among those without a group.
    .filter(({ isShow }) => isAllowDelete === false || isShow !== false)
    .map(({ moduleId }) => Number(moduleId))
    .filter((id) => !isFollowUp(id))
  return {
    title: name,
    modules,
    isAllowDelete: isAllowDelete !== false,
    // The oldest files say it by the name alone.
    isTrack: isTrack === true || name === FOLLOW_UPS_TITLE,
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
    home = { ...makeGroup(FOLLOW_UPS_TITLE), isTrack: true }
    const last = groups.findIndex(({ isAllowDelete }) => !isAllowDelete)
    groups.splice(last, 0, home)
  }
  home.modules.push(...followUps)
}
