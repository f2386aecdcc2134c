import { equalsIgnoringCase } from '@/core/text'
import { translateKey } from '@/core/translations'
import { showErrorToast, showWarningToast } from '@/ui/overlay'
import { waitForResult, runOperation, tryOperation } from '@/ui/overlay/run-operation'
import { mailService } from '../mail-service'
import { refreshMail } from '../record/fetch-mail'
import { isCurrentUserCode } from '../record/mail-owner'
import { approval, type MailRecord } from '../record/mail-record'
import type { MailContent } from './approval-rules'
import { buildMailMessage, describeStoredMail, isWithoutPictures } from './build-message'
import { checkRecipientsFiled, recipientsOf } from './filing-check'
import { mailSending, wantsToSendAgain } from './mail-sending'

export const sendingTexts = () => ({
  waiting: translateKey('mail.sending'),
  done: `${translateKey('mail.sent_successfully')}!`,
  failed: `${translateKey('mail.failed_to_send')}!`,
})

const preparingTexts = () => ({
  waiting: translateKey('mail.sending'),
  failed: translateKey('mail.content_acquisition_failed'),
})

/**
 * Sends a mail that the server keeps. Answers whether it has left. `isApproved`: the user has looked at it and approved
 * it just now, however the server marks such a mail.
 */
export async function sendStoredMail(mail: MailRecord, { isApproved = false } = {}) {
  // Somebody else may have approved it before him, and sent it.
  const isFree = isApproved ? mail.sent !== '1' || (await wantsToSendAgain()) : await mayLeave(mail)
  if (!isFree) return false
  const ready = await waitForResult(({ signal }) => prepareMail(mail, signal), preparingTexts())
  if (!ready) return false
  return runOperation((onProgress) => mailSending().sendMail(ready, { onProgress }), sendingTexts())
}

/** Lets the server send it. */
export async function sendStoredMailByServer(mail: MailRecord, onListChanged: () => void) {
  if (!(await mayLeave(mail))) return
  const isFree = await waitForResult(async ({ signal }) => {
    if (await isWithoutPictures(mail, signal)) {
      showWarningToast(translateKey('mail.pictures_missing'))
      return false
    }
    return needsNoApproval(mail, await describeStoredMail(mail, signal))
  }, preparingTexts())
  if (!isFree) return
  const texts = { ...sendingTexts(), unanswered: translateKey('common.may_have_arrived') }
  if (await runOperation(() => mailSending().sendByServer(mail), texts)) onListChanged()
}

/** What is sent is what the user has seen, and only once; he is told what is in the way. */
async function mayLeave(mail: MailRecord) {
  const wasSent = mail.sent === '1'
  // Whoever saw nothing happen meanwhile would tap again, and send it twice.
  const isAsSeen = await runOperation(async () => {
    const isSame = await refreshMail(mail)
    // What the server is sending it marks only once that has left.
    const mayHaveLeft = mail.sent === '1' ? !wasSent : mail.handle_at_server
    if (mayHaveLeft && !(await wantsToSendAgain())) return false
    if (!isSame) showWarningToast(translateKey('mail.changed_meanwhile'))
    return isSame
  }, preparingTexts())
  const recipients = recipientsOf(mail)
  return isAsSeen && tryOperation(() => checkRecipientsFiled(recipients, mail.note_content))
}

/** What is needed to send it; undefined, and the user knows why, when it must not leave. */
async function prepareMail(mail: MailRecord, signal: AbortSignal) {
  const account = await findAccount(mail)
  if (!account) {
    showErrorToast(translateKey('mail.account_no_email'))
    return undefined
  }
  const message = await buildMailMessage(mail, account, signal)
  return (await needsNoApproval(mail, message)) ? { mail, message, account } : undefined
}

async function needsNoApproval(mail: MailRecord, content: MailContent) {
  if (mail.approve_status === approval.passed) return true
  if (!(await mailSending().findMatchingApprovalRule(mail, content))) return true
  const advice = translateKey('mail.please_send_for_approval')
  showWarningToast(`${translateKey('mail.approval_to_send')}!${advice}`)
  return false
}

/** The one that the mail names: the user's own or, when he approves somebody's mail, the writer's. */
async function findAccount(mail: MailRecord) {
  const service = mailService()
  const approves = isCurrentUserCode(mail.approve_op_code) && !isCurrentUserCode(mail.op_code)
  const accounts = approves
    ? await service.fetchSmtpAccounts(mail.op_code ?? '')
    : await service.ensureSmtpAccounts()
  return accounts?.find(({ email_addr }) => equalsIgnoringCase(email_addr, mail.account))
}
