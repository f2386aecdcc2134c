/*
 * Decides before sending whether the recipients of a mail may get it under the company's mail
 * rules. The rules are read first and may settle the matter alone; otherwise the server checks the
 * addresses and its rows are sorted into unfiled ones and those of somebody else's customers. The
 * latter stop the mail, while the former can lead to a dialog that opens the filing pages. Only a
 * true answer lets the mail go.
 */
import { textOf } from '@/core/json'
import { currentSession } from '@/core/session'
import { equalsIgnoringCase } from '@/core/text'
import { asExclamation, asQuestion, translateKey } from '@/core/translations'
import { showConfirmDialog } from '@/ui/dialogs'
import { showErrorSnackBar, showWarningToast } from '@/ui/overlay'
import { waitForResult } from '@/ui/overlay/run-operation'
import { isForcedCopyAddress, type MailControlSet } from '../accounts/control-set'
import { secretAddresses } from '../accounts/secret-addresses'
import { openCustomerEditPage, pickCustomerId } from '../filing/customer-filing'
import { mailService } from '../mail-service'
import {
  nameOrAddress,
  parseNamedMailAddress,
  splitMailAddressList,
  type MailAddress,
} from '../mime/addresses'
import type { MailRecord } from '../record/mail-record'

/**
 * Whether the company's rules let a mail go to its recipients; tells the user why not. Whom nobody has on file he may
 * put there at once, and then send again.
 */
export async function checkRecipientsFiled(
  recipients: readonly MailAddress[],
  subjectNote: string | null | undefined,
): Promise<boolean> {
  const rules = await mailService().getMailControlSet()
  // Comes before the test of the limits, so a missing note stops a mail even where no recipient
  // would be checked.
  if (rules?.send_need_sub_note && !subjectNote) {
    showWarningToast(asExclamation(translateKey('mail.please_set_label')))
    return false
  }
  // Without rules, or with neither limit switched on, the server isn't asked at all.
  if (!rules || (rules.send_limit !== 1 && rules.send_exists_cust === '0')) return true
  const asked = recipients
    .map(({ address }) => address)
    .filter((address) => !isForcedCopyAddress(rules, address))
  // With nobody but forced copy addresses left there is nothing to check.
  if (!asked.length) return true

  const found = await waitForResult(() => runMailSendCheck(rules, asked))
  // An empty list is truthy and goes on as "no objections"; only a check without a result stops
  // here.
  if (!found) return false
  const emailsOf = (type: number) =>
    found.filter(({ check_type }) => check_type === type).map(({ email }) => email)
  const [unfiled, foreign] = [emailsOf(1), emailsOf(2)]
  // One such address stops the whole mail, before any unfiled one is offered for filing.
  if (foreign.length) {
    const people = secretAddresses().coverIn(foreign.join('\n'))
    showErrorSnackBar(`${translateKey('mail.filed_by_someone_else')}:\n${people}`)
    return false
  }
  // "1" stops a mail to unfiled addresses, "2" leaves it to the user; with other values they don't
  // matter.
  const isFree = rules.send_exists_cust === '2'
  if (!unfiled.length || (rules.send_exists_cust !== '1' && !isFree)) return true
  // The server returns bare addresses, perhaps in other capitals, so the names come from the
  // recipients; an address that isn't found among them goes on without a name.
  const people = unfiled.map(
    (email) =>
      recipients.find(({ address }) => equalsIgnoringCase(address, email)) ?? {
        name: '',
        address: email,
      },
  )
  // Filing somebody still answers false; true needs both "2" and the choice to continue.
  return (await offerFiling(people, { showContinue: isFree })) && isFree
}

/** What the server has against the recipients. */
async function runMailSendCheck(rules: MailControlSet, addresses: readonly string[]) {
  const { send_limit, cust_type_range, send_exists_cust, exists_cust_check_type } = rules
  const rows = await currentSession().loadDataList('mail/send-check', {
    data: {
      email: addresses.join(','),
      send_limit,
      cust_type_range,
      send_exists_cust,
      exists_cust_check_type,
    },
  })
  return rows.map(({ email, check_type }) => ({
    email: textOf(email),
    /** 1: on nobody's file; 2: on that of somebody else's customer. */
    check_type: Number(check_type),
  }))
}

/** All to whom a stored mail goes. */
export function recipientsOf({ to_addr, cc_addr, bcc_addr }: MailRecord) {
  const entries = [to_addr, cc_addr, bcc_addr].flatMap(splitMailAddressList)
  return entries.map((entry) => parseNamedMailAddress(entry))
}

/** Answers whether the user wants to send all the same. */
async function offerFiling(
  people: readonly MailAddress[],
  { showContinue }: { showContinue: boolean },
) {
  // Only the text shown is covered; the contacts below keep the real addresses.
  const addresses = secretAddresses().coverIn(people.map(({ address }) => address).join('\n'))
  const unknown = `${translateKey('mail.email_not_file')}:\n${addresses}`
  const question = asQuestion(`${unknown}\n${translateKey('mail.whether_new')}`)
  const answer = await showConfirmDialog(question, {
    yesText: translateKey('mail.new_customer'),
    noText: translateKey('mail.new_contact'),
    continueText: translateKey('mail.continue'),
    showCancel: true,
    showContinue,
  })
  const contacts = people.map((person) => ({
    linkname: nameOrAddress(person),
    linkemail: person.address,
  }))
  if (answer === 'yes') {
    // A name is proposed for a single contact only: with two, the customer's name starts empty.
    const customerName = contacts.length === 1 ? (contacts[0]?.linkname ?? '') : ''
    await openCustomerEditPage({ customerName }, contacts)
  }
  if (answer === 'no') {
    const customerId = await pickCustomerId()
    // Without a chosen customer no page opens, and the mail stays unsent all the same.
    if (customerId) await openCustomerEditPage({ customerId }, contacts)
  }
  return answer === 'other'
}
