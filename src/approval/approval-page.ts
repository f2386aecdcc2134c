import { fireAppEvent } from '@/core/events'
import { currentSession } from '@/core/session'
import { reasonOf } from '@/core/text'
import { translateKey } from '@/core/translations'
import { approvalOperationCaption } from '@/bills/actions/approval/approval-sheet'
import ApprovalSheet from '@/bills/actions/approval/ApprovalSheet.vue'
import { ApprovalsChanged } from '@/bills/actions/approval/approvals-changed'
import { findModuleEntry } from '@/bills/registry/catalogue'
import type { ApprovalListArgs } from '@/bills/registry/module-handlers'
import { showBottomSheetPanel } from '@/ui/dialogs'
import { unsentTexts } from '@/ui/dialogs/unsent-texts'
import { menuEntry, type ActionMenuEntry } from '@/ui/menus/action-menu'
import { dismissLoading, showInfoToast, showSuccessToast, showWarningToast } from '@/ui/overlay'
import { runJob, type Job } from '@/ui/overlay/job'
import { Page } from '@/ui/page'
import { ApprovalList, type ChosenEntry } from './approval-list'
import {
  approvalShowKindCaption,
  approvalShowKinds,
  parseApprovalModule,
  type ApprovalModule,
  type ApprovalShowKind,
} from './approval-module'
import DecisionReport from './DecisionReport.vue'
import type { Decision, Ending } from './review-sender'

/** How the decision on a bill has ended. */
export type Outcome = ChosenEntry & Ending

/** What waits for the user's approval, module by module, and what he has decided; or one module's part of it. */
export class ApprovalPage extends Page {
  lists: readonly ApprovalList[] = []
  showKind: ApprovalShowKind = 'approval'
  /** The place of the list that is shown. */
  currentTab = 0
  private modules: readonly ApprovalModule[] = []
  /** The last bill may still be on its way when the user has cancelled the rest. */
  private isSending = false

  constructor(private readonly args?: ApprovalListArgs) {
    super()
  }

  get title() {
    const kind = approvalShowKindCaption(this.showKind)
    return this.args?.caption ?? `${translateKey('approval.approval_center')}(${kind})`
  }

  /** A tap on a bill chooses it. */
  get isChoosing() {
    return this.selection?.mode ?? false
  }

  /** Those of all modules. */
  get chosen() {
    return this.lists.flatMap((list) => list.chosen)
  }

  /** What can be done with the chosen ones. */
  get batchActions(): ActionMenuEntry[] {
    const { chosen, selection } = this
    const decisions = [
      menuEntry('approval.pass', 'check_circle', () => this.approve('aotPass', chosen)),
      menuEntry('approval.turn_down', 'highlight_off', () =>
        this.approve('aotReturnDraft', chosen),
      ),
    ]
    if (!selection?.mode) return chosen.length ? decisions : []
    return [
      { title: translateKey('public.select_all'), action: () => selection.selectAllRows() },
      { title: translateKey('public.unselect_all'), action: () => this.unselectAll() },
      ...decisions.map(({ title, action }) => ({ title, action })),
      { title: translateKey('public.quit'), action: () => this.stopChoosing() },
    ]
  }

  /** What the menu offers: both kinds, and all modules at once. */
  get menuSections() {
    const kinds = approvalShowKinds.map((kind) => ({
      caption: approvalShowKindCaption(kind),
      icon: kind === 'approval' ? 'pending_actions' : 'task_alt',
      isChosen: kind === this.showKind,
      count: 0,
      select: () => this.selectApprovalShowKind(kind),
    }))
    const modules = this.lists.map(({ module, count }, index) => ({
      caption: module.name,
      isChosen: index === this.currentTab,
      count,
      select: () => this.selectApprovalModuleTab(index),
    }))
    return [
      { title: translateKey('module.approval'), icon: 'approval', rows: kinds },
      { title: translateKey('public.module'), icon: 'view_module', rows: modules },
    ]
  }

  selectApprovalShowKind(kind: ApprovalShowKind) {
    if (kind === this.showKind) return
    this.showKind = kind
    this.fillLists()
  }

  /** Whoever chooses bills goes on with it in the next module. */
  selectApprovalModuleTab(index: number) {
    const { isChoosing } = this
    this.currentTab = index
    if (isChoosing) this.selection?.enterMultiSelectMode()
  }

  stopChoosing() {
    for (const { entries } of this.lists) entries.selection.exitMultiSelectMode()
  }

  /** A table has boxes for what is chosen; a list shows it only while one chooses. */
  keepChoice() {
    if (this.chosen.length) this.selection?.enterMultiSelectMode()
  }

  /** Has the user say something to bills, and tells him how the decision on each has ended. */
  async approve(operation: Decision['operation'], entries: readonly ChosenEntry[]) {
    const [first] = entries
    if (!first) return showInfoToast(translateKey('common.dict_hint_text'))
    if (this.isSending) return showInfoToast(translateKey('approval.still_sending'))
    const verb = approvalOperationCaption(operation)
    const isOne = entries.length === 1
    const title = isOne ? `${verb}: ${first.entry.flag_title}` : `${verb} (${entries.length})`
    const note = isOne ? '' : this.countByModule(entries)
    const unsent = unsentTexts()
    const purposeOf = (bills: readonly ChosenEntry[]) =>
      operation + bills.map(({ list, entry }) => ` ${list.module.approval_type} ${entry.flag_id}`)
    const props = {
      title,
      note,
      flows: [],
      needsFlow: false,
      unsent: unsent.get(purposeOf(entries)),
    }
    const answer = await showBottomSheetPanel<Pick<Decision, 'opinion'>>(ApprovalSheet, props)
    if (!answer) return

    const decision = { operation, opinion: answer.opinion }
    const outcomes: Outcome[] = []
    this.isSending = true
    await runJob(title, (job) => this.send(decision, entries, outcomes, job))
    this.isSending = false
    this.settle(outcomes)
    unsent.delete(purposeOf(entries))
    const failed = outcomes.filter(({ end }) => end === 'failed')
    if (failed.length) unsent.set(purposeOf(failed), answer.opinion)
    if (this.closed) return
    // What a refusal has said stands in the report, too.
    dismissLoading()
    if (isOne && outcomes[0]?.end === 'done') showSuccessToast(translateKey('common.success'))
    else await showBottomSheetPanel(DecisionReport, { verb, outcomes }, { maxHeight: '80%' })
  }

  /** Follows what was done elsewhere, such as on the page of a bill. */
  async followChanges({ ids }: ApprovalsChanged) {
    for (const list of this.lists) {
      const changed = ids.get(list.module.approval_type)
      if (changed) await list.followChanges(changed)
    }
  }

  /** Whoever is choosing bills goes on with those that he sees. */
  async renew() {
    if (this.isChoosing || this.chosen.length) return
    await Promise.all(this.lists.map((list) => list.renew()))
  }

  override close() {
    super.close()
    for (const { entries } of this.lists) entries.stop()
  }

  protected override async load() {
    const { args, signal } = this
    this.modules = args ? [moduleOf(args)] : await loadApprovalModules(signal)
    this.fillLists()
  }

  private get selection() {
    return this.lists[this.currentTab]?.entries.selection
  }

  private fillLists() {
    const approve = this.approve.bind(this)
    // Beside bills of other modules they would only take room.
    const options = { hasPictures: !!this.args }
    this.lists = this.modules.map(
      (module) => new ApprovalList(module, this.showKind, approve, options),
    )
  }

  private unselectAll() {
    for (const { entries } of this.lists) entries.selection.deselectAllRows()
  }

  /** Some of them may stand in lists that one doesn't see. */
  private countByModule(entries: readonly ChosenEntry[]) {
    return this.lists
      .map((list) => ({ list, count: entries.filter((chosen) => chosen.list === list).length }))
      .filter(({ count }) => count)
      .map(({ list, count }) => `${list.module.name}: ${count}`)
      .join(', ')
  }

  /**
   * One after the other, so that each has an ending of its own. What comes after a cancel, or when the server can't be
   * reached any more, is not sent.
   */
  private async send(
    decision: Decision,
    entries: readonly ChosenEntry[],
    outcomes: Outcome[],
    { signal, showProgress }: Job,
  ) {
    const waiting = [...entries]
    let reason = ''
    // Whoever then leaves the page hears no more of the bill that is on its way.
    signal.addEventListener('abort', () => showWarningToast(translateKey('common.may_be_done')))
    try {
      for (let next = waiting[0]; next && !signal.aborted; next = waiting[0]) {
        const place = outcomes.length
        showProgress(place / entries.length, `${place + 1} / ${entries.length}`)
        const ending = await next.list.decide(next.entry, decision, signal)
        outcomes.push({ ...next, ...ending })
        waiting.shift()
        if (ending.isCutOff) break
      }
    } catch (error) {
      reason = reasonOf(error)
    }
    outcomes.push(...waiting.map((chosen) => ({ ...chosen, end: 'failed' as const, reason })))
  }

  /** What has failed stays chosen, so that one can try again. */
  private settle(outcomes: readonly Outcome[]) {
    const left = new Map<number, number[]>()
    // The user may look at other lists by now.
    for (const list of new Set(outcomes.map((outcome) => outcome.list))) {
      const own = outcomes.filter((outcome) => outcome.list === list)
      const ids = own.filter(({ hasLeft }) => hasLeft).map(({ entry }) => entry.flag_id)
      for (const { entry, end } of own) {
        if (end !== 'failed') list.entries.selection.deselectRow(entry.flag_id)
      }
      list.removeApprovedEntries(ids)
      if (ids.length) left.set(list.module.approval_type, ids)
    }
    if (!this.chosen.length) this.stopChoosing()
    if (left.size) fireAppEvent(new ApprovalsChanged(left))
  }
}

/** The caption is that of a to-do. */
function moduleOf({ module_id, approval_type, caption }: ApprovalListArgs): ApprovalModule {
  const name = translateKey(findModuleEntry(module_id)?.title ?? caption)
  return { module_id, approval_type, name }
}

async function loadApprovalModules(signal: AbortSignal) {
  const data = { approved: false }
  const rows = await currentSession().loadDataList('approval/get-modules', { data, signal })
  return rows.map(parseApprovalModule)
}
