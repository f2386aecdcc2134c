import { currentSession } from '@/core/session'
import { equalsIgnoringCase } from '@/core/text'
import { approval, type MailRecord } from './mail-record'

export function isCurrentUserCode(code: string | null) {
  return equalsIgnoringCase(code, currentSession().userName)
}

/** Whether a mail waits for the user's approval. */
export function isMailOwnedByCurrentUser({ approve_status, approve_op_code }: MailRecord) {
  return approve_status === approval.waiting && isCurrentUserCode(approve_op_code)
}
