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
  /** The statuses of the records that it is for; those of the approval are joined by ",". */
  before_approve_value: string
  before_exec_value: string
  /** The kind of record that it is for; missing: all. */
  bill_kind: string | undefined
  readonly caption: string
}

type Operation = [caption: string, approveStatuses: string, execStatuses: string]

/** What an operation is called unless a module says otherwise, and the statuses in which a record offers it. */
const operations: Partial<Record<ApprovalOperationKind, Operation>> = {
  aotReferAudit: ['quotation.submit_for_approval', '0', '0'],
  aotAdvice: ['quotation.sign_opinion', '1', ''],
  aotPass: ['mail.approved', '1', '0'],
  aotReturnDraft: ['quotation.pending_return', '1', '0'],
  aotExec: ['inspection.implement', '2,3', '0'],
  aotFinish: ['product.finish', '2,3', '1'],
  aotFinishToExec: ['tracking.complete_return', '2,3', '2'],
  aotNoPass: ['mail.approval_returned', '2,3', '1'],
  aotExecToDraft: ['production.perform_return', '2,3', '1'],
  aotBreak: ['product.abort', '2,3', '1'],
  aotBreakToExec: ['production.abort_return', '2,3', '3'],
}

/** `rightOf`: what an operation needs of the user. */
export function toApprovalRules({ approval }: BillModule, rightOf: (row: ApprovalRow) => number) {
  return approval.map((row) => toRule(row, rightOf(row)))
}

function toRule([kind, , caption, bill_kind]: ApprovalRow, right: number): ApprovalStatusRule {
  const [usualCaption, approveStatuses, execStatuses] = operations[kind] ?? ['', '', '']
  return {
    operator_type: kind,
    tag_num: right,
    before_approve_value: approveStatuses,
    before_exec_value: execStatuses,
    bill_kind,
    get caption() {
      return translateKey(caption ?? usualCaption)
    },
  }
}
