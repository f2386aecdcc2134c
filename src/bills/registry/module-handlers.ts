import { moduleIds } from '@/core/module-ids'
import { currentSession, type UserSession } from '@/core/session'
import { translateKey, localizeServerText } from '@/core/translations'
import {
  BillEditRouteArgs,
  BillListRouteArgs,
  BillViewRouteArgs,
  type RecordListener,
} from '../model/route-args'
import { addRightOf, findKind } from '../model/record-kinds'
import { hasUserRight } from '../rights'
import { menuEntry, type ActionMenuEntry } from '@/ui/menus/action-menu'
import type { ChatLinkTarget } from '@/ui/mark-up/mark-up'
import { showInfoToast } from '@/ui/overlay'
import { tryOperation } from '@/ui/overlay/run-operation'
import { pages } from '@/ui/page-stack/pages'
import { workspaceModuleTable, type BillModuleEntry } from './catalogue'

/** What the home page asks the user to do. */
export interface TodoItemSetting {
  id: number
  kind?: number | undefined
  label?: string | undefined
}

/** What the home page warns of. */
interface WarningItemSetting {
  id: number
  label: string
}

/** What a push message points to. */
export interface PushPayload {
  id: number
  type: number
}

/** Opens the records of a module that wait for the user's approval. */
export class ApprovalListArgs {
  constructor(
    readonly module_id: number,
    readonly approval_type: number,
    readonly caption: string,
  ) {}
}

/**
 * What can be opened of a module by those who know nothing but its id. An operation that a module doesn't have does
 * nothing; a menu offers only those that it has.
 */
export abstract class ModuleEntryHandler {
  get canAdd() {
    return false
  }

  get canQuickSearch() {
    return false
  }

  /** How much has come that the user has not seen. */
  get newsCount() {
    return 0
  }

  /** What its tile offers besides. */
  get tileActions(): readonly ActionMenuEntry[] {
    return []
  }

  async openTodoItem(_item?: TodoItemSetting) {}
  async openWarningItem(_item: WarningItemSetting) {
    showNotYetOpen()
  }

  async openNotification(_payload: PushPayload) {}
  async openSearch() {}
  async openQuickSearch() {}
  async add(_kind?: string) {}
  /** `trackId`: the kind of a follow-up. `opener`: who shows the record, too. */
  async openRecord(_id: number, _trackId?: number, _opener?: RecordListener) {}
}

export class BillModuleHandler extends ModuleEntryHandler {
  constructor(private readonly entry: BillModuleEntry) {
    super()
  }

  override get canQuickSearch() {
    return true
  }

  override get canAdd() {
    return this.mayAdd()
  }

  /** Most modules show what is to be approved, the others their own list. */
  override async openTodoItem(item?: TodoItemSetting) {
    const { module_id, approvals, route } = this.entry
    if (approvals) {
      const caption = localizeServerText(item?.label || approvals)
      const args = new ApprovalListArgs(module_id, module_id * 100 + 1, caption)
      await openModulePage('/approval/common/list', args)
    } else if (approvals === undefined) {
      const args = item?.kind === 1 ? new BillListRouteArgs({ boxType: 'bmUnAudit' }) : undefined
      await openModulePage(route, args)
    }
  }

  /** Only the lists of some modules can show what a warning counts. */
  override async openWarningItem({ id, label }: WarningItemSetting) {
    if (!this.entry.hasWarnings) return showNotYetOpen()
    await openModulePage(this.entry.route, new BillListRouteArgs({ warning: { id, label } }))
  }

  override async openSearch() {
    const { askForModuleSearch } = await import('../search/ask-conditions')
    const { routes, search_module_id: module_id = this.entry.module_id } = this.entry
    const args = await askForModuleSearch({ ...this.entry, module_id })
    if (args) await openModulePage(routes.search_result, args)
  }

  override async openQuickSearch() {
    await openModulePage(this.entry.routes.quick_search)
  }

  override get tileActions(): readonly ActionMenuEntry[] {
    return (this.entry.kinds ?? [])
      .filter(({ isOnTile, right }) => isOnTile && hasUserRight(right))
      .map(({ title, name }) => menuEntry(title ?? '', 'add', () => this.add(name)))
  }

  /** `kind`: where the module has several; otherwise the first. */
  override async add(kind?: string) {
    const { edit } = this.entry.routes
    if (!edit || !this.mayAdd(kind)) return
    await openModulePage(edit, new BillEditRouteArgs(-1, undefined, { kind }))
  }

  private mayAdd(kind?: string) {
    return hasUserRight(addRightOf(this.entry, findKind(this.entry, kind)))
  }

  override async openRecord(id: number, _trackId?: number, opener?: RecordListener) {
    await openModulePage(this.entry.routes.view, new BillViewRouteArgs(id, opener))
  }
}

const handlers = new Map<number, ModuleEntryHandler>()
for (const entry of workspaceModuleTable) {
  if ('routes' in entry) handlers.set(entry.module_id, new BillModuleHandler(entry))
}

/** For modules that are areas of their own, such as the mail. */
export function registerModuleHandler(moduleId: number, handler: ModuleEntryHandler) {
  handlers.set(moduleId, handler)
}

/** Modules below 100 are everybody's. */
export function hasModuleRight({ modules }: UserSession, moduleId: number) {
  return moduleId < 100 || modules.includes(moduleId)
}

/** Nothing for a module that the signed-in user may not use. */
export function getPermittedModuleHandler(moduleId: number) {
  return hasModuleRight(currentSession(), moduleId) ? handlers.get(moduleId) : undefined
}

export function countModuleNews(moduleId: number) {
  return getPermittedModuleHandler(moduleId)?.newsCount ?? 0
}

/** Opens something of a module, or says that it isn't there for the user. */
export async function openInModule(
  moduleId: number,
  open: (handler: ModuleEntryHandler) => Promise<void>,
) {
  const handler = getPermittedModuleHandler(moduleId)
  if (!handler) return showNotYetOpen()
  await tryOperation(() => open(handler))
}

/** All kinds of follow-ups are one module; their own ids go on with the number of the kind. */
export function splitModuleId(id: number): { module_id: number; trackId?: number } {
  const isFollowUp = Math.floor(id / 10_000) === moduleIds.followUp
  return isFollowUp ? { module_id: moduleIds.followUp, trackId: id % 10_000 } : { module_id: id }
}

/** Opens the record behind a message, a link or a list of other modules. */
export function openLinkedRecord(
  { module_id: id, record_id }: Omit<ChatLinkTarget, 'title'>,
  opener?: RecordListener,
) {
  const { module_id, trackId } = splitModuleId(id)
  return openInModule(module_id, (handler) => handler.openRecord(record_id, trackId, opener))
}

export function showNotYetOpen() {
  showInfoToast(`${translateKey('public.not_yet_open')}!`)
}

/** Opens a page of a module by its route name, if there is such a page. */
export async function openModulePage(route: string, args?: unknown) {
  if (Object.hasOwn(pages.routes, route)) await pages.push(route, args)
  else showNotYetOpen()
}
