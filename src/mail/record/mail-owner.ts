import { currentSession } from '@/core/session'
import { equalsIgnoringCase } from '@/core/text'
import { isDeleted } from './fetch-mail'
import { approval, type MailRecord } from './mail-record'

export function isCurrentUserCode(code: string | null) {
  return equalsIgnoringCase(code, currentSession().userName)
}

/** Whether a mail waits for the user's approval; one that was thrown away waits no more. */
export function isMailOwnedByCurrentUser(mail: MailRecord) {
  const { approve_status, approve_op_code } = mail
  const isWaiting = approve_status === approval.waiting && !isDeleted(mail)
  return isWaiting && isCurrentUserCode(approve_op_code)
}
