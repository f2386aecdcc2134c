import { defineAsyncComponent } from 'vue'
import type { JsonMap } from '@/core/json'
import { fireAppEvent } from '@/core/events'
import { translateKey } from '@/core/translations'
import { showBottomSheetPanel } from '@/ui/dialogs'
import { unsentTexts } from '@/ui/dialogs/unsent-texts'
import { showWarningToast } from '@/ui/overlay'
import { waitForResult } from '@/ui/overlay/run-operation'
import type { ApprovalOperationKind } from '../../model/approval-rules'
import { runSentOperation } from '../sent-operation'
import { ApprovalsChanged } from './approvals-changed'
import type { Review, ReviewModel } from '../../model/review-model'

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

export const approvalOperationCaption = (operation: ApprovalOperationKind) =>
  translateKey(captionKeys[operation])

/** Nobody decides on what he hasn't read. */
const decisions: readonly ApprovalOperationKind[] = ['aotPass', 'aotReturnDraft']

interface Checks {
  /** Asked before a decision: fails with the reason why it may not be sent. */
  check?: () => Promise<void>
  /**
   * Asked later if no answer came: tells whether the records have gone on. `isDone`: the operation has been carried out,
   * which need not show in them.
   */
  recheck: (isDone: boolean) => Promise<boolean | undefined>
}

/**
 * Has the user confirm an operation on records, and runs it. Answers the records as they are now, as far as the server
 * has told them, and nothing when it was not even sent.
 */
export async function showApprovalSheet(
  review: ReviewModel,
  operation: ApprovalOperationKind,
  ids: readonly number[],
  { check, recheck }: Checks,
): Promise<readonly JsonMap[] | undefined> {
  const isSubmission = operation === 'aotReferAudit'
  const title = approvalOperationCaption(operation)
  const flows = isSubmission ? await waitForResult(() => review.loadReviewFlows(ids)) : []
  if (!flows) return undefined
  const needsFlow = isSubmission && review.hasFlows
  if (needsFlow && !flows.length) {
    showWarningToast(translateKey('common.approval_no_flow'))
    return undefined
  }
  const unsent = unsentTexts()
  const purpose = `${review.audit_type} ${operation} ${ids}`
  const answer = await showBottomSheetPanel<Pick<Review, 'opinion' | 'flow'>>(ApprovalSheet, {
    title,
    flows,
    needsFlow,
    unsent: unsent.get(purpose),
  })
  if (!answer) return undefined
  unsent.set(purpose, answer.opinion)
  const tell = () => fireAppEvent(new ApprovalsChanged(new Map([[review.audit_type, ids]])))
  const step = { operation, ids, ...answer }
  let rows: readonly JsonMap[] | undefined
  const mayRun = await waitForResult(async () => {
    if (await review.hasArrived(step)) rows = []
    else if (decisions.includes(operation)) await check?.()
    return true
  })
  // Whoever has stopped waiting still hears of what was done.
  if (!mayRun && !rows) return undefined

  const execute = async (signal: AbortSignal) => (rows ??= await review.executeReview(step, signal))
  const isDone = await runSentOperation(title, execute, async () => {
    const hasArrivedMeanwhile = await review.hasArrived(step, { isTold: false })
    const hasGoneOn = await recheck(hasArrivedMeanwhile)
    const isKnown = hasArrivedMeanwhile || hasGoneOn
    if (isKnown) {
      unsent.delete(purpose)
      tell()
    }
    return isKnown
  })
  if (isDone) unsent.delete(purpose)
  // Also after a failure: its answer may have been lost.
  tell()
  return rows ?? []
}
