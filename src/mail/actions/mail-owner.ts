/*
 * Compares codes that a mail carries with the signed-in user's name regardless of case, so DEMO in
 * a mail matches the user demo.
 */
import { currentSession } from '@/core/session'
import { equalsIgnoringCase } from '@/core/text'
import type { MailRecord } from '../record/mail-record'

export function isCurrentUserCode(code: string | null) {
  return equalsIgnoringCase(code, currentSession().userName)
}

/** Whether a mail waits for the user's approval. */
export function isMailOwnedByCurrentUser({ approve_status, approve_op_code }: MailRecord) {
  return approve_status === '1' && isCurrentUserCode(approve_op_code)
}
