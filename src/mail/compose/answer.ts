import { debugLog } from '@/core/log'
import { currentSession } from '@/core/session'
import { equalsIgnoringCase } from '@/core/text'
import { translateKey } from '@/core/translations'
import { showWarningToast } from '@/ui/overlay'
import { pages } from '@/ui/page-stack/pages'
import type { SmtpAccount } from '../accounts/accounts'
import { mailService } from '../mail-service'
import { extractAngleBracketAddress, splitMailAddressList } from '../mime/addresses'
import { fetchMailById } from '../record/fetch-mail'
import { loadMailBodyText } from '../record/mail-body'
import type { MailRecord } from '../record/mail-record'
import { runOperation } from '../run-operation'
import type { MailComposeArgs } from './compose-args'
import { buildQuotedMailHtml } from './quoted-mail'

type AnswerKind = 'reply' | 'replyAll' | 'forward'

interface AnswerOptions {
  /** Takes the attachments along. */
  attached?: boolean
  /** The body, where it is known already. */
  body?: string
}

/** Opens a new mail that answers another one or passes it on. */
export async function answerMail(mail: MailRecord, kind: AnswerKind, options: AnswerOptions = {}) {
  const service = mailService()
  let args: MailComposeArgs | undefined
  await runOperation(async () => {
    const rules = await service.getMailControlSet()
    if (kind !== 'forward' && rules?.re_need_sub_note && !mail.note_content) {
      return showWarningToast(`${translateKey('mail.please_set_label')}！`)
    }
    const body = options.body ?? (await loadMailBodyText(mail))
    args = {
      type: kind === 'forward' ? 'ctTransit' : 'ctReply',
      subject: `${kind === 'forward' ? 'FW' : 'RE'}: ${mail.subject ?? ''}`,
      body: buildQuotedMailHtml(mail, body),
      mail_id: mail.id,
      customer_id: mail.cust_id,
      contact_id: mail.contact_id,
      attached: options.attached,
      ...(kind === 'reply' && { to: senderOf(mail) }),
      ...(kind === 'replyAll' && everybodyIn(mail, (await service.ensureSmtpAccounts()) ?? [])),
    }
  })
  if (!args || !(await pages.push<boolean>('/mail/compose', args)) || !mail.id) return
  // The server knows whether that was an answer, or only the draft of one.
  const now = await fetchMailById(currentSession(), mail.id).catch(debugLog)
  mail.replied = now?.replied ?? mail.replied
}

const senderOf = ({ reply_addr, from_addr }: MailRecord) => reply_addr || from_addr || ''

/** All but the user himself. */
function everybodyIn(mail: MailRecord, accounts: readonly SmtpAccount[]) {
  const removeOwnAddresses = (addresses: string | null) =>
    splitMailAddressList(addresses)
      .filter((item) => {
        const address = extractAngleBracketAddress(item)
        return !accounts.some(({ email_addr }) => equalsIgnoringCase(email_addr, address))
      })
      .join(';')
  return {
    to: removeOwnAddresses([senderOf(mail), mail.to_addr].filter(Boolean).join(';')),
    cc: removeOwnAddresses(mail.cc_addr),
    bcc: removeOwnAddresses(mail.bcc_addr),
  }
}
