import { translateKey } from '@/core/translations'
import type { ApprovalRow, BillModule } from './module'

/** In the order of the server's numbers. */
export const approvalOperationKinds = [
  'aotUnKnow',
  'aotReferAudit',
  'aotNoAudit',
  'aotAdvice',
  'aotPass',
  'aotNoPass',
  'aotReturnDraft',
  'aotNoAuditDraft',
  'aotExecToDraft',
  'aotFinishToExec',
  'aotBreakToExec',
  'aotGarbageDraft',
  'aotExecDesc',
  'aotExec',
  'aotFinish',
  'aotBreak',
] as const
export type ApprovalOperationKind = (typeof approvalOperationKinds)[number]

/** An operation of the approval that a module offers, and for which of its records. */
export interface ApprovalStatusRule {
  operator_type: ApprovalOperationKind
  /** The right that it needs. */
  tag_num: number
  /** Statuses joined by ","; empty: any. */
  before_approve_value: string
  before_exec_value: string
  /** The kind of record that it is for; missing: all. */
  bill_kind?: string
  readonly caption: string
}

export function toApprovalRules(module: BillModule, returnDraftRight: number) {
  return module.approval.map((row) => toRule(row, returnDraftRight))
}

function toRule(
  [kind, caption, right, approveStatuses, execStatuses]: ApprovalRow,
  returnDraftRight: number,
): ApprovalStatusRule {
  return {
    operator_type: kind,
    tag_num: right === 'return_draft' ? returnDraftRight : right,
    before_approve_value: approveStatuses,
    before_exec_value: execStatuses,
    get caption() {
      return translateKey(caption)
    },
  }
}
