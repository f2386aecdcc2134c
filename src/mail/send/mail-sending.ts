import { perSession, type UserSession } from '@/core/session'
import { debugLog } from '@/core/log'
import { inTurn } from '@/core/in-turn'
import { translateKey } from '@/core/translations'
import { showConfirmDialog } from '@/ui/dialogs'
import { askMeanwhile, type ShowProgress } from '@/ui/overlay/run-operation'
import { loginOf, readAnew } from '../accounts/accounts'
import { isForcedCopyAddress } from '../accounts/control-set'
import { secretAddresses } from '../accounts/secret-addresses'
import { findMergeRule } from '../filing/rules'
import { mailService } from '../mail-service'
import { writeMail, type OutgoingMailMessage } from '../mime/write-mail'
import { fetchMailById } from '../record/fetch-mail'
import { boxIds, type MailRecord } from '../record/mail-record'
import { MailServerError } from '../servers/connection'
import { sendOverSmtp } from '../servers/smtp'
import { findMatchingApprovalRule, type MailContent } from './approval-rules'
import {
  saveComposedMail,
  type ComposedMail,
  type FindApprover,
  type SavedMail,
  type SaveOptions,
} from './save-mail'
import { SentMails, type SendReport, type SentMail } from './sent-mails'

type ReadyMail = Omit<SavedMail, 'approver'>

interface SendOptions {
  transitCodes?: readonly string[]
  onProgress?: ShowProgress
  /** It has left, though the server hasn't heard of it yet. */
  onSent?: () => Promise<void>
}

interface Attempt {
  /** What is known of the last one. */
  earlier: SentMail | undefined
  onProgress: ShowProgress | undefined
}

/** Saves what the user has written, and sends it. Whatever fails is an error with a message for the user. */
class MailSending {
  private readonly sentMails: SentMails

  constructor(private readonly session: UserSession) {
    this.sentMails = new SentMails(session)
  }

  /** Tells the server of what has left without its hearing of it. */
  readonly reportAll = inTurn(async () => {
    for (const sent of await this.sentMails.load()) if (sent.isSent) await this.report(sent)
  })

  /** The rule by which a mail must be approved first, if there is one. */
  async findMatchingApprovalRule(mail: MailRecord, content: MailContent) {
    if (mail.in_out !== '1') return undefined
    const rules = await this.loadRules()
    // Nobody knows then whether it may leave.
    if (!rules) throw new Error(translateKey('mail.rules_missing'))
    return findMatchingApprovalRule(rules.approval_rules, mail, content)
  }

  /** Stores a written mail on the server. Drafts need no approval. */
  saveComposedMail(
    composed: ComposedMail,
    { skipApproval = false, ...options }: SaveOptions & { skipApproval?: boolean } = {},
  ): Promise<SavedMail> {
    const findApprover: FindApprover = (mail, message) =>
      this.findMatchingApprovalRule(mail, message)
    return saveComposedMail(this.session, composed, {
      ...options,
      findApprover: skipApproval ? undefined : findApprover,
    }).catch(secretAddresses(this.session).rethrow)
  }

  /**
   * Sends a stored mail and tells the server. `transitCodes`: the colleagues who get it within the company; with nobody
   * else to send it to, that is all. Answers false when it may have gone out before and the user leaves it at that.
   */
  async sendMail(
    { mail, message, account }: ReadyMail,
    { transitCodes, onProgress, onSent }: SendOptions = {},
  ): Promise<boolean> {
    const report = this.reportOf(mail, transitCodes)
    const earlier = await this.sentMails.find(report.mail_id)
    if (earlier && !(await this.mayLeaveAgain(earlier, mail))) return false
    const recipients = [...message.to, ...message.cc].join(',')
    const sent = { report, recipients, isSent: true }
    if (await this.leavesCompany(message)) {
      const sending = this.sendMailBySmtp({ mail, message, account }, sent, { earlier, onProgress })
      await sending.catch(secretAddresses(this.session).rethrow)
    }
    await this.sentMails.put(sent)
    // From here on nothing may look as if the mail had stayed.
    await onSent?.().catch(debugLog)
    await this.report(sent, mail)
    return true
  }

  /** Lets the server send a stored mail. */
  async sendByServer(mail: MailRecord): Promise<boolean> {
    if (!(await this.isWanted(mail))) return false
    const data = { mail_id: mail.id }
    return this.session
      .postForResult('mail/send-by-server', data)
      .catch(secretAddresses(this.session).rethrow)
  }

  /** Asks the user about a mail that has left before, or may have, without the server's knowing it. */
  async isWanted(mail: MailRecord) {
    const earlier = await this.sentMails.find(mail.id ?? 0)
    return !earlier || this.mayLeaveAgain(earlier, mail)
  }

  /** It has left, or may have, without the server's knowing it. */
  async mayHaveLeft({ id }: MailRecord) {
    return (await this.sentMails.find(id ?? 0)) !== undefined
  }

  private async mayLeaveAgain(earlier: SentMail, mail: MailRecord) {
    if (await wantsToSendAgain()) return true
    if (earlier.isSent) await this.report(earlier, mail)
    return false
  }

  /** The copies that the company gets of every mail are no reason to send one that only colleagues get. */
  private async leavesCompany({ to, cc, bcc }: OutgoingMailMessage) {
    if (to.length) return true
    const rules = await this.loadRules()
    return [...cc, ...bcc].some((address) => !rules || !isForcedCopyAddress(rules, address))
  }

  private async sendMailBySmtp(
    { mail, message, account }: ReadyMail,
    sent: SentMail,
    { earlier, onProgress }: Attempt,
  ) {
    const { from, to, cc, bcc } = message
    const writer = mail.op_code || this.session.userName
    const [inReplyTo, accounts] = await Promise.all([
      this.findAnsweredMessage(mail).catch(debugLog),
      mailService(this.session).fetchSmtpAccounts(writer).catch(debugLog),
    ])
    const content = await writeMail({ ...message, ...(inReplyTo && { inReplyTo }) })
    // What has left before stays so, whatever becomes of this try.
    await this.sentMails.put({ ...sent, isSent: earlier?.isSent ?? false })
    try {
      const envelope = { from: from.address, to: [...new Set([...to, ...cc, ...bcc])] }
      await sendOverSmtp(loginOf(readAnew(account, accounts)), envelope, content, { onProgress })
    } catch (error) {
      const isOpen = error instanceof MailServerError && error.kind === 'unconfirmed'
      if (!isOpen && !earlier) await this.sentMails.remove(sent.report.mail_id)
      throw error
    }
  }

  /** What the mail that is answered is called, by which mail programs show both together. */
  private async findAnsweredMessage({ re_origin_id }: MailRecord) {
    if (!re_origin_id || re_origin_id < 1) return undefined
    return (await fetchMailById(this.session, re_origin_id))?.message_id
  }

  private loadRules() {
    return mailService(this.session).getMailControlSet()
  }

  private reportOf(mail: MailRecord, transitCodes?: readonly string[]): SendReport {
    const origins = [mail.origin_id, mail.re_origin_id, mail.dist_origin_id]
    const mail_type = origins.findIndex((id) => id !== null && id > 0)
    return {
      mail_id: mail.id ?? 0,
      mail_type: Math.max(mail_type, 0),
      origin_id: origins[mail_type] ?? (transitCodes ? mail.origin_id : 0),
      customer_id: mail.cust_id,
      contact_id: mail.contact_id,
      grouping: null,
      inner_opcode: transitCodes ? '' : mail.inner_op_code,
      opcode: this.session.userName,
      ...(transitCodes && { transit_opcode: transitCodes.join(',') }),
    }
  }

  /** Finds whose customer the mail went to; answers what that changes in the report. */
  private async fileUnderCustomer({ report: { transit_opcode }, recipients }: SentMail) {
    const rules = await this.loadRules()
    const colleagues = typeof transit_opcode === 'string' ? transit_opcode.split(',') : undefined
    const forced = rules?.force_inner
    const transit = colleagues && {
      transit_opcode: [...new Set([...colleagues, forced])].filter(Boolean).join(','),
    }
    if (!rules?.auto_sended_merger)
      return { ...transit, grouping: rules?.auto_sended_merger ?? null }

    const rule = recipients
      ? await findMergeRule(this.session, recipients, true).catch(debugLog)
      : undefined
    const colleague = rule?.id ? undefined : colleagues?.[0]
    return {
      ...transit,
      grouping: true,
      // A rule may name nobody: the customer whom the mail has already stays.
      ...(rule?.cust_id && { customer_id: rule.cust_id, contact_id: rule.link_id }),
      ...(colleagues && { inner_opcode: colleague || rule?.inner_op_code || '' }),
    }
  }

  /** Tells the server that a mail has left, and whose customer it went to; then `mail` shows it. */
  private async report(sent: SentMail, mail?: MailRecord) {
    const filed = await this.fileUnderCustomer(sent).catch(debugLog)
    if (!(await this.sentMails.report({ ...sent.report, ...filed })) || !mail) return
    const customer = filed &&
      'customer_id' in filed && { cust_id: filed.customer_id, contact_id: filed.contact_id }
    Object.assign(mail, { group_id: boxIds.sent, sent: '1', read: true, ...customer })
  }
}

export const mailSending = perSession((session) => new MailSending(session))

export async function wantsToSendAgain() {
  const question = translateKey('mail.send_again')
  return (await askMeanwhile(() => showConfirmDialog(question))) === 'yes'
}
