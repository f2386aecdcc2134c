import { mayApprove, review } from '../bills/approval.ts'
import { findUser } from '../bills/rights.ts'
import { call, existing, Refusal, type Area } from '../calls.ts'
import { approvalOperations } from '../data/modules/catalogue.ts'
import { billModules } from '../data/modules/index.ts'
import type { Store } from '../store.ts'
import { formatDateTime } from '../texts.ts'
import { approvalLogOf } from './approval.ts'
import { findRecord, showRecord } from './bills.ts'

const flow = { flow_id: 1, flow_name: '部门经理审批' }

export default (store: Store): Area => ({
  'review/check': call(
    { audit_type: 'integer', bill_id: 'integer' },
    ({ body, account: { user } }) => {
      if (store.followUps.kindOfApproval(body.audit_type)) return { b: true }
      const row = findRecord(store.recordsOf(moduleOf(body.audit_type)), user, body.bill_id)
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
      if (followUps) return { data: store.followUps.review(followUps, body.bill_ids, body.result) }
      const module = moduleOf(body.audit_type)
      const records = store.recordsOf(module)
      // All of them or none.
      const reviews = body.bill_ids.map((id) => {
        const row = findRecord(records, user, id)
        if (row) {
          const reviewed = review(module, row, body.result, user)
          if (body.result === approvalOperations.approve) {
            store.stock.check(records, { rowsOf: (table) => records.rowsOf(table, row) })
          }
          return reviewed
        }
        throw new Refusal(404, { zh: '单据已被删除', en: 'The bill has been deleted' }, {})
      })
      for (const { row, caption } of reviews) {
        records.put(row)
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
      }
      return { data: reviews.map(({ row }) => showRecord(row, module, user)) }
    },
  ),

  'approval/log': call(
    { approval_type: 'integer', bill_id: 'integer' },
    ({ body, account: { user } }) => {
      const module = moduleOf(body.approval_type)
      const row = findRecord(store.recordsOf(module), user, body.bill_id)
      return row ? approvalLogOf(store, module, row) : []
    },
  ),

  'approval/flow': call(
    { approval_type: 'integer', bill_id: 'integer' },
    ({ body, account: { user } }) => {
      const row = findRecord(store.recordsOf(moduleOf(body.approval_type)), user, body.bill_id)
      if (!row || row.approvestatus === '0') return []
      const manager = findUser('demo')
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
          organize_id: 3,
          organize_name: '业务中心',
          position_i_d: 2,
          position_name: '部门经理',
          approve_result: row.approvestatus === '1' ? 1 : 0,
        },
      ]
    },
  ),
})

const moduleOf = (type: number) =>
  existing(
    billModules.find(({ approvalType }) => approvalType === type),
    `审批类型 ${type}`,
    `kind of approval ${type}`,
  )
