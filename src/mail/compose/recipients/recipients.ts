import { textOf, type JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { currentSession } from '@/core/session'
import { equalsIgnoringCase } from '@/core/text'
import { translateKey } from '@/core/translations'
import { pickDictionaryItems } from '@/dict/picker'
import { showBottomSheetPanel } from '@/ui/dialogs'
import type { PageRequest } from '@/ui/lists/paged-rows'
import { waitForResult } from '@/ui/overlay/run-operation'
import { openSelectionSheet } from '@/ui/sheets'
import type { MailControlSet } from '../../accounts/control-set'
import {
  extractAngleBracketAddress,
  parseNamedMailAddress,
  splitMailAddressList,
  type MailAddress,
} from '../../mime/addresses'

/** A contact of a customer, to be written to. */
export interface PickedContact {
  contact_id: number
  /** null: nobody knows whose he is. 0 would say that he is no customer's, and could hide his address. */
  customer_id: number | null
  name: string
  email: string
}

/** Enough to tell an address from a word that was typed in passing. */
export function isPlausibleMailAddress(text: string) {
  return /^[^@].*@[^@]*\.[^.@]{2,}$/.test(text) && text.length >= 6
}

const holdsAddress = (text: string) => text.includes('@') && text.includes('.')

/** Those whom a text names, as far as it has their addresses. */
export function splitEmailAddresses(text: string, name = ''): MailAddress[] {
  return splitMailAddressList(text)
    .filter(holdsAddress)
    .map((entry) => parseNamedMailAddress(entry, name))
}

/**
 * Adds those who were typed or pasted, and answers what of it is no address. Those from a column of a table have only
 * blanks between them.
 */
export function takeTypedRecipients(recipients: MailAddress[], text: string): string {
  const list = text.replace(/(@[^\s/@]+)[\s/]+(?=[^\s/<])/g, '$1;')
  const entries = splitMailAddressList(list)
  const isAddress = (entry: string) => isPlausibleMailAddress(extractAngleBracketAddress(entry))
  const named = entries.filter(isAddress).map((entry) => parseNamedMailAddress(entry))
  addNewRecipients(recipients, named)
  return entries.filter((entry) => !isAddress(entry)).join('; ')
}

/** Adds those whose address isn't there yet. */
export function addNewRecipients(recipients: MailAddress[], more: readonly MailAddress[]) {
  for (const entry of more) {
    const isKnown = recipients.some(({ address }) => equalsIgnoringCase(address, entry.address))
    if (!isKnown) recipients.push(entry)
  }
}

/** Whoever is known by his name is greeted by it, also where only his address was at hand. */
export function nameRecipients(recipients: readonly MailAddress[], name: string, email: string) {
  const own = splitEmailAddresses(email)
  for (const person of recipients) {
    const isMeant = own.some(({ address }) => equalsIgnoringCase(address, person.address))
    if (isMeant) person.name ||= name
  }
}

/**
 * The recipients that a list names, each once: who answers all may find the sender among them, too. `asStored`: also those
 * whose address the app would not take.
 */
export function readRecipients(text = '', { asStored = false } = {}) {
  const recipients: MailAddress[] = []
  const named = asStored
    ? splitMailAddressList(text).map((entry) => parseNamedMailAddress(entry))
    : splitEmailAddresses(text)
  addNewRecipients(recipients, named)
  return recipients
}

/** A list of recipients as a mail's record keeps it. */
export function writeRecipients(recipients: readonly MailAddress[]) {
  return recipients
    .map(({ name, address }) => (name ? `"${name.replaceAll('"', '')}" <${address}>` : address))
    .join(';')
}

/** Whom the typed text could mean. */
export async function findAddressSuggestions(pattern: string): Promise<MailAddress[]> {
  if (pattern.length < 2) return []
  try {
    return readPeople(
      await currentSession().loadDataList('mail/find-address', { data: { pattern } }),
    )
  } catch (error) {
    debugLog('find-address: ', error)
    return []
  }
}

/** Contacts of customers by name or address. */
export async function findContacts(
  pattern: string,
  { index, size, signal }: PageRequest<PickedContact>,
): Promise<PickedContact[]> {
  const data = { pattern, page_size: size, page_index: index, last_id: 0 }
  const rows = await currentSession().loadDataList('mail/pick-contact', { data, signal })
  return rows.map((row) => ({
    contact_id: Number(row.contact_id),
    customer_id: row.customer_id == null ? null : Number(row.customer_id),
    name: textOf(row.name),
    email: textOf(row.email),
  }))
}

/** Where recipients can be taken from; nothing chosen adds nobody. */
export const recipientSources: {
  caption: string
  pick: (rules?: MailControlSet) => Promise<MailAddress[]>
}[] = [
  { caption: 'mail.customer_contact', pick: pickContactRecipients },
  { caption: 'customer.user', pick: pickUserRecipients },
  { caption: 'customer.user_group', pick: pickUserGroupRecipients },
  { caption: 'mail.not_qirang_users', pick: pickOutsideRecipients },
  { caption: 'mail.mail_group', pick: pickMailGroupRecipients },
]

async function pickContactRecipients(rules?: MailControlSet) {
  const { default: picker } = await import('./RecipientContactPicker.vue')
  const options = { height: '90%' }
  const contacts = await showBottomSheetPanel<PickedContact[]>(picker, { rules }, options)
  return (contacts ?? []).flatMap(({ email, name }) => splitEmailAddresses(email, name))
}

async function pickUserRecipients() {
  const users = await pickDictionaryItems('DictUser', {
    title: translateKey('mail.select_user'),
    multiple: true,
  })
  if (!users?.length) return []
  return loadAddresses('mail/get-user-mails', { op_codes: users.map(({ key }) => key) })
}

async function pickUserGroupRecipients() {
  const title = translateKey('mail.select_user_group')
  const groups = await pickDictionaryItems('DictUserGroup', { title, multiple: true })
  if (!groups?.length) return []
  const data = { groups: groups.map(({ key }) => Number(key)) }
  return loadAddresses('mail/get-user-group-mails', data)
}

async function pickOutsideRecipients() {
  const title = translateKey('mail.select_not_qirang_users')
  const people = await pickDictionaryItems('DictPersonAddr', {
    title,
    multiple: true,
    withRows: true,
  })
  return (people ?? []).flatMap(({ value, extra }) =>
    splitEmailAddresses(textOf(extra?.emailaddr), value),
  )
}

async function pickMailGroupRecipients() {
  const rows = await loadRows('mail/get-mail-groups')
  if (!rows) return []
  const options = rows.map(({ id, name }) => ({ key: textOf(id), text: textOf(name) }))
  const title = translateKey('mail.select_mail_group')
  const groups = await openSelectionSheet(options, { title, multiSelect: true })
  if (!groups?.length) return []
  const data = { groups: groups.map(({ key }) => Number(key)) }
  return loadAddresses('mail/get-mail-group-mails', data)
}

async function loadAddresses(path: string, data: JsonMap) {
  return readPeople((await loadRows(path, data)) ?? [])
}

/** Some have several addresses, some none. */
const readPeople = (rows: readonly JsonMap[]) =>
  rows.flatMap(({ email, name }) => splitEmailAddresses(textOf(email), textOf(name)))

function loadRows(path: string, data?: JsonMap) {
  return waitForResult(({ signal }) => currentSession().loadDataList(path, { data, signal }))
}
