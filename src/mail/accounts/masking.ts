import {
  nameOrAddress,
  parseNamedMailAddress,
  splitMailAddressList,
  type MailAddress,
} from '../mime/addresses'
import type { MailControlSet } from './control-set'
import { secretAddresses } from './secret-addresses'

/** An address as its reader may see it. */
export function shownMailAddress(
  rules: MailControlSet | undefined,
  address: string | null,
  customerId: number | null,
) {
  return shouldMaskMailAddress(rules, address, customerId) ? '******' : (address ?? '')
}

/** The people of a list as their reader may see them, where nobody knows whether they are customers. */
export function shownPeople(rules: MailControlSet | undefined, list: string) {
  const shownEntry = (entry: string) => {
    const person = parseNamedMailAddress(entry)
    const isHidden = [0, 1].some((id) => shouldMaskMailAddress(rules, person.address, id))
    return isHidden ? nameAlone(person) || '******' : entry
  }
  return splitMailAddressList(list).map(shownEntry).join(', ')
}

/** The name of somebody whose address must stay hidden; many are called by their address. */
export function nameAlone(person: MailAddress) {
  const text = nameOrAddress(person)
  return text === person.address ? '' : text
}

/** What somebody is called, or his address as its reader may see it. */
export function shownName(
  rules: MailControlSet | undefined,
  person: MailAddress,
  customerId: number | null,
) {
  return nameAlone(person) || shownMailAddress(rules, person.address, customerId)
}

/** Whether the company hides an address from its own people; without a customer of that id nobody knows whose it is. */
function shouldMaskMailAddress(
  rules: MailControlSet | undefined,
  address: string | null,
  customerId: number | null,
): boolean {
  if (!address) return false
  if (secretAddresses().isIn(address)) return true
  const hidden = rules?.email_hide_type
  if (!hidden) return false
  if (hidden.includes('0')) return true
  if (typeof customerId !== 'number') return false
  if (customerId >= 1 && hidden.includes('1')) return rules.cust_mail_hidden === true
  return customerId < 1 && hidden.includes('2')
}
