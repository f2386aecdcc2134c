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
  /** What the server has said of it in its answer, which may be nothing. */
  told?: JsonMap | undefined
}

const numberOf = (operation: ApprovalOperationKind) => approvalOperationKinds.indexOf(operation)

/** Carries out what the user says to the bills of one module: once, whatever the connection does. */
export class ReviewSender {
  private readonly review: ReviewModel
  private readonly session = currentSession()
  /** The server may have done it: no answer came. */
  private readonly unanswered = new Set<number>()

  constructor(
    approval_type: number,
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
    const { operation } = decision
    const [obstacle] = await Promise.all([
      findObstacle(),
      this.review.noteLog({ operation, ids: [id] }),
    ])
    // A bill that was changed may also have been decided.
    if (obstacle) return (await this.findEnding(id, decision)) ?? obstacle

    this.unanswered.add(id)
    try {
      const told = await this.send(id, decision)
      this.unanswered.delete(id)
      return { end: 'done', hasLeft: true, told }
    } catch (problem) {
      const isRefusal = problem instanceof RequestError && !problem.mayHaveArrived
      if (isRefusal) this.unanswered.delete(id)
      const reason = reasonOf(problem)
      const ending = await this.findEnding(id, decision, reason)
      return ending ?? { end: isRefusal ? 'refused' : 'failed', reason }
    }
  }

  private async send(id: number, decision: Decision) {
    const rows = await this.review.executeReview({ ...decision, ids: [id] })
    if (!rows) throw new Error(translateKey('common.request_exception'))
    return rows[0]
  }

  /**
   * What has become of a bill: what was never answered may have been done, somebody else may have been faster, or he
   * himself on another device. Undefined: it waits for the user as before.
   */
  private async findEnding(
    id: number,
    { operation }: Decision,
    reason?: string,
  ): Promise<Ending | undefined> {
    const isWaiting = await this.isWaiting(id)
    if (await this.review.hasArrived({ operation, ids: [id] })) {
      this.unanswered.delete(id)
      return { end: 'done', hasLeft: !isWaiting }
    }
    if (isWaiting) return undefined
    this.review.forget({ operation, ids: [id] })
    const last = await this.findLastOperation(id)
    this.unanswered.delete(id)
    const isOwn = equalsIgnoringCase(textOf(last?.op_code), this.session.userName)
    if (isOwn && last?.operation_type === numberOf(operation)) return { end: 'done', hasLeft: true }
    // Nobody has decided what was only deleted.
    const isDecided = last && last.operation_type !== numberOf('aotReferAudit')
    const told = isDecided && [last.op_name, last.operation_name].map(textOf).join(' -- ')
    return { end: 'refused', reason: told || reason, hasLeft: true }
  }

  private async findLastOperation(id: number) {
    const log = await this.review.loadLog(id).catch((error: RequestError): JsonMap[] => {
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
