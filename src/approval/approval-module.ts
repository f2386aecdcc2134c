import { textOf, type JsonMap } from '@/core/json'
import { localizeServerText, translateKey } from '@/core/translations'

/** A module with bills to approve. */
export interface ApprovalModule {
  module_id: number
  /** By what the approval service knows its bills. */
  approval_type: number
  name: string
}

export function parseApprovalModule(row: JsonMap): ApprovalModule {
  const { module_id, approval_type, module_name, approval_name } = row
  return {
    module_id: Number(module_id ?? 0),
    approval_type: Number(approval_type ?? 0),
    // The server's captions may come later than its modules.
    get name() {
      return localizeServerText(textOf(module_name) || textOf(approval_name))
    },
  }
}

/** What waits for the user, and what he has decided. */
export const approvalShowKinds = ['approval', 'approved'] as const
export type ApprovalShowKind = (typeof approvalShowKinds)[number]

export const approvalShowKindCaption = (kind: ApprovalShowKind) =>
  translateKey(kind === 'approval' ? 'approval.pending' : 'approval.approved')
