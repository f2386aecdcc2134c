import type { UserSession } from '@/core/session'
import { debugLog } from '@/core/log'
import { translateKey } from '@/core/translations'
import { showConfirmDialog } from '@/ui/dialogs'
import type { Job } from '@/ui/overlay/job'
import { askMeanwhile, type ShowProgress } from '@/ui/overlay/run-operation'
import { loginOf, type SmtpAccount } from '../accounts/accounts'
import { isForcedCopyAddress, type MailControlSet } from '../accounts/control-set'
import { parseMailMergeRule } from '../actions/rules'
import { writeMail, type OutgoingMailMessage } from '../mime/write-mail'
import { boxIds, type MailRecord } from '../record/mail-record'
import { MailServerError } from '../servers/connection'
import { sendOverSmtp } from '../servers/smtp'
import { findMatchingApprovalRule } from './approval-rules'
import { saveComposedMail, type ComposedMail, type SavedMail } from './save-mail'
import { SentMails, type SendReport } from './sent-mails'

interface Rules {
  getMailControlSet(): Promise<MailControlSet | undefined>
}

interface SendOptions {
  transitCodes?: readonly string[]
  onProgress?: ShowProgress
  /** It has left, though the server hasn't heard of it yet. */
  onSent?: () => Promise<void>
}

/** Saves what the user has written, and sends it. Whatever fails is an error with a message for the user. */
export class MailSending {
  private readonly sentMails: SentMails

  constructor(
    private readonly session: UserSession,
    private readonly rules: Rules,
  ) {
    this.sentMails = new SentMails(session)
    this.sentMails.reportAll().catch(debugLog)
  }

  /** The rule by which a mail must be approved first, if there is one. */
  async findMatchingApprovalRule(mail: MailRecord, message: OutgoingMailMessage) {
    const rules = await this.rules.getMailControlSet()
    return findMatchingApprovalRule(rules?.approval_rules ?? [], mail, message)
  }

  /** Stores a written mail on the server. Drafts need no approval. */
  saveComposedMail(
    composed: ComposedMail,
    { skipApproval = false, job }: { skipApproval?: boolean; job?: Job } = {},
  ): Promise<SavedMail> {
    const findApprover = (mail: MailRecord, message: OutgoingMailMessage) =>
      this.findMatchingApprovalRule(mail, message)
    return saveComposedMail(this.session, composed, {
      findApprover: skipApproval ? undefined : findApprover,
      job,
    })
  }

  /**
   * Sends a stored mail and tells the server. `transitCodes`: the colleagues who get it within the company; with nobody
   * else to send it to, that is all. Answers false when it may have gone out before and the user leaves it at that.
   */
  async sendMail(
    { mail, message, account }: Omit<SavedMail, 'approver'>,
    { transitCodes, onProgress, onSent }: SendOptions = {},
  ): Promise<boolean> {
    const report = this.reportOf(mail, transitCodes)
    const earlier = await this.sentMails.find(report.mail_id)
    if (earlier && !(await wantsToSendAgain())) {
      if (earlier.isSent) await this.finish(mail, earlier.report)
      return false
    }
    if (await this.leavesCompany(message)) {
      await this.sendMailBySmtp(message, account, report, onProgress)
    }
    await this.sentMails.put({ report, isSent: true })
    // From here on nothing may look as if the mail had stayed.
    await onSent?.().catch(debugLog)
    const filed = await this.fileUnderCustomer(mail, message, report).catch(debugLog)
    await this.finish(mail, { ...report, ...filed })
    return true
  }

  /** Lets the server send a stored mail. */
  sendByServer({ id }: MailRecord): Promise<boolean> {
    return this.session.postForResult('mail/send-by-server', { mail_id: id })
  }

  /** The copies that the company gets of every mail are no reason to send one that only colleagues get. */
  private async leavesCompany({ to, cc, bcc }: OutgoingMailMessage) {
    if (to.length) return true
    const rules = await this.rules.getMailControlSet()
    return [...cc, ...bcc].some((address) => !rules || !isForcedCopyAddress(rules, address))
  }

  private async sendMailBySmtp(
    message: OutgoingMailMessage,
    account: SmtpAccount,
    report: SendReport,
    onProgress?: ShowProgress,
  ) {
    const { from, to, cc, bcc } = message
    const content = await writeMail(message)
    await this.sentMails.put({ report, isSent: false })
    try {
      const envelope = { from: from.address, to: [...new Set([...to, ...cc, ...bcc])] }
      await sendOverSmtp(loginOf(account), envelope, content, { onProgress })
    } catch (error) {
      const isOpen = error instanceof MailServerError && error.kind === 'unconfirmed'
      if (!isOpen) await this.sentMails.remove(report.mail_id)
      throw error
    }
  }

  private reportOf(mail: MailRecord, transitCodes?: readonly string[]): SendReport {
    const origins = [mail.origin_id, mail.re_origin_id, mail.dist_origin_id]
    const mail_type = origins.findIndex((id) => id !== null && id > 0)
    return {
      mail_id: mail.id ?? 0,
      mail_type: Math.max(mail_type, 0),
      origin_id: origins[mail_type] ?? 0,
      customer_id: mail.cust_id,
      contact_id: mail.contact_id,
      grouping: null,
      inner_opcode: transitCodes ? '' : mail.inner_op_code,
      opcode: this.session.userName,
      ...(transitCodes && { transit_opcode: transitCodes.join(',') }),
    }
  }

  /** Finds whose customer the mail went to; answers what that changes in the report. */
  private async fileUnderCustomer(
    mail: MailRecord,
    { to, cc }: OutgoingMailMessage,
    { transit_opcode }: SendReport,
  ) {
    const rules = await this.rules.getMailControlSet()
    const colleagues = typeof transit_opcode === 'string' ? transit_opcode.split(',') : undefined
    const forced = rules?.force_inner
    const transit = colleagues && {
      transit_opcode: [...new Set([...colleagues, forced])].filter(Boolean).join(','),
    }
    if (!rules?.auto_sended_merger) return { ...transit, grouping: rules?.auto_sended_merger }

    const data = { email: [...to, ...cc].join(','), merge_to_child: true }
    const answer = data.email && (await this.session.getPostData('mail/get-merge-rule', { data }))
    const rule = answer ? parseMailMergeRule(answer) : undefined
    if (rule) {
      mail.cust_id = rule.cust_id
      mail.contact_id = rule.link_id
    }
    const colleague = rule?.id ? undefined : colleagues?.[0]
    return {
      ...transit,
      grouping: true,
      customer_id: mail.cust_id,
      contact_id: mail.contact_id,
      ...(colleagues && { inner_opcode: colleague || rule?.inner_op_code || '' }),
    }
  }

  private async finish(mail: MailRecord, report: SendReport) {
    if (!(await this.sentMails.report(report))) return
    Object.assign(mail, { group_id: boxIds.sent, sent: '1', read: true })
  }
}

export async function wantsToSendAgain() {
  const question = translateKey('mail.send_again')
  return (await askMeanwhile(() => showConfirmDialog(question))) === 'yes'
}
