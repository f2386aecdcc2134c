import { debugLog } from '@/core/log'
import { RequestError } from '@/core/requests'
import { currentSession } from '@/core/session'
import { equalsIgnoringCase } from '@/core/text'
import { asExclamation, translateKey } from '@/core/translations'
import { showFailure, showWarningToast } from '@/ui/overlay'
import { waitForResult } from '@/ui/overlay/run-operation'
import { pages } from '@/ui/page-stack/pages'
import type { SmtpAccount } from '../accounts/accounts'
import { quotableHtml } from '../html/quotable-html'
import { mailService } from '../mail-service'
import { extractAngleBracketAddress, splitMailAddressList } from '../mime/addresses'
import { fetchMailById } from '../record/fetch-mail'
import { loadMailBodyText } from '../record/mail-body'
import type { MailRecord } from '../record/mail-record'
import type { MailComposeArgs } from './compose-args'
import { buildQuotedMailHtml } from './quoted-mail'

type AnswerKind = 'reply' | 'replyAll' | 'forward'

interface AnswerOptions {
  /** Takes the attachments along. */
  attached?: boolean
  /** The body, where it is known already. */
  body?: string | undefined
}

/** Opens a new mail that answers another one or passes it on. */
export async function answerMail(mail: MailRecord, kind: AnswerKind, options: AnswerOptions = {}) {
  const args = await waitForResult(({ signal }) => prepareAnswer(mail, kind, options, signal))
  if (!args || !(await pages.push<boolean>('/mail/compose', args)) || !mail.id) return
  // The server knows whether that was an answer, or only the draft of one.
  const now = await fetchMailById(currentSession(), mail.id).catch(debugLog)
  mail.replied = now?.replied ?? mail.replied
}

async function prepareAnswer(
  mail: MailRecord,
  kind: AnswerKind,
  { attached, body }: AnswerOptions,
  signal: AbortSignal,
): Promise<MailComposeArgs | undefined> {
  const service = mailService()
  const rules = await service.getMailControlSet()
  if (kind !== 'forward' && rules?.re_need_sub_note && !mail.note_content) {
    showWarningToast(asExclamation(translateKey('mail.please_set_label')))
    return undefined
  }
  const [html, customer] = await Promise.all([
    body ?? loadBody(mail, kind, signal),
    // Who gets a forwarded mail need not be that customer.
    kind !== 'forward' && findCustomer(mail, signal),
  ])
  return {
    type: kind === 'forward' ? 'ctTransit' : 'ctReply',
    subject: `${kind === 'forward' ? 'FW' : 'RE'}: ${mail.subject ?? ''}`,
    body: buildQuotedMailHtml(mail, quotableHtml(html), rules),
    mail_id: mail.id,
    ...customer,
    ...(attached && { attachments_of: mail }),
    ...(kind === 'reply' && { to: partnerOf(mail) }),
    ...(kind === 'replyAll' && everybodyIn(mail, (await service.ensureSmtpAccounts()) ?? [])),
  }
}

/** Whose mail it is now: others may have filed it elsewhere. Whoever hears nothing of it can still answer. */
async function findCustomer(mail: MailRecord, signal: AbortSignal) {
  const now = await fetchMailById(currentSession(), mail.id ?? 0, signal).catch(debugLog)
  const { cust_id: customer_id, contact_id } = now ?? mail
  return { customer_id, contact_id }
}

/** Who wrote the mail or, when it was written here, who got it. */
function partnerOf({ in_out, reply_addr, from_addr, to_addr }: MailRecord) {
  if (in_out === '1') return to_addr ?? ''
  // Many programs repeat the sender's address there without his name, by which a template greets him.
  const isSender = equalsIgnoringCase(reply_addr, extractAngleBracketAddress(from_addr ?? ''))
  return (isSender ? from_addr : reply_addr || from_addr) ?? ''
}

/** All but the user himself. */
function everybodyIn(mail: MailRecord, accounts: readonly SmtpAccount[]) {
  const removeOwnAddresses = (addresses: string | null) =>
    splitMailAddressList(addresses)
      .filter((item) => {
        const address = extractAngleBracketAddress(item)
        return !accounts.some(({ email_addr }) => equalsIgnoringCase(email_addr, address))
      })
      .join(';')
  const to = mail.in_out === '1' ? [mail.to_addr] : [partnerOf(mail), mail.to_addr]
  return {
    to: removeOwnAddresses(to.filter(Boolean).join(';')),
    cc: removeOwnAddresses(mail.cc_addr),
    bcc: removeOwnAddresses(mail.bcc_addr),
  }
}

/** Without it one can still answer, but would pass on an empty mail, though the next try may bring it. */
async function loadBody(mail: MailRecord, kind: AnswerKind, signal: AbortSignal) {
  try {
    return await loadMailBodyText(mail, signal)
  } catch (error) {
    if (signal.aborted || (kind === 'forward' && error instanceof RequestError)) throw error
    showFailure(error)
    return ''
  }
}
