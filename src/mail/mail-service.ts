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
import { parseMailControlSet } from './accounts/control-set'

/** The mail accounts of the signed-in user, and the company's rules for mails. */
class MailService extends Model {
  private receiveAccounts: readonly MailReceiveAccount[] = []
  /** Whose accounts they are. */
  private receiveAccountsOf = ''

  constructor(private readonly session: UserSession) {
    super()
  }

  async loadReceiveAccounts(operatorCode = this.session.userName, { force = false } = {}) {
    const isKnown = equalsIgnoringCase(this.receiveAccountsOf, operatorCode)
    if (isKnown && this.receiveAccounts.length && !force) return this.receiveAccounts
    this.receiveAccountsOf = operatorCode
    this.receiveAccounts = []
    const accounts = await this.fetchReceiveAccounts(operatorCode)
    // Meanwhile those of somebody else may have been asked for.
    if (this.receiveAccountsOf === operatorCode) this.receiveAccounts = accounts
    return accounts
  }

  /** The receiving accounts of any user, whoever's are shown. */
  async fetchReceiveAccounts(operatorCode = this.session.userName) {
    const data = { op_code: operatorCode }
    const rows = await this.session.loadDataList('mail/get-pop3', { data })
    return rows.map(parseReceiveAccount)
  }

  /** The user's own sending accounts. */
  readonly ensureSmtpAccounts = once(async () => {
    const accounts = await this.fetchSmtpAccounts(this.session.userName)
    return accounts.length ? accounts : undefined
  })

  /** The company's rules for mails, if it has any. */
  readonly getMailControlSet = once(async () => {
    const answer = await this.session.loadData('mail/get-control-set')
    return answer && parseMailControlSet(answer)
  })

  /** The sending accounts of any user. */
  async fetchSmtpAccounts(operatorCode: string): Promise<readonly SmtpAccount[]> {
    const data = { op_code: operatorCode }
    const rows = await this.session.loadDataList('mail/get-smtp', { data })
    return rows.map(parseSmtpAccount)
  }
}

/** The mail service of the signed-in user. */
export const mailService = perSession((session) => new MailService(session))
