/*
 * Decides what the list of one kind of follow-up offers, for single rows and for several at once,
 * and sends what is chosen. The box in front and the rights give `step`, from which both the swipe
 * action and the batch action come; they meet in `finishTrackingRows`. Rows pass through
 * `withStatuses` where their approval counts, so that a draft without statuses is handled like one
 * with '0'.
 */
import { editModes } from '@/core/edit-modes'
import { isTrue, textOf, type JsonMap } from '@/core/json'
import { translateKey } from '@/core/translations'
import { BillRows } from '@/bills/list/bill-rows'
import type { SwipeAction } from '@/ui/lists/swipe-row'
import { menuEntry, type ActionMenuEntry } from '@/ui/menus/action-menu'
import { showWarningToast } from '@/ui/overlay'
import { runOperation } from '@/ui/overlay/run-operation'
import { hasConfig, type TrackingConfig } from './tracking-config'

/** Boxes of the server: what is still to do, and what is finished. */
export const toDoBox = 1
export const finishedBox = 6

/** A draft may have none. */
export const withStatuses = ({ _approvestatus, _execstatus, ...record }: JsonMap): JsonMap => ({
  ...record,
  _approvestatus: textOf(_approvestatus) || '0',
  _execstatus: textOf(_execstatus) || '0',
})

/** The follow-ups of one kind, and what can be done with each. */
export class FollowUpRows extends BillRows {
  /**
   * Field initialisers run right after the base constructor, which must therefore have set
   * `model`, as `config` reads it.
   */
  override readonly picture = this.config.product_image ? { counted: true } : undefined
  protected override readonly keepsDeleted = false

  private get config(): TrackingConfig {
    const { module } = this.model
    if (!hasConfig(module)) throw new Error('no follow-ups')
    return module.config
  }

  /** Whether those in the box in front can be finished, or be taken up again. */
  private get step(): 'finish' | 'return' | undefined {
    const { rights } = this.config
    // Without a box in front this is undefined, fits neither number, and no step is offered.
    const box = this.options.box?.()?.box_id
    if (box === toDoBox && rights.finish) return 'finish'
    return box === finishedBox && rights.return_back ? 'return' : undefined
  }

  override buildStatusTags(row: JsonMap) {
    return this.config.is_audit ? super.buildStatusTags(withStatuses(row)) : []
  }

  override rowActions(row: JsonMap): SwipeAction[] {
    const { step } = this
    if (this.config.source === 'app') return super.rowActions(row)
    if (this.config.source !== 'elsewhere' || !step) return []
    const title = translateKey(step === 'finish' ? 'product.finish' : 'tracking.return')
    return [{ title, colour: 'red', action: () => this.finishTrackingRows([row], step) }]
  }

  override buildRowMoreActions(row: JsonMap) {
    return super.buildRowMoreActions(withStatuses(row))
  }

  protected override batchActions(): ActionMenuEntry[] {
    const { step } = this
    if (!step) return []
    const title = step === 'finish' ? 'product.finish' : 'tracking.complete_return'
    const icon = step === 'finish' ? 'check_circle' : 'remove_circle'
    // The selection is read when the entry is tapped, not when the menu is built; with nothing
    // chosen, `finishTrackingRows` only warns.
    return [menuEntry(title, icon, () => this.finishTrackingRows(this.list.selectedRows, step))]
  }

  private async finishTrackingRows(rows: readonly JsonMap[], step: 'finish' | 'return') {
    const ids = rows.map((row) => this.idOf(row))
    if (!ids.length) return showWarningToast(translateKey('tracking.choose_first'))
    const status = step === 'finish' ? '1' : '0'
    const data = { track_id: this.config.track_id, bill_id: ids, status }
    const done = `${translateKey('message.operation_complete')}!`
    const isDone = await runOperation(() => this.session.postForResult('tracking/finish', data), {
      done,
      recheck: () => this.list.refresh(),
    })
    // If it failed, the rows and the choice stay, so that the user can try again.
    if (!isDone) return
    this.list.selection.exitMultiSelectMode()
    // Finished or taken up again, the rows no longer belong in the box in front.
    this.onRowsChanged(ids, { removed: true })
  }

  /** Whoever finishes one in its form takes it out of what is to do. All others keep their places. */
  override onRecordSaved(id: number, values: JsonMap) {
    const { finish_field } = this.config
    const known = this.list.findRow(id)
    const isFinished = (row: JsonMap) => isTrue(row[finish_field])
    // A change from '0' to '1' in the field goes past this. If the saved values lack the field,
    // the old one counts on both sides and the row stays; one that is not in the list is left to
    // the base class.
    if (!known || isFinished({ ...known, ...values }) === isFinished(known)) {
      return super.onRecordSaved(id, values)
    }
    const { fields } = this.model.module
    this.onRowsChanged([id], { rows: [{ ...values, [fields.id]: id }] })
  }

  protected override mayDelete(row: JsonMap) {
    return this.config.rights.delete && withStatuses(row)._approvestatus === '0'
  }

  protected override hasMoreActions() {
    return this.config.is_audit
  }

  /**
   * Deleting is a save with another mode, whose id comes from `propertyid`.
   */
  protected override sendRemoval({ propertyid }: JsonMap) {
    const { track_id } = this.config
    const data = { track_id, data: { edit_mode: editModes.removed, id: Number(propertyid ?? 0) } }
    return this.session.postForResult('tracking/save', data)
  }
}
