import { textOf, type JsonMap } from '@/core/json'
import { RequestError } from '@/core/requests'
import { currentSession } from '@/core/session'
import { equalsIgnoringCase, reasonOf } from '@/core/text'
import { translateKey } from '@/core/translations'
import { ReviewModel } from '@/bills/model/review-model'
import { approvalOperationKinds, type ApprovalOperationKind } from '@/bills/model/approval-rules'

/** What the user says to bills. */
export interface Decision {
  operation: 'aotPass' | 'aotReturnDraft'
  opinion: string
}

/** How the decision on a bill has ended. */
export interface Ending {
  /** `refused`: the server doesn't accept it, and asking again is no use. */
  end: 'done' | 'refused' | 'failed'
  reason?: string | undefined
  /** The bill no longer waits for the user. */
  hasLeft?: boolean
}

const numberOf = (operation: ApprovalOperationKind) => approvalOperationKinds.indexOf(operation)

/** Carries out what the user says to the bills of one module: once, whatever the connection does. */
export class ReviewSender {
  private readonly review: ReviewModel
  private readonly session = currentSession()
  /** The server may have done it: no answer came. */
  private readonly unanswered = new Set<number>()

  constructor(
    private readonly approval_type: number,
    private readonly isWaiting: (id: number) => Promise<boolean>,
  ) {
    this.review = new ReviewModel(approval_type)
  }

  /**
   * Fails when the server can't be reached, so that nobody knows what has become of the bill. `findObstacle`: asked before
   * it is sent.
   */
  async decide(
    id: number,
    decision: Decision,
    findObstacle: () => Promise<Ending | undefined>,
  ): Promise<Ending> {
    const earlier = this.unanswered.has(id) && (await this.findEnding(id, decision))
    if (earlier) return earlier
    const obstacle = await findObstacle()
    // A bill that was changed may also have been decided.
    if (obstacle) return (await this.findEnding(id, decision)) ?? obstacle

    this.unanswered.add(id)
    const problem = await this.send(id, decision)
    const isRefusal = problem instanceof RequestError && !problem.mayHaveArrived
    if (!problem || isRefusal) this.unanswered.delete(id)
    if (!problem) return { end: 'done', hasLeft: true }
    const reason = reasonOf(problem)
    const ending = await this.findEnding(id, decision, reason)
    return ending ?? { end: isRefusal ? 'refused' : 'failed', reason }
  }

  /** Answers why the server hasn't told that it was done. */
  private async send(id: number, decision: Decision) {
    try {
      const answer = await this.review.executeReview({ ...decision, ids: [id] })
      return answer ? undefined : new Error(translateKey('common.request_exception'))
    } catch (error) {
      return error
    }
  }

  /**
   * What has become of a bill that no longer waits for the user: somebody else may have been faster, or he himself on
   * another device.
   */
  private async findEnding(
    id: number,
    { operation }: Decision,
    reason?: string,
  ): Promise<Ending | undefined> {
    if (await this.isWaiting(id)) return undefined
    const last = await this.findLastOperation(id)
    this.unanswered.delete(id)
    const isOwn = equalsIgnoringCase(textOf(last?.op_code), this.session.userName)
    if (isOwn && last?.operation_type === numberOf(operation)) return { end: 'done', hasLeft: true }
    // Nobody has decided what was only deleted.
    const isDecided = last && last.operation_type !== numberOf('aotReferAudit')
    const told = isDecided && [last.op_name, last.operation_name].map(textOf).join(' -- ')
    return { end: 'refused', reason: told || reason, hasLeft: true }
  }

  private async findLastOperation(bill_id: number) {
    const data = { approval_type: this.approval_type, bill_id }
    const log = await this.session
      .loadDataList('approval/log', { data })
      .catch((error: RequestError): JsonMap[] => {
        if (error.mayHaveArrived) throw error
        // The bill is gone, or in other hands.
        return []
      })
    const timeOf = ({ operation_time }: JsonMap) => textOf(operation_time)
    return log
      .filter(({ operation_type }) => operation_type !== numberOf('aotAdvice'))
      .toSorted((a, b) => timeOf(a).localeCompare(timeOf(b)) || Number(a.id) - Number(b.id))
      .at(-1)
  }
}
