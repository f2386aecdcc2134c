import { isTrue, listMaps, textOf, type JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { RequestError } from '@/core/requests'
import { currentSession, perSession } from '@/core/session'
import { equalsIgnoringCase } from '@/core/text'
import { readSystemOption } from '@/dict/system-options'
import { approvalOperationKinds, type ApprovalOperationKind } from './approval-rules'

/** Whether the server decides who may pass his own records; otherwise nobody may. */
const OWN_PASS_OPTION = 407

/** A way through the company that a record can take to its approval. */
export interface ApprovalFlow {
  flow_id: number
  flow_name: string
}

export interface Review {
  operation: ApprovalOperationKind
  ids: readonly number[]
  opinion: string
  flow?: ApprovalFlow | undefined
}

/** In milliseconds: a server that is slow to tell its log must not keep anybody from his work. */
const LOG_TIMEOUT = 5_000

/** What the user has sent of one operation on some records. */
interface SentReview {
  /** How often he had done it when their logs were last asked; missing where they can't be. */
  known?: number | undefined
  /** No answer came: the server may have done it. */
  isUnanswered: boolean
}

type Sent = Pick<Review, 'operation' | 'ids' | 'opinion'>

const numberOf = (operation: ApprovalOperationKind) => approvalOperationKinds.indexOf(operation)

/** Whether an entry of a log is about an operation. */
export const isAbout = (operation: ApprovalOperationKind, { operation_type }: JsonMap) =>
  Number(operation_type) === numberOf(operation)

const sentReviews = perSession(() => new Map<string, SentReview>())

/** The approval of one kind of records. The server knows the kind by a number, and each record by its id. */
export class ReviewModel {
  readonly hasFlows: boolean
  /** Said to records that wait for their approval, which may go on waiting. Where others stand tells what was done. */
  protected readonly steps: readonly ApprovalOperationKind[] = [
    'aotAdvice',
    'aotPass',
    'aotReturnDraft',
  ]
  protected readonly session = currentSession()

  constructor(
    readonly audit_type: number,
    { hasFlows = true } = {},
  ) {
    this.hasFlows = hasFlows
  }

  /** Whether whoever made a record may pass it himself. */
  async checkReviewAllowed(id: number) {
    if ((await readSystemOption(OWN_PASS_OPTION)) !== 1) return false
    const data = { audit_type: this.audit_type, bill_id: id }
    const answer = await this.session.loadData('review/check', { data })
    return isTrue(answer?.b ?? true)
  }

  /** Those among which records can be submitted. */
  async loadReviewFlows(ids: readonly number[]): Promise<ApprovalFlow[]> {
    if (!this.hasFlows) return []
    const data = { audit_type: this.audit_type, opcode: this.session.userName, bill_ids: ids }
    const flows = await this.session.loadDataList('review/flow', { data })
    return flows.map(({ flow_id, flow_name }) => ({
      flow_id: Number(flow_id ?? 0),
      flow_name: textOf(flow_name),
    }))
  }

  /**
   * Answers the records as they are now, as far as the server tells them; nothing when it hasn't done it. To be asked
   * before: `hasArrived`.
   */
  async executeReview(review: Review, signal?: AbortSignal) {
    const { operation, ids, opinion, flow } = review
    const data: JsonMap = {
      audit_type: this.audit_type,
      ...(this.hasFlows && { flow_id: flow?.flow_id ?? 0 }),
      reviewer: this.session.userName,
      bill_ids: ids,
      opinion,
      result: numberOf(operation),
    }
    const sent = this.sentOf(review)
    const { isUnanswered } = sent
    sent.isUnanswered = true
    try {
      const answer = await this.session.writeData('review/exec', { data, signal })
      sent.isUnanswered = false
      return answer && listMaps(answer.data)
    } catch (error) {
      // A refusal tells nothing of what was sent before, which may have been slower than the question after it.
      const isRefused = error instanceof RequestError && !error.mayHaveArrived
      sent.isUnanswered = isUnanswered || !isRefused
      // Whoever has stopped waiting doesn't wait for this either.
      const isAwaited = sent.isUnanswered && !signal?.aborted
      if (isAwaited && (await this.hasArrived(review))) return []
      throw error
    }
  }

  /**
   * Whether the server has done a step that it never answered. Where the record stands doesn't tell: the next step may ask
   * the same user again. The log tells of each, also of what other devices and earlier steps have left there before.
   * `isTold`: the user hears of it now; otherwise he does when he tries again, and doesn't take the next step unawares.
   */
  async hasArrived(review: Sent, { isTold = true } = {}) {
    const sent = this.sentOf(review)
    const { isUnanswered, known } = sent
    const now = await this.countInLog(review)
    const isDone = isUnanswered && known !== undefined && now !== undefined && now > known
    if (!isTold) return isDone
    // What was never answered may still arrive: then the log is held against the last that it has told.
    if (now !== undefined || !isUnanswered) sent.known = now
    if (isDone) sent.isUnanswered = false
    return isDone
  }

  /**
   * How often the user has taken a step since the records were last submitted: then they wait for him anew. Undefined: the
   * server doesn't tell.
   */
  private async countInLog({ operation, ids, opinion }: Sent) {
    if (!this.steps.includes(operation)) return undefined
    const isOwn = (entry: JsonMap) =>
      isAbout(operation, entry) &&
      equalsIgnoringCase(textOf(entry.op_code), this.session.userName) &&
      (operation !== 'aotAdvice' || textOf(entry.note).trim() === opinion.trim())
    try {
      const logs = await Promise.all(ids.map((id) => this.loadLog(id, LOG_TIMEOUT)))
      return logs.flatMap((log) => {
        const submitted = log.findLastIndex((entry) => isAbout('aotReferAudit', entry))
        return log.slice(submitted + 1).filter(isOwn)
      }).length
    } catch (error) {
      debugLog('countInLog: ', error)
      return undefined
    }
  }

  /** What has happened in the approval of a record, one after the other. */
  async loadLog(bill_id: number, timeout?: number) {
    const data = { approval_type: this.audit_type, bill_id }
    const log = await this.session.loadDataList('approval/log', { data, timeout })
    const timeOf = ({ operation_time }: JsonMap) => textOf(operation_time)
    return log.toSorted((a, b) => timeOf(a).localeCompare(timeOf(b)) || Number(a.id) - Number(b.id))
  }

  private sentOf({ operation, ids, opinion }: Sent) {
    const all = sentReviews(this.session)
    // A step is taken once, whatever is said to it, but a note that says something else is another one.
    const note = operation === 'aotAdvice' ? opinion : ''
    const key = `${this.audit_type} ${operation} ${ids} ${note}`
    const known = all.get(key) ?? { isUnanswered: false }
    all.set(key, known)
    return known
  }
}
