import { formatDateTimeText } from '@/core/dates'
import { fewAtATime } from '@/core/few-at-a-time'
import type { JsonMap } from '@/core/json'
import { currentSession } from '@/core/session'
import { asQuestion, translateKey } from '@/core/translations'
import { pickDateTimeValue, showConfirmDialog } from '@/ui/dialogs'
import { showWarningToast } from '@/ui/overlay'
import { runOperation } from '@/ui/overlay/run-operation'
import { extractAngleBracketAddress } from '../mime/addresses'
import { findMailById, isDeleted, isGivenAway, isSameText } from '../record/fetch-mail'
import { boxIds, type MailRecord } from '../record/mail-record'
import { pickMailLabel } from '../labels/labels'

export const operationDone = () => `${translateKey('public.operation_success')}!`

/** Tells the server how a mail stands from now on, and then the mail itself. */
function changeStatus(mail: MailRecord, path: string, data: JsonMap, values: Partial<MailRecord>) {
  return runOperation(
    async () => {
      const isDone = await currentSession().postForResult(path, { mail_id: mail.id, ...data })
      if (isDone) Object.assign(mail, values)
      return isDone
    },
    { done: operationDone() },
  )
}

export const pinMail = (mail: MailRecord, sort_id: -1 | 0) =>
  changeStatus(mail, 'mail/sort-order', { sort_order: sort_id }, { sort_id })

/** "2": needs no reply; "0": does again. */
export const setReplyStatus = (mail: MailRecord, replied: '0' | '2') =>
  changeStatus(mail, 'mail/reply-status', { reply_status: replied }, { replied })

export const setReadStatus = (mail: MailRecord, read: boolean) =>
  changeStatus(mail, 'mail/read-status', { read_status: read }, { read })

export async function trackMail(mail: MailRecord) {
  const trace_date = await pickDateTimeValue()
  if (!trace_date) return
  const data = { trace_status: true, trace_at: formatDateTimeText(trace_date) }
  await changeStatus(mail, 'mail/trace-status', data, { traced: '1', trace_date })
}

export const unfollowMail = (mail: MailRecord) =>
  changeStatus(
    mail,
    'mail/trace-status',
    { trace_status: false, trace_at: null },
    { traced: '0', trace_date: null },
  )

export async function labelMail(mail: MailRecord) {
  const note = await pickMailLabel(mail.note_content ?? '')
  if (note !== undefined) await saveMailNote(mail, note)
}

function saveMailNote(mail: MailRecord, note: string) {
  const { note_color, note_content: origin_note } = mail
  const data = { note_color, note, origin_note }
  return changeStatus(mail, 'mail/note', data, { note_content: note })
}

/** No further mail comes from its sender, or with its subject. The user may delete this one, too. */
export async function blockMail(
  mail: MailRecord,
  what: 'sender' | 'subject',
  onListChanged: () => void,
) {
  const question = asQuestion(translateKey('mail.add_blacklist_and_delete'))
  const answer = await showConfirmDialog(question, { showCancel: true })
  // Nothing in the app takes a block back, so who backs out blocks nothing.
  if (answer !== 'yes' && answer !== 'no') return
  const { id, from_addr, subject } = mail
  const content =
    what === 'sender' ? extractAngleBracketAddress(from_addr ?? '') : (subject ?? '').trim()
  const group_id = isDeleted(mail) ? boxIds.destroyed : boxIds.deleted
  const deletion = { delete: true, mail_id: id, group_id }
  const data = { type: what === 'sender' ? 0 : 1, content, shared: false }
  const block = async () => {
    const session = currentSession()
    const now = answer === 'yes' && (await findMailById(session, id ?? 0))
    // A colleague who has got it meanwhile keeps it.
    const isDeletable = now && !isGivenAway(now, mail)
    return session.postForResult('mail/block', { ...data, ...(isDeletable && deletion) })
  }
  const isDone = await runOperation(block, { done: operationDone() })
  if (isDone && answer === 'yes') onListChanged()
}

/** Asks first; answers whether the mail is gone, were it only to a colleague, who would lose it by another try. */
export async function confirmAndDeleteMail(mail: MailRecord) {
  const question = asQuestion(translateKey('mail.confirm_delete_mail'))
  if ((await showConfirmDialog(question, { showCancel: true })) !== 'yes') return false
  const before = { ...mail }
  const isDone = await runOperation(
    async () => {
      const remove = () => currentSession().postForResult('mail/delete', { id: mail.id })
      return (await deleteAsSeen([mail], remove)).length > 0
    },
    { done: operationDone() },
  )
  return isDone || isGivenAway(mail, before)
}

/**
 * Has `remove` delete mails, and answers those that are gone. One that has gone to the deleted ones meanwhile would be destroyed
 * for good by a second time. One that a colleague has got meanwhile stays, and so does a draft that has been sent or rewritten
 * elsewhere: it isn't what the user has seen.
 */
export async function deleteAsSeen(
  mails: readonly MailRecord[],
  remove: (ids: (number | null)[]) => Promise<boolean>,
): Promise<readonly MailRecord[]> {
  const session = currentSession()
  const seen = await fewAtATime(mails, async (mail) => {
    const now = await findMailById(session, mail.id ?? 0)
    const wasDraft = mail.in_out === '1' && mail.sent !== '1'
    const isRewritten = now && wasDraft && (now.sent === '1' || !isSameText(now, mail))
    const isElsewhere = now && isGivenAway(now, mail)
    return { mail, now, stays: (isElsewhere || isRewritten) && !isDeleted(now) }
  })
  const changed = seen.filter(({ stays }) => stays)
  const others = seen.filter(({ stays }) => !stays)
  const ids = others
    .filter(({ mail, now }) => now && isDeleted(now) === isDeleted(mail))
    .map(({ mail }) => mail.id)
  if (ids.length && !(await remove(ids))) return []
  for (const { mail, now } of changed) {
    delete mail.attachments
    Object.assign(mail, now)
  }
  if (changed.length) showWarningToast(translateKey('mail.changed_meanwhile'))
  return others.map(({ mail }) => mail)
}
