import { isTrue, listMaps, textOf, type JsonMap } from '@/core/json'
import { currentSession } from '@/core/session'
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
    const answer = await this.session.getPostData('review/exec', { data, signal })
    return answer && listMaps(answer.data)
  }
}
