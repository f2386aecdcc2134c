import { debugLog } from '@/core/log'
import { perSession, type UserSession } from '@/core/session'
import { equalsIgnoringCase } from '@/core/text'
import { SECRET_TEXT } from '@/forms/display/shown-field'
import { importantFields } from '@/modules/customer/important-fields'
import { bareAddresses } from '../mime/addresses'
import { hasCustomer, type MailRecord } from '../record/mail-record'

/** The addresses of customers' people to whom the user may write, but whose addresses he may not see. */
class SecretAddresses {
  private readonly known = new Set<string>()

  constructor(private readonly session: UserSession) {}

  keep(list: string | undefined) {
    for (const address of bareAddresses(list)) this.known.add(address.toLowerCase())
  }

  /** What the user has begun himself doesn't tell whether he could see to whom it goes. */
  async findFor(mail: MailRecord) {
    const isAnswer = (mail.re_origin_id ?? 0) > 0
    const isOwn = mail.in_out === '1' && equalsIgnoringCase(mail.op_code, this.session.userName)
    if (!isOwn || isAnswer || !hasCustomer(mail)) return
    const found = importantFields(this.session).findSecretAddresses(mail.cust_id ?? 0)
    for (const list of (await found.catch(debugLog)) ?? []) this.keep(list)
  }

  /** Whether a list names one of them. */
  isIn(list: string) {
    const { known } = this
    return known.size > 0 && bareAddresses(list).some((one) => known.has(one.toLowerCase()))
  }

  coverIn(text: string) {
    return text.replace(/[^\s<>(),;:"]+@[\w.-]*\w/g, (address) =>
      this.isIn(address) ? SECRET_TEXT : address,
    )
  }

  /** Passes a failure on without them: what a server refuses, it mostly repeats. */
  readonly rethrow = (error: unknown): never => {
    const message = error instanceof Error && this.coverIn(error.message)
    // The browser's own errors name none, and can't be changed.
    if (message && message !== error.message) error.message = message
    throw error
  }
}

export const secretAddresses = perSession((session) => new SecretAddresses(session))
