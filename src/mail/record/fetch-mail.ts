import { shallowReactive } from 'vue'
import { isJsonMap } from '@/core/json'
import { RequestError } from '@/core/requests'
import { currentSession, type UserSession } from '@/core/session'
import { equalsIgnoringCase } from '@/core/text'
import { translateKey } from '@/core/translations'
import { boxIds, parseMailRecord, type MailRecord } from './mail-record'

export async function fetchMailById(session: UserSession, id: number, signal?: AbortSignal) {
  const answer = await session.loadData('mail/get', { data: { id }, signal })
  return isJsonMap(answer?.mail) ? shallowReactive(parseMailRecord(answer.mail)) : undefined
}

/** The same for a mail that may be gone. Any other refusal says nothing of it. */
export async function findMailById(session: UserSession, id: number, signal?: AbortSignal) {
  try {
    return await fetchMailById(session, id, signal)
  } catch (error) {
    if (error instanceof RequestError && error.notFound) return undefined
    throw error
  }
}

export const isDeleted = ({ group_id }: MailRecord) =>
  group_id === boxIds.deleted || group_id === boxIds.destroyed

/** Whether a colleague has got a mail since. Not every answer of a server tells who has it. */
export const isGivenAway = (now: MailRecord, { op_code }: MailRecord) =>
  !!op_code && !!now.op_code && !equalsIgnoringCase(now.op_code, op_code)

/** Each of them makes another mail of it. */
const written = ['file_guid', 'subject', 'to_addr', 'cc_addr', 'bcc_addr', 'attached'] as const

export const isSameText = (one: MailRecord, other: MailRecord) =>
  written.every((name) => (one[name] ?? '') === (other[name] ?? ''))

/**
 * Brings a mail up to date before something final is done with it: others, or another device, may have changed or sent it.
 * Answers whether it still says what it said, and nobody has thrown it away.
 */
export async function refreshMail(mail: MailRecord) {
  const now = await findMailById(currentSession(), mail.id ?? 0)
  if (!now) throw new Error(translateKey('mail.mail_gone'))
  const isSame = isSameText(mail, now) && isDeleted(mail) === isDeleted(now)
  if (!isSame) delete mail.attachments
  Object.assign(mail, now)
  return isSame
}
