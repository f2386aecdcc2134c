import type { JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { Model } from '@/core/model'
import { pause } from '@/core/pause'
import { RequestError } from '@/core/requests'
import { currentSession } from '@/core/session'
import { reasonOf } from '@/core/text'
import { translateKey } from '@/core/translations'
import { findChanged } from '@/bills/actions/current-state'
import { recheckLater } from '@/bills/actions/sent-operation'
import { createBillRows, type BillRows } from '@/bills/list/bill-rows'
import { getOrCreateModuleModel } from '@/bills/model/module-model'
import { ApprovalLogRouteArgs, type RecordListener } from '@/bills/model/route-args'
import { standingOf } from '@/bills/model/standing'
import { openLinkedRecord } from '@/bills/registry/module-handlers'
import { loadBillModule } from '@/modules/routes'
import { queryPage } from '@/ui/lists/list-query'
import { PagedRows, type PageRequest } from '@/ui/lists/paged-rows'
import { pages } from '@/ui/page-stack/pages'
import {
  buildCommonLayout,
  parseApprovalEntry,
  tellsOfModule,
  type ApprovalEntry,
} from './approval-entry'
import type { ApprovalModule, ApprovalShowKind } from './approval-module'
import { ReviewSender, type Decision, type Ending } from './review-sender'

/** A bill and the list that it stands in. */
export interface ChosenEntry {
  list: ApprovalList
  entry: ApprovalEntry
}

/** Asks the user what he says to bills, and carries it out. */
type Approve = (operation: Decision['operation'], entries: readonly ChosenEntry[]) => unknown

const PAGE_SIZE = 20

/** The bills of one module that wait for the user, or that he has decided. */
export class ApprovalList extends Model implements RecordListener {
  readonly entries: PagedRows<ApprovalEntry>
  private readonly sender: ReviewSender
  /** How many the server has. */
  count = 0
  private readonly session = currentSession()
  /** Draws them as the module's own lists do. */
  private rowsOfModule: BillRows | undefined

  constructor(
    readonly module: ApprovalModule,
    readonly showKind: ApprovalShowKind,
    private readonly approve: Approve,
    private readonly options: { hasPictures?: boolean } = {},
  ) {
    super()
    this.sender = new ReviewSender(module.approval_type, (id) => this.isWaiting(id))
    this.entries = new PagedRows<ApprovalEntry>({
      rowKey: ({ flag_id }) => flag_id,
      query: (request) => this.loadApprovalPage(request),
      pageSize: PAGE_SIZE,
      open: (entry) => this.openApprovalEntry(entry),
      rowActions: (entry) => this.buildRowActions(entry),
      // The page offers what is done with the chosen ones of all modules.
      ...(this.isPending && { batchActions: () => [], hasBoxes: () => true }),
    })
    void this.showCount()
  }

  get isPending() {
    return this.showKind === 'approval'
  }

  /** By what cards and tables draw the bills. */
  get drawing() {
    const { drawing } = this.rowsOfModule ?? {}
    const [first] = this.entries.rows
    const isPlain = first && !tellsOfModule(first)
    if (isPlain || (!drawing?.fields.length && !drawing?.layout)) {
      return { layout: buildCommonLayout() }
    }
    return { ...drawing, picture: this.options.hasPictures ? drawing.picture : undefined }
  }

  /** Where a decided bill stands now; the others all wait. */
  buildStatusTags(entry: ApprovalEntry) {
    return (!this.isPending && this.rowsOfModule?.buildStatusTags(entry)) || []
  }

  get chosen(): ChosenEntry[] {
    return this.entries.selectedRows.map((entry) => ({ list: this, entry }))
  }

  /** Answers whether the server has told it. */
  async loadApprovalCount() {
    try {
      const answer = await this.session.loadData('approval/get-count', { data: this.question })
      if (typeof answer?.data === 'number') this.count = answer.data
      return true
    } catch (error) {
      // The list tells it as well.
      debugLog('loadApprovalCount: ', error)
      return false
    }
  }

  /** Carries out what the user says to a bill, unless he hasn't read it as it is now, or takes it back in time. */
  async decide(entry: ApprovalEntry, decision: Decision, signal: AbortSignal): Promise<Ending> {
    const ending = await this.sender.decide(entry.flag_id, decision, async () => {
      try {
        const changed = await this.findChanged(entry)
        if (signal.aborted) return { end: 'failed' }
        if (!changed) return undefined
        this.showValues(entry, changed)
        return { end: 'failed', reason: translateKey('common.changed_meanwhile') }
      } catch (error) {
        // Bills of other modules may still be read.
        return { end: 'failed', reason: reasonOf(error) }
      }
    })
    const { end, told, hasLeft } = ending
    if (end !== 'done' || hasLeft) return ending
    const goesOn = await this.goesOnWaiting(entry.flag_id, told)
    if (goesOn && told) this.showValues(entry, told)
    return { ...ending, hasLeft: !goesOn }
  }

  /** Whether the next step of the approval is the user's, too. `told`: what the server has said of the bill. */
  private async goesOnWaiting(id: number, told: JsonMap = {}) {
    const module = this.rowsOfModule?.model.module
    const isTold = module && told[module.fields.approve_status] !== undefined
    if (isTold && standingOf(module, told) !== 'waiting') return false
    // What was done is done, also if nobody can be asked.
    return this.isWaiting(id).catch(() => false)
  }

  /** Takes out those that no longer wait for the user. */
  removeApprovedEntries(ids: readonly number[]) {
    const listed = ids.filter((id) => this.entries.findRow(id))
    this.entries.removeRows(listed)
    this.count = Math.max(this.count - listed.length, 0)
  }

  /** For bills that something was done with, perhaps on their own pages. */
  async followChanges(ids: readonly number[]) {
    const listed = ids.filter((id) => this.isPending && this.entries.findRow(id))
    for (const id of listed) if (!(await this.isWaiting(id))) this.removeApprovedEntries([id])
    await this.loadApprovalCount()
    // More may have come, others may have decided some, and the next step of one that has left may be the user's, too.
    const { allLoaded, rows } = this.entries
    if (allLoaded && this.count !== rows.length && !this.chosen.length) await this.entries.refresh()
  }

  /** What is done with a bill on its own page is told to all lists of approvals. */
  onRowsChanged() {}

  onRecordSaved(id: number, values: JsonMap) {
    const entry = this.entries.findRow(id)
    if (entry) this.showValues(entry, values)
  }

  /** Whoever has read a bill as it is now may decide on it. */
  onRecordLoaded(record: JsonMap) {
    const { fields } = this.rowsOfModule?.model.module ?? {}
    if (fields) this.onRecordSaved(Number(record[fields.id]), record)
  }

  /** Gets anew what the user has already seen of it. */
  async renew() {
    const { rows, allLoaded } = this.entries
    await Promise.all([
      this.loadApprovalCount(),
      (rows.length || allLoaded) && this.entries.refresh(),
    ])
  }

  buildRowActions(entry: ApprovalEntry) {
    const approve = (operation: Decision['operation']) =>
      this.approve(operation, [{ list: this, entry }])
    const turnDown = {
      title: translateKey('approval.turn_down'),
      dangerous: true,
      action: () => approve('aotReturnDraft'),
    }
    const pass = {
      title: translateKey('approval.pass'),
      colour: 'blue' as const,
      action: () => approve('aotPass'),
    }
    const log = { title: translateKey('approval.log'), action: () => this.openApprovalLog(entry) }
    return this.isPending ? [turnDown, pass, log] : [log]
  }

  private showValues(entry: ApprovalEntry, values: JsonMap) {
    // All are drawn alike, and the others may tell nothing of their module.
    if (tellsOfModule(entry)) this.entries.putRow({ ...entry, ...values })
  }

  private get question() {
    const { module_id, approval_type } = this.module
    return { module_id, approval_type, approved: !this.isPending }
  }

  private async loadApprovalPage(request: PageRequest<ApprovalEntry>) {
    const [entries] = await Promise.all([
      this.loadEntries(request),
      // Without it they show what all bills have in common.
      this.loadRowsOfModule().catch((error) => debugLog('loadRowsOfModule: ', error)),
    ])
    const { pageCounts, rows, signal } = request
    // Further pages may count only what is left there.
    const isTold = !rows.length && (pageCounts.row_count > 0 || !entries.length)
    if (isTold && !signal.aborted) this.count = pageCounts.row_count
    return entries
  }

  private async loadEntries(request: PageRequest<ApprovalEntry>) {
    const query = { path: 'approval/get-data', data: this.question }
    const rows = await queryPage(this.session, query, request, ({ flag_id }) => flag_id)
    return rows.map(parseApprovalEntry)
  }

  /** Nobody opens a module in whose tab he sees none that wait for him. */
  private async showCount() {
    // The bills that the user is to see are asked for first.
    await pause()
    if (!(await this.loadApprovalCount())) await recheckLater(() => this.loadApprovalCount())
  }

  private async loadRowsOfModule() {
    const module = this.rowsOfModule ? undefined : await loadBillModule(this.module.module_id)
    if (!module) return
    const model = await getOrCreateModuleModel(module, this.session)
    this.rowsOfModule = createBillRows(model, { query: async () => [] }, module)
  }

  private async findChanged(entry: ApprovalEntry) {
    try {
      await this.loadRowsOfModule()
      if (!this.rowsOfModule) return undefined
      const { model } = this.rowsOfModule
      return await findChanged(model, { ...entry, [model.module.fields.id]: entry.flag_id })
    } catch (error) {
      if (error instanceof RequestError && error.mayHaveArrived) throw error
      // Who may approve a bill need not have the right to open it.
      debugLog('findChanged: ', error)
      return undefined
    }
  }

  private async isWaiting(id: number) {
    const { signal } = this.session
    const askedAt = new Date()
    const rows: ApprovalEntry[] = []
    for (let index = 1; ; index += 1) {
      const pageCounts = { row_count: 0, page_count: 0 }
      const page = await this.loadEntries({
        index,
        size: PAGE_SIZE,
        askedAt,
        rows,
        signal,
        pageCounts,
      })
      if (page.some(({ flag_id }) => flag_id === id)) return true
      rows.push(...page)
      // The newest come first.
      if (page.length < PAGE_SIZE || page.some(({ flag_id }) => flag_id < id)) return false
    }
  }

  private openApprovalEntry({ flag_id }: ApprovalEntry) {
    return openLinkedRecord({ module_id: this.module.module_id, record_id: flag_id }, this)
  }

  private openApprovalLog({ flag_id }: ApprovalEntry) {
    return pages.push('approval/log', new ApprovalLogRouteArgs(this.module.approval_type, flag_id))
  }
}
