/*
 * Holds the groups of modules that the user sees, and the changes he makes to them before saving.
 * Loading reads the groups from the user's file, then adds the follow-ups, which come from the
 * server and are given module numbers of their own. While editing, methods change the groups in
 * memory only; savedText keeps what the file holds, so that cancelling can rebuild the groups from
 * it. A group lists numbers regardless of rights, and modulesOf filters them when they are shown.
 */
import { textOf } from '@/core/json'
import { debugLog } from '@/core/log'
import { moduleIds } from '@/core/module-ids'
import { currentSession } from '@/core/session'
import { localizeServerText, translateKey } from '@/core/translations'
import { startBusinessCardScan } from '@/crm/business-cards/business-cards'
import { findModuleEntry, tileIds, type ModuleMenuEntry } from '@/bills/registry/catalogue'
import {
  getPermittedModuleHandler,
  hasModuleRight,
  openModulePage,
} from '@/bills/registry/module-handlers'
import { files } from '@/platform/files'
import { showConfirmDialog, showTextInputSheet } from '@/ui/dialogs'
import { menuEntry, type ActionMenuEntry } from '@/ui/menus/action-menu'
import { showFailure } from '@/ui/overlay'
import { tryOperation } from '@/ui/overlay/run-operation'
import { Page } from '@/ui/page'
import { openSelectionSheet } from '@/ui/sheets'
import { moveTo } from '../drag-grid/move-to'
import {
  FOLLOW_UP_MODULE,
  groupCaption,
  isFollowUp,
  makeGroup,
  placeFollowUps,
  readGroups,
  writeGroups,
  type WorkspaceModuleGroup,
} from './module-groups'

/** The user's modules, in groups that he arranges. */
export class ModuleGridPage extends Page {
  groups: WorkspaceModuleGroup[] = []
  editing = false
  /**
   * Undefined until the server has answered; an empty map means that it has answered and there are
   * none.
   */
  private followUps: ReadonlyMap<number, ModuleMenuEntry> | undefined
  private savedText = ''
  private readonly session = currentSession()

  /** One file for each user and company. */
  private get fileName() {
    return `module_group_${this.session.userName}_${this.session.guid}.cfg`
  }

  protected override async load() {
    // A file that is missing or can't be read counts as empty text, from which readGroups makes
    // the standard groups.
    const file = await files.read('documents', this.fileName).catch(() => undefined)
    this.savedText = (await file?.text()) ?? ''
    this.restoreGroups()
    // Not awaited, so a slow server doesn't hold up the page; failures are caught inside.
    void this.loadFollowUps()
  }

  /** The other modules are there without waiting for them. What did not come is asked for the next time. */
  async loadFollowUps() {
    if (this.followUps || !hasModuleRight(this.session, moduleIds.followUp)) return
    try {
      const data = { module_id: moduleIds.followUp }
      const kinds = await this.session.loadDataList('tracking/configs', { data })
      this.followUps = new Map(
        kinds.map(({ track_id, track_name }) => {
          // Moves the server's number into a range of its own, so that a group can list it beside
          // ordinary modules; openModule subtracts the same amount again.
          const module_id = FOLLOW_UP_MODULE + Math.trunc(Number(track_id))
          const title = textOf(track_name)
          return [module_id, { module_id, title, icon: 'tracking', route: '/tracking/list' }]
        }),
      )
      this.showFollowUps()
    } catch (error) {
      debugLog(error)
    }
  }

  /**
   * Changes the given groups in place. Before the follow-ups have come it places an empty list.
   */
  private showFollowUps(groups = this.groups) {
    placeFollowUps(groups, [...(this.followUps?.keys() ?? [])])
    return groups
  }

  private readSavedGroups() {
    return this.showFollowUps(readGroups(this.savedText))
  }

  /** Drops what was changed since the last save. */
  private restoreGroups() {
    this.groups = this.readSavedGroups()
  }

  /** Answers whether the groups are kept; says so when they are not. */
  private async saveGroups() {
    const text = writeGroups(this.groups)
    try {
      await files.write('documents', this.fileName, text)
      // Only after the file is written, or cancelling would restore groups that were never saved.
      this.savedText = text
      return true
    } catch (error) {
      showFailure(error)
      return false
    }
  }

  get moduleGroupsChanged() {
    // The saved text is read and written once more before comparing, since reading adds modules
    // that no group has; compared as it stands, an older file would look changed without any edit.
    return writeGroups(this.groups) !== writeGroups(this.readSavedGroups())
  }

  /** The modules of a group that the user may use. */
  modulesOf(group: WorkspaceModuleGroup): ModuleMenuEntry[] {
    return group.modules.flatMap((id) => {
      const followUp = this.followUps?.get(id)
      if (followUp) return followUp
      // Whoever arranges the modules finds parcels among them, also without the right to these.
      const isOffered = this.editing && id === moduleIds.express
      const isShown = isOffered || hasModuleRight(this.session, id)
      // A number without right or entry is left out here but stays in the group, so it shows again
      // once the right is back.
      return (isShown && findModuleEntry(id)) || []
    })
  }

  openModule({ module_id, title, route }: ModuleMenuEntry) {
    if (module_id === tileIds.businessCard) return startBusinessCardScan()
    const args = isFollowUp(module_id) ? [module_id - FOLLOW_UP_MODULE, title] : undefined
    return openModulePage(route, args)
  }

  /** What a long press on a module offers. */
  menuOf({ module_id }: ModuleMenuEntry): ActionMenuEntry[] {
    if (this.editing) return []
    // The agenda's tile has a number of its own, while its handler is found under that of the
    // module.
    const handler = getPermittedModuleHandler(
      module_id === tileIds.agenda ? moduleIds.agenda : module_id,
    )
    if (!handler) return []
    const search = menuEntry('tracking.search', 'search', () => handler.openQuickSearch())
    const add = menuEntry('tracking.new', 'add', () => handler.add())
    return [
      ...(handler.canQuickSearch ? [search] : []),
      ...(handler.canAdd ? [add] : []),
      ...handler.tileActions,
    ]
  }

  /** Puts a module into the place of another one of its group. */
  moveModule({ modules }: WorkspaceModuleGroup, from: ModuleMenuEntry, to: ModuleMenuEntry) {
    moveTo(modules, from.module_id, to.module_id)
  }

  moveGroup(from: WorkspaceModuleGroup, to: WorkspaceModuleGroup) {
    moveTo(this.groups, from, to)
  }

  /** A module without a group waits among the unclassified ones. */
  removeModuleFromGroup(group: WorkspaceModuleGroup, { module_id }: ModuleMenuEntry) {
    // Filtered before the push, so a module taken out of the unclassified group itself moves to
    // its end instead of standing there twice.
    group.modules = group.modules.filter((id) => id !== module_id)
    this.unclassified?.modules.push(module_id)
  }

  private get unclassified() {
    // Known by its flag, since a title can be changed by renameGroup.
    return this.groups.find(({ isAllowDelete }) => !isAllowDelete)
  }

  async openAddModulesSheet(group: WorkspaceModuleGroup) {
    const free = this.unclassified ? this.modulesOf(this.unclassified) : []
    // The next start would put follow-ups back into their own group.
    const offered = free.filter(({ module_id }) => group.isTrack || !isFollowUp(module_id))
    const items = offered.map(({ module_id, title }) => ({
      key: `${module_id}`,
      text: localizeServerText(translateKey(title)),
    }))
    const title = groupCaption(group)
    const chosen = await openSelectionSheet(items, { title, multiSelect: true, allowEmpty: true })
    // A closed sheet gives nothing and ends like an empty choice, without a change.
    const ids = (chosen ?? []).map(({ key }) => Number(key))
    if (!this.unclassified || !ids.length) return
    // Taken out here and added below, so that a module stays in one group only.
    this.unclassified.modules = this.unclassified.modules.filter((id) => !ids.includes(id))
    group.modules.push(...ids)
  }

  async renameGroup(group: WorkspaceModuleGroup) {
    const caption = groupCaption(group)
    const name = await askGroupName(caption)
    if (name && name !== caption) group.title = name
  }

  async deleteModuleGroup(group: WorkspaceModuleGroup) {
    const answer = await showConfirmDialog(translateKey('public.whether_delete_this_group'))
    if (answer !== 'yes') return
    // The modules move before their group goes, otherwise they would belong to none.
    this.unclassified?.modules.push(...group.modules)
    this.groups = this.groups.filter((other) => other !== group)
  }

  async addModuleGroup() {
    const name = await askGroupName()
    if (!name) return
    this.groups.push(makeGroup(name))
    // Saved at once, so cancelling afterwards keeps the new group. Editing goes on only if the
    // file could be written.
    this.editing = await this.saveGroups()
  }

  async resetModuleGroups() {
    const answer = await showConfirmDialog(translateKey('common.reset_description'))
    if (answer !== 'yes') return
    await tryOperation(async () => {
      await files.remove('documents', this.fileName)
      // Without this loadFollowUps would return early and show the old ones. The file has to be
      // gone before the start too, because that reads it.
      this.followUps = undefined
      await this.start()
    })
  }

  cancelEditing() {
    this.restoreGroups()
    this.editing = false
  }

  async saveEditing() {
    // "No" drops the changes and ends editing. A closed dialog or a failed save returns early, so
    // the user stays in editing with his changes.
    if (this.moduleGroupsChanged) {
      const answer = await showConfirmDialog(translateKey('home.whether_save_changes'))
      if (answer === 'no') this.restoreGroups()
      else if (!answer || !(await this.saveGroups())) return
    }
    this.editing = false
  }
}

function askGroupName(initialText = '') {
  return showTextInputSheet(translateKey('public.enter_group_name'), {
    initialText,
    maximumLines: 1,
    maximumLength: 20,
  })
}
