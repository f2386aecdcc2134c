/*
 * Hands a mail to one colleague, sends copies of it to several, or files it under a customer. The
 * two ways to hand it over differ in where the colleague comes from and meet in distributeMail.
 * Handing over and filing first fetch the mail as the server has it and compare it with what the
 * user saw, since both post the op_code found there. A helper that can't go on warns and returns
 * undefined, which its caller takes as the sign to stop.
 */
import { moduleIds } from '@/core/module-ids'
import { currentSession } from '@/core/session'
import { equalsIgnoringCase } from '@/core/text'
import { asExclamation, translateKey } from '@/core/translations'
import { openUserPicker } from '@/dict/users'
import { showWarningToast } from '@/ui/overlay'
import { waitForResult, runOperation } from '@/ui/overlay/run-operation'
import { openSelectionSheet, type PickOption } from '@/ui/sheets'
import { mailService } from '../mail-service'
import { extractAngleBracketAddress } from '../mime/addresses'
import { findMailById, isDeleted, isGivenAway } from '../record/fetch-mail'
import type { MailRecord } from '../record/mail-record'
import {
  findMergeRule,
  fitsDistributeRule,
  fitsMergeRule,
  loadDistributeTargets,
  parseMailDistributeRule,
  parseMailMergeRule,
  type MailMergeRule,
} from '../filing/rules'
import { operationDone } from './status-actions'

/** Those whose mails the user manages, and he himself. */
const managed = { scopeType: 'managed', scopeText: `|${moduleIds.mail}` }

/** Gives a mail to a colleague, any that the user names. */
export async function distributeMailTo(mail: MailRecord, onListChanged: () => void) {
  const title = translateKey('mail.mail_designated_distribution')
  // A picker that gives back nothing leaves user undefined here, so no request is made.
  const [user] = (await openUserPicker({ title, ...managed })) ?? []
  if (user) await distributeMail(mail, user, onListChanged)
}

/** Gives a mail to one of the colleagues whom the company's rules name for it. */
export async function distributeMailByRules(mail: MailRecord, onListChanged: () => void) {
  // Undefined after a warning, and then no sheet opens.
  const targets = await waitForResult(() => findTargets(mail))
  const title = translateKey('mail.mail_distribution')
  const user = targets && (await openSelectionSheet(targets, { title }))
  if (user) await distributeMail(mail, user, onListChanged)
}

/** Those of the first rule that fits the mail and names anybody. */
async function findTargets(mail: MailRecord) {
  const rows = await currentSession().loadDataList('mail/get-distribute-rules')
  if (!rows.length) return warn(asExclamation(translateKey('mail.set_up_distribution_rules')))
  // Rules are tried in the server's order, and targets are loaded just for one that fits. A
  // fitting rule without targets doesn't end the search: if the first doesn't fit, the second fits
  // but yields [], and the third yields two colleagues, those two are offered.
  for (const rule of rows.map(parseMailDistributeRule)) {
    const targets = (await fitsDistributeRule(rule, mail)) ? await loadDistributeTargets(rule) : []
    if (targets.length) return targets
  }
  return warn(asExclamation(translateKey('mail.ineligible')))
}

/** The mail as it is now. Whoever gave it to somebody whose mails he may not see finds it no more. */
async function findCurrent({ id }: MailRecord, onGone: () => void) {
  const now = await findMailById(currentSession(), id ?? 0)
  if (now) return now
  // The list must hear of it although the operation fails, as it may still show the mail.
  onGone()
  return warn(translateKey('mail.mail_gone'))
}

/** A mail that somebody has thrown away or given to another one meanwhile stays where it is. */
function isAsSeen(mail: MailRecord, now: MailRecord) {
  // The deletion is compared both ways, so a mail that has been restored meanwhile counts as
  // changed, too.
  if (!isGivenAway(now, mail) && isDeleted(now) === isDeleted(mail)) return true
  // The caller's record takes over the current values, so another try compares with these instead
  // of stopping at the same change again.
  Object.assign(mail, now)
  return warn(translateKey('mail.changed_meanwhile'))
}

function distributeMail(mail: MailRecord, user: PickOption, onListChanged: () => void) {
  return runOperation(
    async () => {
      const now = await findCurrent(mail, onListChanged)
      if (!now) return false
      // An earlier try may have arrived though its answer didn't.
      const isDone = equalsIgnoringCase(now.op_code, user.key)
      // A mail that is already with the chosen colleague would count as given away, so it skips
      // this check, and the request below as well. Example: DEMO gives a mail to xuhan and the
      // answer gets lost; the next try finds op_code xuhan, posts nothing, and still updates the
      // record and the list.
      if (!isDone && !isAsSeen(mail, now)) return false
      const data = { mail_id: mail.id, origin_opcode: now.op_code, dest_opcode: user.key }
      if (!isDone && !(await currentSession().postForResult('mail/distribute', data))) return false
      mail.op_code = user.key
      onListChanged()
      return true
    },
    { done: operationDone() },
  )
}

/** Sends copies of a mail to colleagues. */
export async function forwardMailInternally({ id, op_code }: MailRecord) {
  const title = translateKey('mail.internal_mail_forwarding')
  const users = await openUserPicker({ title, multiple: true })
  if (!users?.length) return
  const dest_opcodes = users.map(({ key }) => key)
  const data = { mail_id: id, origin_opcode: op_code, dest_opcodes }
  // Unlike in distributeMail, nothing is looked up beforehand that would show whether an earlier
  // try arrived, so a request without an answer gets a text of its own.
  await runOperation(() => currentSession().postForResult('mail/transit', data), {
    done: operationDone(),
    unanswered: translateKey('common.may_have_arrived'),
  })
}

/** Files a mail under the customer that it belongs to. */
export async function mergeMail(mail: MailRecord, onListChanged: () => void) {
  await runOperation(
    async () => {
      const now = await findCurrent(mail, onListChanged)
      if (!now || !isAsSeen(mail, now)) return false
      // Works on the fresh record, so a customer assigned meanwhile counts.
      const place = await findPlace(now)
      if (!place) return warn(translateKey('mail.no_mails_to_merge'))
      const data = { mail_id: mail.id, op_code: now.op_code, ...place }
      if (!(await currentSession().postForResult('mail/merge', data))) return false
      onListChanged()
      return true
    },
    { done: operationDone() },
  )
}

/**
 * The group_id for a mail that nothing but its inner_op_code gives a place.
 */
const FROM_COLLEAGUES = -8

/**
 * Tries four sources, and the first that yields something wins: the mail's own customer, the rule
 * for its sender, the first merge rule that fits, and last its inner_op_code. Undefined means that
 * there is no place for it.
 */
async function findPlace(mail: MailRecord) {
  const { cust_id, contact_id, group_id, inner_op_code } = mail
  // With cust_id 7 and no contact the result is cust_id 7, link_id 0, group_id 7. Null, zero and
  // negative numbers go on to the rules.
  if (cust_id && cust_id > 0) {
    const link_id = contact_id ?? 0
    return { cust_id, link_id, box_id: 0, group_id: cust_id, inner_op_code: '' }
  }
  const rules = await mailService().getMailControlSet()
  const sender = extractAngleBracketAddress(mail.from_addr ?? '')
  const own = await findMergeRule(currentSession(), sender, rules?.merge_to_child ?? false)
  if (own?.id) return { ...placeOf(own), group_id: own.cust_id ?? 0 }
  const rule = await findFittingRule(mail)
  // A rule without a customer, be it null or 0, leaves the mail in its group: cust_id 0 on a mail
  // of group 12 gives group_id 12. The sender's rule above falls back to 0 instead.
  if (rule?.id) return { ...placeOf(rule), group_id: rule.cust_id || (group_id ?? 0) }
  if (!inner_op_code) return undefined
  return { cust_id: 0, link_id: 0, box_id: 0, group_id: FROM_COLLEAGUES, inner_op_code }
}

/**
 * Leaves out group_id, because the two callers fall back to different values for it.
 */
const placeOf = ({ cust_id, link_id, box_id, inner_op_code }: MailMergeRule) => ({
  cust_id: cust_id ?? 0,
  link_id: link_id ?? 0,
  box_id: box_id ?? 0,
  inner_op_code: inner_op_code ?? '',
})

async function findFittingRule(mail: MailRecord) {
  const rows = await currentSession().loadDataList('mail/get-merge-rules')
  for (const rule of rows.map(parseMailMergeRule)) {
    // The order of the rows matters: later rules aren't looked at once one fits.
    if (await fitsMergeRule(rule, mail)) return rule
  }
  return undefined
}

/**
 * Returns undefined so that a caller can warn and end with a falsy result in one statement.
 */
function warn(text: string) {
  showWarningToast(text)
  return undefined
}
