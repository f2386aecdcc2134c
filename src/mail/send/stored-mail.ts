import { debugLog } from '@/core/log'
import { currentSession } from '@/core/session'
import { equalsIgnoringCase } from '@/core/text'
import { translateKey } from '@/core/translations'
import { showErrorToast, showWarningToast } from '@/ui/overlay'
import { prepareOperation, runOperation } from '@/ui/overlay/run-operation'
import { isCurrentUserCode } from '../actions/mail-owner'
import { mailService } from '../mail-service'
import { fetchMailById } from '../record/fetch-mail'
import type { MailRecord } from '../record/mail-record'
import { buildMailMessage } from './build-message'
import { checkRecipientsFiled, recipientsOf } from './filing-check'
import { wantsToSendAgain } from './mail-sending'

export const sendingTexts = () => ({
  waiting: translateKey('mail.sending'),
  done: `${translateKey('mail.sent_successfully')}!`,
  failed: `${translateKey('mail.failed_to_send')}!\n`,
})

const mayLeave = (mail: MailRecord) =>
  checkRecipientsFiled(mailService(), recipientsOf(mail), mail.note_content)

/** Sends a mail that the server keeps. Answers whether it has left. `isChecked`: its recipients need not be looked at. */
export async function sendStoredMail(mail: MailRecord, { isChecked = false } = {}) {
  if (!isChecked && !(await runOperation(() => mayLeave(mail)))) return false
  const ready = await prepareOperation(({ signal }) => prepareMail(mail, signal), {
    waiting: translateKey('mail.sending'),
    failed: `${translateKey('mail.content_acquisition_failed')}!\n`,
  })
  if (!ready) return false
  const { sending } = mailService()
  return runOperation((onProgress) => sending.sendMail(ready, { onProgress }), sendingTexts())
}

/** What is needed to send it; undefined, and the user knows why, when it must not leave. */
async function prepareMail(mail: MailRecord, signal: AbortSignal) {
  const { sending } = mailService()
  const account = await findAccount(mail)
  if (!account) {
    showErrorToast(translateKey('mail.account_no_email'))
    return undefined
  }
  if (await wasSentElsewhere(mail)) return undefined
  const message = await buildMailMessage(currentSession(), mail, account, signal)
  const isApproved = mail.approve_status === '2'
  if (!isApproved && (await sending.findMatchingApprovalRule(mail, message))) {
    const advice = translateKey('mail.please_send_for_approval')
    showWarningToast(`${translateKey('mail.approval_to_send')}!${advice}`)
    return undefined
  }
  return { mail, message, account }
}

/** Who approves a mail, or another device, may have sent it since it was listed here. */
export async function wasSentElsewhere(mail: MailRecord) {
  const { id, sent } = mail
  if (!id || sent === '1') return false
  const now = await fetchMailById(currentSession(), id).catch(debugLog)
  if (now?.sent !== '1' || (await wantsToSendAgain())) return false
  Object.assign(mail, { group_id: now.group_id, sent: now.sent })
  return true
}

/** The one that the mail names: of the user himself or, when he approves somebody's mail, of its writer. */
async function findAccount(mail: MailRecord) {
  const service = mailService()
  const accounts = isCurrentUserCode(mail.op_code)
    ? await service.ensureSmtpAccounts()
    : await service.fetchSmtpAccounts(mail.op_code ?? '')
  return accounts?.find(({ email_addr }) => equalsIgnoringCase(email_addr, mail.account))
}

/** Lets the server send it. */
export async function sendStoredMailByServer(mail: MailRecord, onListChanged: () => void) {
  if (!(await runOperation(() => mayLeave(mail)))) return
  const { sending } = mailService()
  if (await runOperation(() => sending.sendByServer(mail), sendingTexts())) onListChanged()
}
