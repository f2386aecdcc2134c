import { textOf, type JsonMap } from '@/core/json'
import { findEntriesOf } from '@/bills/rules/field-rules'
import type { RunImport } from '@/bills/model/field-rule'

/** Fills a contract from a contact of its customer. */
export const contactImport = 170011

/** A quotation only names its contact: the contract takes up what is known of him. */
export async function importQuotedContact({ custid, linker }: JsonMap, runImport: RunImport) {
  const contacts = await findEntriesOf('DictCustLinkerFast', textOf(custid))
  const contact = contacts.find(({ value }) => value === linker)
  if (contact) await runImport(contactImport, contact.key)
}
