import { defineAsyncComponent } from 'vue'
import type { JsonMap } from '@/core/json'
import { translateKey } from '@/core/translations'
import { showBottomSheetPanel } from '@/ui/dialogs'
import { runJob } from '@/ui/overlay/job'
import type { ApprovalOperationKind } from '../../model/approval-rules'
import { prepareOperation, runOperation } from '../run-operation'
import type { Review, ReviewModel } from './review-model'

const ApprovalSheet = defineAsyncComponent(() => import('./ApprovalSheet.vue'))

const captionKeys: Record<ApprovalOperationKind, string> = {
  aotUnKnow: 'common.approval_undefined',
  aotReferAudit: 'common.approval_submit',
  aotNoAudit: 'common.approval_no_approve',
  aotAdvice: 'common.approval_note',
  aotPass: 'common.approval_approved',
  aotNoPass: 'common.approval_approved_back',
  aotReturnDraft: 'common.approval_reject',
  aotNoAuditDraft: 'common.approval_no_approve_back',
  aotExecToDraft: 'common.approval_execute_back',
  aotFinishToExec: 'common.approval_finish_back',
  aotBreakToExec: 'common.approval_abort_back',
  aotGarbageDraft: 'common.approval_garbage_back',
  aotExecDesc: 'common.approval_execute_note',
  aotExec: 'common.approval_execute',
  aotFinish: 'common.approval_finish',
  aotBreak: 'common.approval_abort',
}

const approvalOperationCaption = (operation: ApprovalOperationKind) =>
  translateKey(captionKeys[operation])

interface ReviewOutcome {
  isDone: boolean
  /** The records as they are now, as far as the server has told them. */
  rows: readonly JsonMap[]
}

/** Has the user confirm an operation on records, and runs it. Answers nothing when he has changed his mind. */
export async function showApprovalSheet(
  review: ReviewModel,
  operation: ApprovalOperationKind,
  ids: readonly number[],
): Promise<ReviewOutcome | undefined> {
  const isSubmission = operation === 'aotReferAudit'
  const title = approvalOperationCaption(operation)
  const flows = isSubmission ? await prepareOperation(() => review.loadReviewFlows(ids)) : []
  if (!flows) return undefined
  const needsFlow = isSubmission && review.hasFlows
  const answer = await showBottomSheetPanel<Pick<Review, 'opinion' | 'flow'>>(ApprovalSheet, {
    title,
    flows,
    needsFlow,
  })
  if (!answer) return undefined

  let rows: readonly JsonMap[] = []
  const work = async () => {
    const reviewed = await runJob(title, ({ signal }) =>
      review.executeReview({ operation, ids, ...answer }, signal),
    )
    rows = reviewed ?? []
    return !!reviewed
  }
  return { isDone: await runOperation(work, 'common.success', ''), rows }
}
