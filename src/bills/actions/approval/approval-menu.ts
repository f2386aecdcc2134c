/*
 * Turns the approval operations open to the user for a record into menu entries. One review both
 * decides what is offered and carries out the chosen operation. Choosing an entry opens the
 * confirmation sheet, and the record's state is settled once the sheet answers with rows.
 */
import type { JsonMap } from '@/core/json'
import { translateKey } from '@/core/translations'
import type { ActionMenuEntry } from '@/ui/menus/action-menu'
import type { ApprovalOperationKind } from '../../model/approval-rules'
import type { Bill } from '../../model/bill'
import type { ModuleModel } from '../../model/module-model'
import type { RecordListener } from '../../model/route-args'
import { findChanged, settleCurrentState, tellCurrentState } from '../current-state'
import { showApprovalSheet } from './approval-sheet'
import { approvalIdOf, availableOperationsForBill } from './offered-operations'
import { ReviewModel } from '../../model/review-model'

/** Moves a record on in its approval. */
export async function buildApprovalMenu(
  model: ModuleModel,
  record: JsonMap,
  listener: RecordListener,
  /** The record with its parts, where the user sees them. */
  seen?: Bill,
): Promise<ActionMenuEntry[]> {
  const { audit_type, fields, createReview } = model.module
  const review =
    createReview?.() ?? new ReviewModel(audit_type, { hasFlows: model.approver === 'service' })
  const run = async (operation: ApprovalOperationKind) => {
    const id = approvalIdOf(record, fields)
    // Undefined means nothing was sent, so nothing is settled. An empty array is truthy and still
    // settles, with `rows[0]` undefined.
    const rows = await showApprovalSheet(review, operation, [id], {
      // A finished operation need not show in the record, so an empty change is passed then
      // instead of none.
      recheck: (isDone) => tellCurrentState(model, record, listener, isDone ? {} : undefined),
      // The sheet calls this only for aotPass and aotReturnDraft, and not when the same step has
      // already arrived.
      async check() {
        const changed = await findChanged(model, record, seen)
        if (!changed) return
        await tellCurrentState(model, record, listener, changed)
        throw new Error(translateKey('common.changed_meanwhile'))
      },
    })
    // Also after a failure: somebody else may have been faster.
    if (rows) await settleCurrentState(model, record, listener, rows[0])
  }
  const rules = await availableOperationsForBill(model, record, review)
  return rules.map(({ caption, operator_type }) => ({
    title: caption,
    icon: 'approval',
    action: () => run(operator_type),
  }))
}
