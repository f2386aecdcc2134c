import { Model } from '@/core/model'
import { once } from '@/core/once'
import { perSession, type UserSession } from '@/core/session'
import { equalsIgnoringCase } from '@/core/text'
import {
  parseReceiveAccount,
  parseSmtpAccount,
  type MailReceiveAccount,
  type SmtpAccount,
} from './accounts/accounts'
import { parseMailControlSet, type MailControlSet } from './accounts/control-set'
import { MailReceiving } from './receive/mail-receiving'
import { MailSending } from './send/mail-sending'

interface MailSendCheckItem {
  email: string
  /** 1: on nobody's file; 2: on that of somebody else's customer. */
  check_type: number
}

/** The mail accounts of the signed-in user, the company's rules for mails, and what is done with both. */
export class MailService extends Model {
  receiveAccounts: readonly MailReceiveAccount[] = []
  readonly receiving: MailReceiving
  readonly sending: MailSending
  /** Whose accounts they are. */
  private receiveAccountsOf = ''

  constructor(private readonly session: UserSession) {
    super()
    this.receiving = new MailReceiving(session)
    this.sending = new MailSending(session, this)
  }

  async loadReceiveAccounts(operatorCode = this.session.userName, { force = false } = {}) {
    const isKnown = equalsIgnoringCase(this.receiveAccountsOf, operatorCode)
    if (isKnown && this.receiveAccounts.length && !force) return this.receiveAccounts
    this.receiveAccountsOf = operatorCode
    this.receiveAccounts = []
    const data = { op_code: operatorCode }
    const rows = await this.session.loadDataList('mail/get-pop3', { data })
    const accounts = rows.map(parseReceiveAccount)
    // Meanwhile those of somebody else may have been asked for.
    if (this.receiveAccountsOf === operatorCode) this.receiveAccounts = accounts
    return accounts
  }

  /** The user's own sending accounts. */
  readonly ensureSmtpAccounts = once(async () => {
    const accounts = await this.fetchSmtpAccounts(this.session.userName)
    return accounts.length ? accounts : undefined
  })

  /** The company's rules for mails, if it has any. */
  readonly getMailControlSet = once(async () => {
    const answer = await this.session.getPostData('mail/get-control-set')
    return answer && parseMailControlSet(answer)
  })

  /** The sending accounts of any user. */
  async fetchSmtpAccounts(operatorCode: string): Promise<readonly SmtpAccount[]> {
    const data = { op_code: operatorCode }
    const rows = await this.session.loadDataList('mail/get-smtp', { data })
    return rows.map(parseSmtpAccount)
  }

  /** What the server has against the recipients. */
  async runMailSendCheck(
    rules: MailControlSet,
    addresses: readonly string[],
  ): Promise<MailSendCheckItem[]> {
    const { send_limit, cust_type_range, send_exists_cust, exists_cust_check_type } = rules
    const rows = await this.session.loadDataList('mail/send-check', {
      data: {
        email: addresses.join(','),
        send_limit,
        cust_type_range,
        send_exists_cust,
        exists_cust_check_type,
      },
    })
    return rows.map(({ email, check_type }) => ({
      email: `${email ?? ''}`,
      check_type: Number(check_type),
    }))
  }
}

/** The mail service of the signed-in user. */
export const mailService = perSession((session) => new MailService(session))
