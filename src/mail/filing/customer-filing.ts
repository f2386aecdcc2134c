import { newDatedGuid } from '@/core/text/dated-guid'
import { openCustomerWith } from '@/crm/open-customer'
import { translateKey } from '@/core/translations'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { pickDictionaryItems } from '@/dict/picker'
import { waitForResult } from '@/ui/overlay/run-operation'

interface NewContact {
  linkname: string
  linkemail: string
}

/** Where contacts are put on file: at a known customer, or at a new one with that name. */
export type CustomerFiling = { customerId: number } | { customerName: string }

/** Lets the user choose a customer; undefined when he did not. */
export async function pickCustomerId() {
  const dictionary = await waitForResult(async () => {
    const found = await dictionaryCache().loadDictionary('DictCustFast')
    if (!found) throw new Error(translateKey('mail.selection_dictionary_fail'))
    return found
  })
  if (!dictionary) return undefined
  const title = translateKey('mail.select_customer')
  const customers = await pickDictionaryItems('DictCustFast', { title })
  const id = Number(customers?.[0]?.key)
  return id > 0 ? id : undefined
}

/**
 * Opens a customer with new contacts, for the user to look over and to save. Answers the customer's id, -1 if he was not
 * saved, and how the server knows the contacts.
 */
export async function openCustomerEditPage(filing: CustomerFiling, contacts: NewContact[]) {
  const rows = contacts.map((contact) => ({ ...contact, recguid: newDatedGuid() }))
  let customerId = -1
  const opener = {
    onRecordSaved: (id: number) => void (customerId = id),
    onRowsChanged: () => {},
  }
  const name = 'customerName' in filing ? filing.customerName : ''
  const known = { customer: { custname: name, shortname: name }, contacts: rows }
  const id = 'customerId' in filing ? filing.customerId : -1
  await openCustomerWith(known, { id, opener })
  return { customerId, guids: rows.map(({ recguid }) => recguid) }
}
