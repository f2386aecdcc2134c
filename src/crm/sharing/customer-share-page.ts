/*
 * Holds the members of one customer in memory, where edits only mark entries through `edit_mode`,
 * and sends the marked ones in one save. A save first reads the server's list again, carries the
 * user's marks over to it, and only then writes. That way changes made elsewhere since the page
 * was loaded survive. The dictionaries must be loaded before the members, because the names come
 * from them.
 */
import { editModes } from '@/core/edit-modes'
import { listMaps } from '@/core/json'
import { RequestError } from '@/core/requests'
import { currentSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { readSystemOption } from '@/dict/system-options'
import { openUserPicker } from '@/dict/users'
import { showSaveConfirmDialog } from '@/ui/dialogs'
import { showWarningToast } from '@/ui/overlay'
import { runOperation } from '@/ui/overlay/run-operation'
import { Page } from '@/ui/page'
import { pages } from '@/ui/page-stack/pages'
import { openSelectionSheet } from '@/ui/sheets'
import type { CustomerShareRouteArgs } from './route-args'
import {
  addMembers,
  buildShareBody,
  carryMembers,
  isKept,
  isMarked,
  isSameOne,
  parseShareMember,
  setLimits,
  type ShareMember,
} from './share-member'

const GROUPS_OPTION = 10010
const NO_GROUPS = 2
const GROUPS = 'DictUserGroup'
const USERS = 'DictUser'

/** Whom a customer is shared with, and what they may do with him. */
export class CustomerSharePage extends Page {
  /** Also those that the next save removes. */
  private members: ShareMember[] = []
  private mayShareWithGroups = true
  private saving = false
  /** The server may have taken the last save, although it has not said so. */
  private isUnanswered = false
  /**
   * Taken once, when the page is made, so all its requests go through the session of that moment.
   */
  private readonly session = currentSession()

  constructor(
    private readonly args: CustomerShareRouteArgs,
    /** Takes the page off the screen. */
    private readonly leave: () => void,
  ) {
    super()
  }

  get title() {
    return `${translateKey('customer.share')} ${this.args.name}`
  }

  get shownMembers() {
    return this.members.filter(isKept)
  }

  get isModified() {
    return this.members.some(isMarked)
  }

  /**
   * The order matters: names are looked up while members are parsed, and without the dictionaries
   * a member would show its bare key.
   */
  protected override async load() {
    await dictionaryCache(this.session).loadDictionaries([GROUPS, USERS])
    // Only the value 2 turns groups off; any other answer leaves them on.
    this.mayShareWithGroups = (await readSystemOption(GROUPS_OPTION)) !== NO_GROUPS
    this.members = await this.loadCustomerShares(this.signal)
  }

  private async loadCustomerShares(signal?: AbortSignal) {
    const data = { bill_id: this.args.customerId }
    const answer = await this.session.loadData('customer/share-data', { data, signal })
    const modules = listMaps(answer?.detail)
    // Groups and users have separate dictionaries, since the same key may occur in both.
    const nameOf = ({ key, isGroup }: Pick<ShareMember, 'key' | 'isGroup'>) =>
      dictionaryCache(this.session)
        .getCachedDictionary(isGroup ? GROUPS : USERS)
        ?.getDictionaryValueByKey(key) ?? key
    return listMaps(answer?.main).map((map) => parseShareMember(map, modules, nameOf))
  }

  async addShareUsers() {
    const title = translateKey('customer.add_user')
    const chosen = await openUserPicker({ title, multiple: true, excludeSelf: true })
    // If the picker returns nothing, nothing is added. Somebody marked as removed can be chosen
    // again and then gets a second entry beside the removed one.
    addMembers(this.members, chosen ?? [], { isGroup: false })
  }

  async addShareUserGroups() {
    const groups = dictionaryCache(this.session).getCachedDictionary(GROUPS)?.items ?? []
    // Built from the shown members, so a group just removed here is offered again.
    const known = new Set(
      this.shownMembers.filter(({ isGroup }) => isGroup).map((member) => member.key),
    )
    const offered = this.mayShareWithGroups ? groups.filter(({ key }) => !known.has(key)) : []
    const chosen = await openSelectionSheet(
      offered.map(({ key, value }) => ({ key, text: value })),
      { title: translateKey('customer.add_user_group'), multiSelect: true },
    )
    addMembers(this.members, chosen ?? [], { isGroup: true })
  }

  toggleShareEditRight(member: ShareMember) {
    setLimits(member, { editctinfo: !member.editctinfo })
  }

  /** Whoever limits a group goes on to say to what. */
  async toggleShareModuleRestriction(member: ShareMember) {
    if (!member.isGroup) return
    setLimits(member, { moduleisnotall: !member.moduleisnotall })
    // `setLimits` has already flipped the flag, so this reads the new value: true opens the module
    // page, false marks each listed module as removed for the next save.
    if (member.moduleisnotall) await this.openShareModulePage(member)
    else for (const module of member.modules) module.edit_mode = editModes.removed
  }

  async openShareModulePage(member: ShareMember) {
    if (member.moduleisnotall) await pages.push('/customer/share/modules', member)
  }

  deleteShareMember(member: ShareMember) {
    // The entry stays in `members`, because the save must still tell the server of the removal.
    member.edit_mode = editModes.removed
  }

  /** Answers whether the page may close. */
  async leaveCustomerSharePage() {
    if (this.saving) return false
    if (!this.isModified) return true
    const answer = await showSaveConfirmDialog()
    if (answer === 'yes') await this.saveCustomerShares()
    // After "yes" this is false as well: a successful save closes the page through `leave`, and
    // after a failed one the page must stay open with its changes.
    return answer === 'no'
  }

  /** Closes the page when the server has it all. */
  async saveCustomerShares() {
    // A second tap comes before the first one has shown anything.
    if (this.saving) return
    this.saving = true
    const texts = {
      waiting: translateKey('public.saving'),
      done: translateKey('common.save_success'),
      failed: translateKey('common.save_failed'),
    }
    const isDone = await runOperation(() => this.sendShares(), texts)
    this.saving = false
    // If the page was closed while the save ran, neither callback is called.
    if (!isDone || this.closed) return
    this.args.onSaved()
    this.leave()
  }

  private async sendShares() {
    // Must come before the body is built, as it replaces `members` with the server's list plus the
    // user's marks.
    if (!(await this.takeUpStored())) {
      showWarningToast(translateKey('common.changed_meanwhile'))
      return false
    }
    // The lost save may have arrived after all. If nothing is marked once the lists are merged,
    // the server has everything and a second write is left out.
    if (this.isUnanswered && !this.isModified) return true
    const data = buildShareBody(this.args.customerId, this.members)
    try {
      return !!(await this.session.writeData('customer/share', { data }))
    } catch (error) {
      // Once true it stays true: a later attempt that surely failed says nothing about whether the
      // earlier one arrived.
      this.isUnanswered ||= error instanceof RequestError && error.mayHaveArrived
      throw error
    }
  }

  /** Answers false if somebody else has taken out whom the user has changed. */
  private async takeUpStored() {
    const stored = await this.loadCustomerShares()
    // Collected before `members` is replaced, because `carryMembers` drops a changed entry that
    // the server no longer has. Added entries are not checked, since the server need not know them
    // yet.
    const changed = this.members.filter(({ edit_mode }) => edit_mode === editModes.changed)
    this.members = carryMembers(this.members, stored, { mayBeStored: this.isUnanswered })
    return changed.every((member) => stored.some((known) => isSameOne(known, member)))
  }
}
