import { textOf, type JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { RequestError } from '@/core/requests'
import { currentSession } from '@/core/session'
import { equalsIgnoringCase, reasonOf } from '@/core/text'
import { translateKey } from '@/core/translations'
import { isAbout, ReviewModel } from '@/bills/model/review-model'
import { withDoubt } from '@/ui/overlay/run-operation'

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
  /** The bill no longer waits for the user. Missing where a decision was carried out: the next one may be his, too. */
  hasLeft?: boolean
  /** What the server has said of it in its answer, which may be nothing. */
  told?: JsonMap | undefined
  /** The server can't be asked any more, not even what has become of the bill. */
  isCutOff?: boolean
}

/** Carries out what the user says to the bills of one module: once, whatever the connection does. */
export class ReviewSender {
  private readonly review: ReviewModel
  private readonly session = currentSession()

  constructor(
    approval_type: number,
    private readonly isWaiting: (id: number) => Promise<boolean>,
  ) {
    this.review = new ReviewModel(approval_type)
  }

  /** Fails when the server can't be reached any more. `findObstacle`: asked before the decision is sent. */
  async decide(
    id: number,
    decision: Decision,
    findObstacle: () => Promise<Ending | undefined>,
  ): Promise<Ending> {
    const { operation } = decision
    const review = { ...decision, ids: [id] }
    const [hasArrived, obstacle] = await Promise.all([
      this.review.hasArrived(review),
      findObstacle(),
    ])
    if (hasArrived) return { end: 'done' }
    // A bill that was changed may also have been decided.
    if (obstacle) return (await this.findEnding(id, operation)) ?? obstacle
    try {
      const rows = await this.review.executeReview(review)
      if (!rows) throw new Error(translateKey('common.request_exception'))
      return { end: 'done', told: rows[0] }
    } catch (problem) {
      const reason = reasonOf(withDoubt(problem, translateKey('common.may_be_done')))
      const isRefusal = problem instanceof RequestError && !problem.mayHaveArrived
      const failure: Ending = { end: isRefusal ? 'refused' : 'failed', reason }
      try {
        return (await this.findEnding(id, operation, reason)) ?? failure
      } catch (error) {
        debugLog('findEnding: ', error)
        return { ...failure, isCutOff: true }
      }
    }
  }

  /**
   * What has become of a bill: somebody else may have been faster, or the user himself on another device. Undefined: it
   * waits for him as before.
   */
  private async findEnding(
    id: number,
    operation: Decision['operation'],
    reason?: string,
  ): Promise<Ending | undefined> {
    if (await this.isWaiting(id)) return undefined
    const last = await this.findLastOperation(id)
    const isOwn = equalsIgnoringCase(textOf(last?.op_code), this.session.userName)
    if (last && isOwn && isAbout(operation, last)) return { end: 'done', hasLeft: true }
    // Nobody has decided what was only deleted.
    const isDecided = last && !isAbout('aotReferAudit', last)
    const told = isDecided && [last.op_name, last.operation_name].map(textOf).join(' -- ')
    return { end: 'refused', reason: told || reason, hasLeft: true }
  }

  private async findLastOperation(id: number) {
    const log = await this.review.loadLog(id).catch((error: RequestError): JsonMap[] => {
      if (error.mayHaveArrived) throw error
      // The bill is gone, or in other hands.
      return []
    })
    return log.findLast((entry) => !isAbout('aotAdvice', entry))
  }
}
