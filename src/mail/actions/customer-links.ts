import { textOf, type JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { moduleIds } from '@/core/module-ids'
import { readFields } from '@/core/record-fields'
import { currentSession } from '@/core/session'
import { equalsIgnoringCase } from '@/core/text'
import { translateKey } from '@/core/translations'
import { openLinkedRecord } from '@/bills/registry/module-handlers'
import { showWarningToast } from '@/ui/overlay'
import { waitForResult, runOperation } from '@/ui/overlay/run-operation'
import {
  openCustomerEditPage,
  pickCustomerId,
  type CustomerFiling,
} from '../filing/customer-filing'
import { findMergeRule } from '../filing/rules'
import { mailService } from '../mail-service'
import {
  bareAddresses,
  extractAngleBracketAddress,
  parseNamedMailAddress,
  splitMailAddressList,
  type MailAddress,
} from '../mime/addresses'
import { findMailById } from '../record/fetch-mail'
import { hasCustomer, type MailRecord } from '../record/mail-record'

const linkFields = {
  customer_id: 'integer',
  contact_id: 'integer',
  customer_name: 'text',
  short_name: 'text',
  customer_code: 'text',
} as const

/** Asks anew to whom a mail belongs. */
export const updateOwningCustomer = (mail: MailRecord) =>
  showLinking(async () => {
    const email = extractAngleBracketAddress(await findCounterpart(mail))
    const rule = await findMergeRule(currentSession(), email, true)
    // The server may know the customer of an address without having a rule for it.
    const link = { id: rule?.cust_id ?? 0, contact: rule?.link_id ?? null }
    if (link.id > 0 && (await linkMail(mail, email, link).catch(debugLog))) return true
    showWarningToast(translateKey('mail.no_match'))
    return false
  })

const showLinking = (link: () => Promise<boolean>) =>
  runOperation(link, { done: translateKey('mail.update_owning_one_customers') })

/** Puts the other party of a mail on file, as a contact of a customer whom the user chooses. */
export async function addAsContact(mail: MailRecord) {
  const customerId = await pickCustomerId()
  if (customerId) await file(mail, () => ({ customerId }))
}

/** Puts the other party of a mail on file, as a new customer. */
export const addAsCustomer = (mail: MailRecord) =>
  file(mail, ({ name }) => ({ customerName: name }))

export const viewCustomer = ({ cust_id }: MailRecord) =>
  openLinkedRecord({ module_id: moduleIds.customer, record_id: cust_id ?? 0 })

async function file(mail: MailRecord, filingOf: (person: MailAddress) => CustomerFiling) {
  const found = await waitForResult(async () => {
    const now = await findMailById(currentSession(), mail.id ?? 0)
    // Somebody else has put him on file, where he would stand twice.
    if (now && hasCustomer(now)) {
      Object.assign(mail, now)
      showWarningToast(translateKey('mail.changed_meanwhile'))
      return undefined
    }
    const person = await describeCounterpart(mail)
    const filing = filingOf(person)
    const chosen = 'customerId' in filing ? filing.customerId : undefined
    return { person, filing, chosen, known: chosen && (await findContact(chosen, person.address)) }
  })
  if (!found) return
  const { person, filing, chosen, known } = found
  const { name: linkname, address } = person
  // An earlier mail has put him there.
  if (chosen && known) {
    const link = { id: chosen, contact: known, chosen }
    await showLinking(() => linkMail(mail, address, link))
    return
  }
  const contact = { linkname, linkemail: address }
  const { customerId, guids } = await openCustomerEditPage(filing, [contact])
  // Whoever has saved nothing has nobody on file.
  if (customerId > 0) await linkMail(mail, address, { id: customerId, guid: guids[0], chosen })
}

/** Who at a customer has an address; 0: nobody. */
async function findContact(bill_id: number, address: string) {
  const contacts = await currentSession().loadDataList('customer/contact', { data: { bill_id } })
  const hasAddress = ({ linkemail }: JsonMap) =>
    bareAddresses(textOf(linkemail)).some((one) => equalsIgnoringCase(one, address))
  return Number(contacts.find(hasAddress)?.linkid ?? 0)
}

interface CustomerLink {
  id: number
  contact?: number | null
  /** By which the server knows a contact that was saved just now. */
  guid?: string | undefined
  /** The customer as the user has named him, whatever the server says. */
  chosen?: number | undefined
}

/** Tells the server whose mail it is, and takes over whose it is then; answers whether that is anybody's. */
async function linkMail(
  mail: MailRecord,
  email: string,
  { id, contact = null, guid, chosen }: CustomerLink,
) {
  const data = {
    mail_id: mail.id,
    customer_id: id,
    contact_id: contact,
    email,
    ...(guid && { guid }),
  }
  const answer = await currentSession().writeData('mail/update-customer-contact', { data })
  // It knows nobody, and neither does the user: the mail stays whose it is.
  if (!answer || !(chosen || Object.keys(answer).length)) return false
  const link = readFields(answer, linkFields)
  const cust_id = chosen ?? link.customer_id ?? 0
  // What the answer leaves out stays, unless it was that of another customer.
  if (cust_id !== mail.cust_id) {
    Object.assign(mail, { customer_name: null, customer_short_name: null, customer_code: null })
  }
  mail.cust_id = cust_id
  mail.contact_id = link.contact_id ?? 0
  mail.customer_name = link.customer_name ?? mail.customer_name
  mail.customer_short_name = link.short_name ?? mail.customer_short_name
  mail.customer_code = link.customer_code ?? mail.customer_code
  return hasCustomer(mail)
}

/** Some accounts get their mails through others, whose senders are no customers. */
const ANSWERED_ELSEWHERE = 1

async function findCounterpart(mail: MailRecord) {
  const { in_out, account, op_code, from_addr, reply_addr, to_addr } = mail
  if (in_out === '1') return splitMailAddressList(to_addr)[0] ?? ''
  const accounts = await mailService().fetchReceiveAccounts(op_code || undefined)
  const receiver = accounts.find(({ email_addr }) => equalsIgnoringCase(email_addr, account))
  const sender = receiver?.email_from_type === ANSWERED_ELSEWHERE ? reply_addr : undefined
  return (sender || from_addr || '').trim()
}

async function describeCounterpart(mail: MailRecord) {
  const { name, address } = parseNamedMailAddress(await findCounterpart(mail))
  return { name: name || address.split('@')[0]?.trim() || address, address }
}
