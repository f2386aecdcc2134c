import { currentSession } from '@/core/session'

/** What has happened in the approval of a record, and the steps that it goes through. */
export function loadApprovalLog(approval_type: number, bill_id: number) {
  const session = currentSession()
  const data = { approval_type, bill_id }
  return Promise.all([
    session.loadDataList('approval/log', { data }),
    session.loadDataList('approval/flow', { data }),
  ])
}

/** Who added, changed or deleted what. */
export function loadOperationLog(kind: number, bill_id: number) {
  const session = currentSession()
  const data = { kind, bill_id, func_id: 0, op_code: `'${session.userName}'` }
  return session.loadDataList('log/operation-log', { data })
}
