/*
 * Checks, carries out and shows the approval of bills. An audit type that belongs to the
 * follow-ups goes to store.followUps; others lead through moduleOf to a module and its records.
 * Carrying out works in two stages: first all bills are reviewed, checked against the stock and
 * stored, or all put back, and only then are the log written and the owners told. The remaining
 * paths read the state that this leaves behind.
 */
import { approverOf, mayApprove, requireUnpaid, review, type Review } from '../bills/approval.ts'
import { countsInStock } from '../bills/stock.ts'
import { call, existing, Refusal, type Area } from '../calls.ts'
import { departments, positions } from '../data/company.ts'
import { approvalOutcomes } from '../data/messages.ts'
import { approvalOperations } from '../data/modules/catalogue.ts'
import { billModules } from '../data/modules/index.ts'
import type { Row } from '../data/modules/module.ts'
import type { Store } from '../store.ts'
import { formatDateTime } from '../texts.ts'
import { approvalLogOf, beginApprovalLog } from './approval.ts'
import { findRecord, showRecord } from './bills.ts'

/**
 * The one flow there is; both flow paths spread it into their answers.
 */
const flow = { flow_id: 1, flow_name: '部门经理审批' }

export default (store: Store): Area => ({
  'review/check': call(
    { audit_type: 'integer', bill_id: 'integer' },
    ({ body, account: { user } }) => {
      // Follow-ups are answered before any record is looked up, as their kinds don't go through a
      // bill module here.
      if (store.followUps.kindOfApproval(body.audit_type)) return { b: true }
      const row = findRecord(store.recordsOf(moduleOf(body.audit_type)), user, body.bill_id)
      // A bill that isn't found answers false, not with a refusal.
      return { b: !!row && mayApprove(user, row) }
    },
  ),

  'review/flow': call(
    { audit_type: 'integer', opcode: 'text', bill_ids: 'integers' },
    ({ body }) => [{ ...flow, audit_type: body.audit_type, audit_condition: '' }],
  ),

  'review/exec': call(
    {
      audit_type: 'integer',
      flow_id: 'integer?',
      reviewer: 'text',
      bill_ids: 'integers',
      opinion: 'text?',
      result: 'integer',
    },
    ({ body, account: { user } }) => {
      const followUps = store.followUps.kindOfApproval(body.audit_type)
      // Leaves early: the stock check, the log and the messages below are for bills alone.
      if (followUps) return { data: store.followUps.review(followUps, body.bill_ids, body.result) }
      const module = moduleOf(body.audit_type)
      const records = store.recordsOf(module)
      // All bills are found before the first is changed. The list also keeps the rows as they were
      // read, which the catch below needs to put them back.
      const bills = body.bill_ids.map((id) => {
        const row = findRecord(records, user, id)
        if (row) return row
        throw new Refusal(404, { zh: '单据已被删除', en: 'The bill has been deleted' }, {})
      })
      const reviewBill = (row: Row) => {
        const reviewed = review(module, row, body.result, user)
        // Concerns only a review that ends in status '0'; submitting and approving pass without
        // this test.
        if (reviewed.row.approvestatus === '0') requireUnpaid(records, row)
        const rowsOf = (table: string) => records.rowsOf(table, row)
        // Undefined stands for a bill that doesn't count in the stock after the review. The check
        // can thus compare what the bill did before with what it does now.
        const after = countsInStock(reviewed.row) ? { head: row, rowsOf } : undefined
        // Has to come before the row is stored. If it throws, this bill is still unchanged, but
        // those before it in the list are already stored.
        store.stock.check(records, { before: row, after })
        // The next one finds only the stock that this one leaves.
        records.put(reviewed.row)
        return reviewed
      }
      let reviews: Review[]
      // If the first of two bills passes and the second fails, the first is already stored and has
      // to go back. Putting back the second as well changes nothing. The error is thrown on, so
      // neither log nor messages tell of a review that didn't hold.
      try {
        reviews = bills.map(reviewBill)
      } catch (error) {
        // All of them or none.
        for (const row of bills) records.put(row)
        throw error
      }
      // Gets the rows from before the review, and runs before the loop so that what it writes to
      // the log stands ahead of the new entries.
      for (const row of bills) beginApprovalLog(store, module, row)
      for (const { row, caption } of reviews) {
        // The id follows from the length: after 5 entries the next is 6. This stays unique as long
        // as entries are only added.
        store.approvalLog.push({
          id: store.approvalLog.length + 1,
          approval_type: body.audit_type,
          bill_id: records.idOf(row),
          operation_type: body.result,
          operation_name: caption,
          operation_time: formatDateTime(Date.now()),
          op_code: user.code,
          op_name: user.name,
          note: body.opinion ?? '',
        })
        const outcome = outcomeOf(body.result, row)
        // Nobody gets a message about what he did to his own bill.
        if (outcome && row.opcode !== user.code) {
          store.messages.tellOwner(module, row, {
            outcome,
            from: user.name,
            opinion: body.opinion ?? '',
          })
        }
      }
      return { data: reviews.map(({ row }) => showRecord(row, module, user)) }
    },
  ),

  'approval/log': call(
    { approval_type: 'integer', bill_id: 'integer' },
    ({ body, account: { user } }) => {
      const module = moduleOf(body.approval_type)
      const row = findRecord(store.recordsOf(module), user, body.bill_id)
      // A bill that can't be found has an empty log.
      return row ? approvalLogOf(store, module, row) : []
    },
  ),

  'approval/flow': call(
    { approval_type: 'integer', bill_id: 'integer' },
    ({ body, account: { user } }) => {
      const row = findRecord(store.recordsOf(moduleOf(body.approval_type)), user, body.bill_id)
      // A bill in status '0' hasn't been submitted, so nobody is asked to approve it and there are
      // no steps to show.
      if (!row || row.approvestatus === '0') return []
      const manager = approverOf(row)
      const department = departments.find(({ id }) => id === manager.departmentId)
      const position = positions[manager.position]
      // There is a single step, taken by the approver of this bill. Its approve_result is 1 in
      // status '1' and 0 in any other.
      return [
        {
          id: 1,
          ...flow,
          level_no: 1,
          node_name: '部门经理',
          operator_type: 4,
          audit_range: 0,
          audit_range_name: '',
          user_type: 0,
          user_type_name: '指定用户',
          op_code: manager.code,
          op_name: manager.name,
          organize_id: manager.departmentId,
          organize_name: department?.name.zh ?? '',
          position_i_d: position.id,
          position_name: position.name.zh,
          approve_result: row.approvestatus === '1' ? 1 : 0,
        },
      ]
    },
  ),
})

/** Only what ends the approval, or begins it anew, is worth a message. */
function outcomeOf(operation: number, { approvestatus }: Row) {
  // Approval is told by the operation, a return by the status it leads to, so every operation that
  // ends in '0' counts as one. Submitting does neither and gives undefined, which sends no
  // message.
  if (operation === approvalOperations.approve) return approvalOutcomes.approved
  return approvestatus === '0' ? approvalOutcomes.returned : undefined
}

/**
 * Looks for the approval type, which is a number of its own beside that of the module.
 */
const moduleOf = (type: number) =>
  existing(
    billModules.find(({ approvalType }) => approvalType === type),
    `审批类型 ${type}`,
    `kind of approval ${type}`,
  )
