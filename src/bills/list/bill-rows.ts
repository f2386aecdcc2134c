import { editModes } from '@/core/edit-modes'
import { textOf, type JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { Model } from '@/core/model'
import { currentSession } from '@/core/session'
import { equalsIgnoringCase } from '@/core/text'
import { translateKey } from '@/core/translations'
import type { RecordPictureOptions } from '@/forms/display/RecordPicture.vue'
import { SECRET_TEXT, type TextRewriter } from '@/forms/display/shown-field'
import { PagedRows, type PagedRowsOptions } from '@/ui/lists/paged-rows'
import type { SwipeAction } from '@/ui/lists/swipe-row'
import type { ActionMenuEntry } from '@/ui/menus/action-menu'
import { showActionGrid } from '@/ui/menus/action-grid'
import { waitForResult, runOperation } from '@/ui/overlay/run-operation'
import { buildApprovalMenu } from '../actions/approval/approval-menu'
import { buildAttachmentMenu } from '../actions/attachment-menu'
import { buildChangeMenu } from '../actions/change-requests/change-menu'
import { buildFollowOnMenu } from '../actions/follow-on-bills'
import { buildModuleActions } from '../actions/module-actions'
import { removeRecord } from '../actions/removal'
import { buildReportMenu } from '../actions/reports/report-menu'
import { buildCopyMenu } from '../actions/copy-menu'
import type { Bill } from '../model/bill'
import type { ListBox } from '../model/list-boxes'
import { pathOf, type BillModule } from '../model/module'
import type { ModuleModel } from '../model/module-model'
import { addRightOf, kindOf } from '../model/record-kinds'
import {
  BillViewRouteArgs,
  type RecordListener,
  type RowsChange,
  type ListBelow,
} from '../model/route-args'
import { openPageOf } from '../open-page'
import { hasUserRight } from '../rights'
import { toRowMenu } from '@/ui/lists/row-menu'
import { buildStatusTags, hasMoved, IN_TRASH, isLive, type BillTag } from '../model/standing'

export interface BillRowsOptions {
  /** Gets one page of them. */
  query: PagedRowsOptions<JsonMap>['query']
  /** Whether a record as it is now belongs here; undefined: only the server knows. Missing: all that are here do. */
  belongs?: (row: JsonMap) => boolean | undefined
  /** The box that the list shows. */
  box?: () => ListBox | undefined
  /** The page of a single one hears of it, too, when an operation has changed it. */
  listener?: RecordListener
  /** The record with its parts, as that page shows it. */
  bill?: Bill
  /** Who opened that page, such as the records of a list. */
  opener?: RecordListener | undefined
  /** The module's list, for what a search finds that began there. */
  listBelow?: ListBelow | undefined
}

/** Records of a module as its list and its searches show them, and what can be done with each. */
export class BillRows extends Model implements ListBelow {
  readonly list: PagedRows<JsonMap>
  readonly picture: RecordPictureOptions | undefined = { initials: true, counted: true }
  /** A deleted record stays where changed ones do, and shows that it is deleted. */
  protected readonly keepsDeleted: boolean = true
  /** The status of the approval in which a record can be deleted: only drafts are. */
  protected readonly deletableStatus: string = '0'
  /** The statuses of what lies in the trash, and is deleted for good. */
  protected readonly trashStatuses: readonly string[] = [IN_TRASH]
  /** The fields by which lists are divided. */
  protected readonly filedBy: readonly string[] = []
  protected readonly session = currentSession()
  /** Those that were here and belong here no longer, as they were shown last. */
  private readonly gone = new Map<number, JsonMap>()

  constructor(
    readonly model: ModuleModel,
    protected readonly options: BillRowsOptions,
  ) {
    super()
    const { id } = model.module.fields
    this.list = new PagedRows<JsonMap>({
      rowKey: (row) => Number(row[id]) || 0,
      query: options.query,
      ...(this.hasPages && { open: (row: JsonMap) => this.openListRow(row) }),
      rowActions: (row) => this.rowActions(row),
      ...(this.batchActions && {
        batchActions: () => this.batchActions?.() ?? [],
        hasBoxes: () => !!this.batchActions?.().length,
      }),
    })
  }

  /** Whether the user can look at one of them. */
  protected get hasPages() {
    return true
  }

  /** What can be done with several at once. */
  protected batchActions?(): readonly ActionMenuEntry[]

  buildStatusTags(row: JsonMap): BillTag[] {
    const { module, approver } = this.model
    return approver === 'nobody' ? [] : buildStatusTags(module, row)
  }

  /** By what cards and tables draw them. */
  get drawing() {
    const { model, picture, rewrite } = this
    const { definitions: fields, layout } = model.listForm
    return { fields, layout, picture, rewrite, pairedFields: model.module.amounts }
  }

  private readonly rewrite: TextRewriter = (...value) => this.rewriteText(...value)

  /** Changes what is shown of a value. */
  rewriteText(text: string, fieldName: string, row: JsonMap) {
    return this.model.module.isSecret?.(fieldName, row) ? SECRET_TEXT : text
  }

  /** Whether it is drawn as one that is in use. */
  isEnabled(_row: JsonMap) {
    return true
  }

  /** The buttons behind a record's row, as far as the user may use them. */
  rowActions(row: JsonMap): SwipeAction[] {
    const deletion: SwipeAction = {
      title: translateKey('common.delete'),
      dangerous: true,
      confirmText: translateKey(
        this.goesForGood(row) ? 'common.delete_for_good' : 'common.delete_confirm',
      ),
      action: () => this.removeRow(row),
    }
    return [
      ...(this.isDeletable(row) && this.mayDelete(row) ? [deletion] : []),
      ...(this.hasMoreActions(row) ? [this.sheetAction(row)] : []),
    ]
  }

  /** What has a status that nobody knows stays. */
  protected isDeletable(row: JsonMap) {
    return isLive(row) || this.trashStatuses.includes(textOf(row.status))
  }

  /** A search shows what lies in the trash beside all others. */
  protected goesForGood(row: JsonMap) {
    return this.trashStatuses.includes(textOf(row.status))
  }

  /** Also those in the trash. */
  protected mayDelete(row: JsonMap) {
    const { module, delete_right, garbage_right } = this.model
    const rights: Record<string, number> = { '': delete_right, 0: delete_right, 1: garbage_right }
    return (
      textOf(row[module.fields.approve_status]) === this.deletableStatus &&
      hasUserRight(rights[textOf(row.status)])
    )
  }

  /** Nothing more is done with most of what lies in the trash. */
  protected hasMoreActions(row: JsonMap) {
    return isLive(row)
  }

  private sheetAction(row: JsonMap): SwipeAction {
    return { title: translateKey('common.operator'), action: () => this.showRowActionSheet(row) }
  }

  /** The same in a menu, for tables. */
  buildRowMenuEntries(row: JsonMap): ActionMenuEntry[] {
    return toRowMenu(this.rowActions(row))
  }

  /** Further operations on a record: its approval, reports and what else its module has. */
  async buildRowMoreActions(row: JsonMap): Promise<ActionMenuEntry[]> {
    const [approval, further] = await Promise.all([
      buildApprovalMenu(this.model, row, this, this.options.bill),
      this.buildFurtherActionItems(row),
    ])
    const { module } = this.model
    const attachments = buildAttachmentMenu(module, row, this)
    const copy = this.mayCopy(row) ? buildCopyMenu(module, row, this) : []
    return [...approval, ...further, ...copy, ...attachments, ...buildReportMenu(module, row)]
  }

  /** A copy is a new record. Its kind can need a right of its own. */
  protected mayCopy(row: JsonMap) {
    const { module } = this.model
    return hasUserRight(addRightOf(module, kindOf(module, row)))
  }

  /** What this module does with its records besides. */
  protected async buildFurtherActionItems(row: JsonMap): Promise<ActionMenuEntry[]> {
    const { model } = this
    return [
      ...buildFollowOnMenu(model.module, row, this),
      ...buildChangeMenu(model, row, this, () => this.goOnWith(row)),
      ...this.buildModuleActions(row),
    ]
  }

  /** What only this module does with its records. */
  protected buildModuleActions(row: JsonMap) {
    return buildModuleActions(this.model.module, row, this, () => this.goOnWith(row))
  }

  /** Whoever changes a record from a list wants to go on with it. */
  private goOnWith(row: JsonMap) {
    return this.options.listener ? undefined : this.openListRow(row)
  }

  /** `others`: what stands below them, where the row has no buttons. */
  async showRowActionSheet(row: JsonMap, others: readonly ActionMenuEntry[] = []) {
    const actions = await waitForResult(() => this.buildRowMoreActions(row))
    if (actions) await showActionGrid([...actions, ...others])
  }

  async openListRow(row: JsonMap) {
    const id = this.idOf(row)
    const { module } = this.model
    const args = new BillViewRouteArgs(id, this, module.isWholeInLists ? row : undefined)
    if (id > 0) await openPageOf(module, 'view', args)
  }

  /** Into the trash, or from there for good. Answers whether the record is there now. */
  async removeRow(row: JsonMap) {
    const { model, keepsDeleted } = this
    // Lists don't tell all of a record.
    const send = (record: JsonMap) => this.sendRemoval({ ...record, ...row })
    const tagsOf = (record: JsonMap) => this.buildStatusTags(record)
    const changedRefusal = this.options.listener && model.module.changedRefusal
    const removal = { send, keepsDeleted, tagsOf, changedRefusal }
    return this.runDelete(row, () => removeRecord(model, row, this, removal))
  }

  protected async sendRemoval(row: JsonMap) {
    if (!this.isDeletable(row)) return false
    const id = this.idOf(row)
    if (!isLive(row)) return this.deleteForGood([id])
    const { module } = this.model
    const told = module.removalFields?.map((name) => [name, row[name]]) ?? []
    const fields = { id, ...Object.fromEntries(told) }
    const data = { bill_id: id, data: { edit_mode: editModes.removed, fields } }
    const path = pathOf(module, 'save')
    debugLog(`${this.options.listener ? 'view - ' : ''}deleteData -- ${path}`)
    return this.session.postForResult(path, data)
  }

  deleteForGood(ids: readonly number[]) {
    return this.session.postForResult(`${this.model.module.module_name}/batch-clear`, { data: ids })
  }

  onRowsChanged(ids: readonly number[], change: RowsChange) {
    const { listener, listBelow, belongs } = this.options
    listener?.onRowsChanged(ids, change)
    listBelow?.onRowsChanged(ids, change)
    const { rows = [], removed = false } = change
    if (removed) return this.takeOut(ids)
    // One that has left may be back.
    const isKnown = (id: number) => this.has(id) || this.gone.has(id)
    if (!rows.length && ids.some(isKnown)) return void this.list.refresh()
    for (const row of rows) {
      const id = this.idOf(row)
      const known = this.list.findRow(id) ?? this.gone.get(id)
      const stays = belongs?.({ ...known, ...row })
      if (belongs && stays === undefined) return void this.list.refresh()
      if (stays === false) this.takeOut([id])
      // One that has left the list may come back, and nobody knows the place of any other.
      else if (known) this.putValues(id, row)
    }
  }

  onRecordLoaded(record: JsonMap) {
    const id = this.idOf(record)
    const shown = this.list.findRow(id)
    const isElsewhere = shown && hasMoved(this.model.module, shown, record)
    if (isElsewhere) this.onRowsChanged([id], { rows: [record] })
  }

  private takeOut(ids: readonly number[]) {
    for (const id of ids) {
      const row = this.list.findRow(id)
      if (row) this.gone.set(id, row)
    }
    this.list.removeRows(ids)
  }

  onRecordSaved(id: number, values: JsonMap) {
    const { listener, listBelow, belongs = () => true } = this.options
    listener?.onRecordSaved(id, values)
    // A new record belongs into both, an older one only where it was.
    if (listBelow && (listBelow.has(id) || !this.has(id))) listBelow.onRecordSaved(id, values)
    if (id < 1) return void this.list.refresh()
    const known = this.list.findRow(id)
    if (known) {
      this.putValues(id, values)
      // Only the server knows whether the user still sees what he has filed elsewhere or handed to somebody else.
      if (this.hasOtherPlace(known, values)) void this.list.refresh()
      return
    }
    // Whoever goes on with a record that has left doesn't bring it back.
    if (this.gone.has(id)) return
    const isHere = belongs(values)
    if (isHere) this.putValues(id, values)
    else if (isHere === undefined) void this.list.refresh()
  }

  private hasOtherPlace(known: JsonMap, values: JsonMap) {
    return [this.model.module.fields.op_code, ...this.filedBy].some((name) => {
      const [former, present] = [known, values].map((row) => textOf(row[name]))
      return !!former && !!present && !equalsIgnoringCase(former, present)
    })
  }

  has(id: number) {
    return this.list.findRow(id) !== undefined
  }

  private putValues(id: number, values: JsonMap) {
    const { fields } = this.model.module
    const known = this.list.findRow(id) ?? this.gone.get(id)
    this.gone.delete(id)
    this.list.putRow({ ...known, ...values, [fields.id]: id })
  }

  /** Tells how it ended; answers whether the server did it. What goes for good does so in the same words everywhere. */
  protected runDelete(row: JsonMap, send: () => Promise<boolean>) {
    const hasOwnTexts = isLive(row) && this.model.module.hasOwnDeletionTexts
    const texts = hasOwnTexts
      ? {
          done: `${translateKey('customer.successfully_deleted')}!`,
          failed: `${translateKey('customer.failed_to_delete')}!`,
        }
      : {
          done: translateKey('common.delete_success'),
          failed: translateKey('common.delete_failed'),
        }
    return runOperation(send, texts)
  }

  protected idOf(row: JsonMap) {
    return Number(this.list.rowKey(row))
  }
}

/** A module whose records lists show, with what it does otherwise there. */
export interface ListedModule extends BillModule {
  rows?: typeof BillRows
}

/** The rows of a module, as it shows them. */
export function createBillRows(
  model: ModuleModel,
  options: BillRowsOptions,
  { rows: Rows = BillRows }: Pick<ListedModule, 'rows'>,
) {
  return new Rows(model, options)
}
