import { translateKey, withCaption } from '@/core/translations'
import type { MailControlSet } from '../accounts/control-set'
import { shownName } from '../accounts/masking'
import { nameOrAddress, parseNamedMailAddress, splitMailAddressList } from '../mime/addresses'
import { isMailOwnedByCurrentUser } from '../record/mail-owner'
import type { MailRecord } from '../record/mail-record'

/** Who wrote a mail; of one that was written here, to whom, unless the reader has to say whether it may leave. */
export function mailSenderText(mail: MailRecord, rules: MailControlSet | undefined): string {
  const { in_out, from_addr, to_addr, cust_id } = mail
  // The company hides its customers, not its own people.
  if (isMailOwnedByCurrentUser(mail)) return nameOrAddress(parseNamedMailAddress(from_addr ?? ''))
  const show = (entry: string) => shownName(rules, parseNamedMailAddress(entry.trim()), cust_id)
  if (in_out !== '1') return show(from_addr ?? '')
  return `${translateKey('mail.send_to')} ${splitMailAddressList(to_addr).map(show).join(', ')}`
}

/** By `cust_info_type`: what the company calls its customers. */
const customerNames: Record<number, (mail: MailRecord) => string> = {
  1: ({ customer_name }) => customer_name ?? '',
  2: ({ customer_code }) => customer_code ?? '',
  3: ({ customer_short_name, customer_code }) =>
    `${customer_short_name ?? ''}[${customer_code ?? ''}]`,
  4: ({ customer_name, customer_code }) => `${customer_name ?? ''}[${customer_code ?? ''}]`,
}

export function mailCustomerText(mail: MailRecord, rules: MailControlSet | undefined): string {
  const name = rules
    ? (customerNames[rules.cust_info_type ?? 0]?.(mail) ?? mail.customer_short_name)
    : mail.customer_name
  return withCaption('module.customer', name)
}
