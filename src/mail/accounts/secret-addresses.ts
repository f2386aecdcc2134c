import { debugLog } from '@/core/log'
import { perSession, type UserSession } from '@/core/session'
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

  /** A mail that was begun here doesn't tell whether its writer could see to whom it goes. */
  async findFor(mail: MailRecord) {
    const isAnswer = (mail.re_origin_id ?? 0) > 0
    if (mail.in_out !== '1' || isAnswer || !hasCustomer(mail)) return
    const found = importantFields(this.session).findSecretAddresses(mail.cust_id ?? 0)
    for (const list of (await found.catch(debugLog)) ?? []) this.keep(list)
  }

  /** Whether a list names one of them. */
  isIn(list: string) {
    const { known } = this
    return known.size > 0 && bareAddresses(list).some((one) => known.has(one.toLowerCase()))
  }

  /** What a mail server refuses, it mostly repeats. */
  coverIn(text: string) {
    return text.replace(/[^\s<>(),;:"]+@[\w.-]*\w/g, (address) =>
      this.isIn(address) ? SECRET_TEXT : address,
    )
  }
}

export const secretAddresses = perSession((session) => new SecretAddresses(session))
