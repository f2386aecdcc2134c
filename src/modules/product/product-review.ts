import { fireAppEvent } from '@/core/events'
import { listMaps, textOf, type JsonMap } from '@/core/json'
import { translateKey } from '@/core/translations'
import { showApprovalSheet } from '@/bills/actions/approval/approval-sheet'
import { showSame } from '@/bills/actions/current-state'
import { ReviewModel, type Review } from '@/bills/model/review-model'
import type { ApprovalOperationKind } from '@/bills/model/approval-rules'
import { Bill } from '@/bills/model/bill'
import type { BillBlock } from '@/bills/model/bill-block'
import type { SwipeAction } from '@/ui/lists/swipe-row'
import { showActionGrid } from '@/ui/menus/action-grid'
import { showWarningToast } from '@/ui/overlay'

/** What the server calls an operation here, and where a specification stands after it. */
const operations: Partial<Record<ApprovalOperationKind, [audit_type: number, status: string]>> = {
  aotReferAudit: [0, '1'],
  aotReturnDraft: [1, '0'],
  aotPass: [2, '2'],
  aotExecToDraft: [3, '0'],
}

/** Products are approved apart from bills: each as a whole or, where the company wants it so, each specification. */
export class ProductReview extends ReviewModel {
  /** Each has but one step. */
  protected override readonly steps = []

  constructor(
    private readonly subject: 'product' | 'spec' = 'product',
    private readonly onDone?: (status: string) => void,
  ) {
    super(50101, { hasFlows: false })
  }

  override async executeReview({ operation, ids, opinion }: Review, signal?: AbortSignal) {
    const [audit_type = null, status = ''] = operations[operation] ?? []
    const key = this.subject === 'product' ? 'product_id' : 'product_spec_id'
    const data = { reviewer: this.session.userName, [key]: ids, opinion, audit_type }
    const path = `product/${this.subject}-review`
    const answer = await this.session.writeData(path, { data, signal })
    if (answer) this.onDone?.(status)
    return answer && listMaps(answer.data)
  }
}

/** Fired when a specification has gone on in its approval: lists show that of each product's first one. */
export class SpecificationReviewed {
  constructor(
    readonly id: number,
    readonly status: string,
  ) {}
}

/** What can be done in the approval of a specification. */
export function specificationApproval(row: JsonMap, block: BillBlock): SwipeAction[] {
  const { approver, approvalRules } = block.bill.model
  const id = Number(row[block.keyField])
  if (approver !== 'service' || id <= 0) return []
  const before = textOf(row.specapprovestatus)
  const showStatus = (status: string) => {
    const stored = block.table.rows.get(id)
    // The server has it already: that is no change to be saved.
    if (stored) stored.data.specapprovestatus = status
    fireAppEvent(new SpecificationReviewed(id, status))
  }
  const check = async () => {
    const now = await fetchSpecification(block, id)
    const shown = block.table.rows.get(id)
    const fields = block.fields.filter(({ dataKey }) => dataKey !== 'specapprovestatus')
    if (!now || !shown || showSame(fields, shown.received, now.received)) return
    if (!shown.isModified) shown.replaceFormData(now.received)
    block.table.announceRows()
    throw new Error(translateKey('common.changed_meanwhile'))
  }
  const recheck = async () => {
    const now = await fetchSpecification(block, id)
    const status = textOf(now?.data.specapprovestatus)
    if (!now || status === before) return false
    showStatus(status)
    return true
  }
  const review = new ProductReview('spec', showStatus)
  const start = async (operation: ApprovalOperationKind) => {
    // Others would approve what the server has, and a save would then change it unseen.
    if (block.isModified) return showWarningToast(translateKey('product.save_first'))
    await showApprovalSheet(review, operation, [id], { recheck, check })
  }
  const entries = approvalRules
    .filter((rule) => rule.before_approve_value.split(',').includes(before))
    .map(({ caption, operator_type }) => ({
      title: caption,
      icon: 'approval',
      action: () => start(operator_type),
    }))
  if (!entries.length) return []
  return [{ title: translateKey('common.operator'), action: () => showActionGrid(entries) }]
}

async function fetchSpecification({ bill, name }: BillBlock, id: number) {
  const specifications = new Bill(bill.model, bill.id).findBlock(name)
  await specifications?.load()
  return specifications?.table.rows.get(id)
}
