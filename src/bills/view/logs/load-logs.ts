import { currentSession } from '@/core/session'

/** What has happened in the approval of a record, or the steps that it goes through. */
export function loadApproval(
  what: 'log' | 'flow',
  approval_type: number,
  bill_id: number,
  signal: AbortSignal,
) {
  const data = { approval_type, bill_id }
  return currentSession().loadDataList(`approval/${what}`, { data, signal })
}

/** Who added, changed or deleted what. */
export function loadOperationLog(kind: number, bill_id: number, signal: AbortSignal) {
  const session = currentSession()
  const data = { kind, bill_id, func_id: 0, op_code: `'${session.userName}'` }
  return session.loadDataList('log/operation-log', { data, signal })
}
