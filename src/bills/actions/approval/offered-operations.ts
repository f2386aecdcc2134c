import { textOf, type JsonMap } from '@/core/json'
import { currentSession } from '@/core/session'
import { equalsIgnoringCase } from '@/core/text'
import { showRefusalOrThrow } from '@/ui/overlay'
import type { ApprovalStatusRule } from '../../model/approval-rules'
import type { ModuleFieldNames } from '../../model/module'
import type { ModuleModel } from '../../model/module-model'
import { hasUserRight } from '../../rights'
import type { ReviewModel } from '../../model/review-model'

/** A record that was made just now tells no more than its id. */
export const approvalIdOf = (record: JsonMap, { id, approval_id = id }: ModuleFieldNames) =>
  Number(record[approval_id] ?? record[id])

/** What the user may do in the approval of a record as it stands now. */
export async function availableOperationsForBill(
  model: ModuleModel,
  record: JsonMap,
  review: ReviewModel,
) {
  const { fields, approvalOption } = model.module
  const isOwn = equalsIgnoringCase(textOf(record[fields.op_code]), currentSession().userName)
  const rules = model.approvalRules.filter(
    (rule) => fitsRecord(model, record, rule) && mayRun(model, record, rule, isOwn),
  )
  if (!isOwn || model.approver === 'holders' || !rules.some(isPass)) return rules
  // Where the company could choose the service, nobody ever passes his own.
  const check = () =>
    review.checkReviewAllowed(approvalIdOf(record, fields)).catch(showRefusalOrThrow)
  const mayPass = !approvalOption && (await check())
  return mayPass ? rules : rules.filter((rule) => !isPass(rule))
}

const isPass = ({ operator_type }: ApprovalStatusRule) => operator_type === 'aotPass'

function fitsRecord({ module, approver }: ModuleModel, record: JsonMap, rule: ApprovalStatusRule) {
  const { approve_status, exec_status, kind = '' } = module.fields
  const { before_approve_value, before_exec_value, bill_kind } = rule
  return (
    before_approve_value.split(',').includes(textOf(record[approve_status])) &&
    // Without the service nothing is carried out that could be under way.
    (approver === 'holders' || before_exec_value === textOf(record[exec_status])) &&
    (!bill_kind || equalsIgnoringCase(bill_kind, textOf(record[kind])))
  )
}

function mayRun(
  { module, approver }: ModuleModel,
  record: JsonMap,
  { operator_type, tag_num }: ApprovalStatusRule,
  isOwn: boolean,
) {
  // The service has asked the user about the records of others, so he needs no right to return them.
  const isAsked = operator_type === 'aotReturnDraft' && approver === 'service' && !isOwn
  return isAsked || (module.mayReview?.(operator_type, record) ?? hasUserRight(tag_num))
}
