import { parseDateTimeValue } from '@/core/dates'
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

/** In milliseconds. Logs tell the time of the server's clock and zone: only what is older surely came before. */
const RECENT = 14 * 3_600_000

/** In milliseconds: a server that is slow to tell its log must not keep anybody from his work. */
const LOG_TIMEOUT = 10_000

/** What the user has sent of one operation on some records. */
interface SentReviews {
  /** When the server has told that it was done. */
  doneAt: number[]
  /** No answer came to the last one: the server may have done it. */
  isUnanswered: boolean
}

/** Said to records that wait for their approval, which may go on waiting. Where others stand tells what was done. */
const steps: readonly ApprovalOperationKind[] = ['aotAdvice', 'aotPass', 'aotReturnDraft']

const sentReviews = perSession(() => new Map<string, SentReviews>())

/** The approval of one kind of records. The server knows the kind by a number, and each record by its id. */
export class ReviewModel {
  readonly hasFlows: boolean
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

  /** Answers the records as they are now, as far as the server tells them; nothing when it hasn't done it. */
  async executeReview({ operation, ids, opinion, flow }: Review, signal?: AbortSignal) {
    const data: JsonMap = {
      audit_type: this.audit_type,
      ...(this.hasFlows && { flow_id: flow?.flow_id ?? 0 }),
      reviewer: this.session.userName,
      bill_ids: ids,
      opinion,
      result: approvalOperationKinds.indexOf(operation),
    }
    const sent = this.sentOf({ operation, ids })
    const before = sent.isUnanswered
    sent.isUnanswered = true
    try {
      const answer = await this.session.getPostData('review/exec', { data, signal })
      if (answer) sent.doneAt.push(Date.now())
      sent.isUnanswered = false
      return answer && listMaps(answer.data)
    } catch (error) {
      // A refusal tells nothing of what was sent before.
      if (!(error instanceof RequestError && error.mayHaveArrived)) sent.isUnanswered = before
      throw error
    }
  }

  /**
   * Whether the server has done a step that it never answered. Where the record stands doesn't tell: the next step may ask
   * the same user again. The log tells of each.
   */
  async hasArrived({ operation, ids }: Pick<Review, 'operation' | 'ids'>) {
    const sent = this.sentOf({ operation, ids })
    if (!sent.isUnanswered || !steps.includes(operation)) return false
    const since = Date.now() - RECENT
    const isToldOf = ({ op_code, operation_type, operation_time }: JsonMap) =>
      equalsIgnoringCase(textOf(op_code), this.session.userName) &&
      Number(operation_type) === approvalOperationKinds.indexOf(operation) &&
      (parseDateTimeValue(operation_time)?.getTime() ?? since) >= since
    try {
      const logs = await Promise.all(ids.map((id) => this.loadLog(id, LOG_TIMEOUT)))
      const known = sent.doneAt.filter((time) => time >= since)
      if (logs.flat().filter(isToldOf).length <= known.length) return false
    } catch (error) {
      debugLog('hasArrived: ', error)
      return false
    }
    sent.doneAt.push(Date.now())
    sent.isUnanswered = false
    return true
  }

  /** What has happened in the approval of a record. */
  loadLog(bill_id: number, timeout?: number) {
    const data = { approval_type: this.audit_type, bill_id }
    return this.session.loadDataList('approval/log', { data, timeout })
  }

  private sentOf({ operation, ids }: Pick<Review, 'operation' | 'ids'>) {
    const all = sentReviews(this.session)
    const key = `${this.audit_type} ${operation} ${ids}`
    const known = all.get(key) ?? { doneAt: [], isUnanswered: false }
    all.set(key, known)
    return known
  }
}
