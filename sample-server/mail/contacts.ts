import type { ModuleRecords } from '../bills/records.ts'
import type { Row } from '../data/modules/module.ts'

/** Names and addresses are the same in capitals, and with blanks around them. */
export const plain = (text: unknown) => `${text ?? ''}`.trim().toLowerCase()

/** People have several of them in one field. */
export const addressesIn = (field: unknown) =>
  plain(field)
    .split(/[;,\s]+/)
    .filter(Boolean)

/** Whom the company can write to at its customers. */
export class Contacts {
  constructor(private readonly customers: () => ModuleRecords) {}

  get all() {
    const records = this.customers()
    return records.all.flatMap((customer) =>
      records.rowsOf('contact', customer).map((contact) => ({ customer, contact })),
    )
  }

  /** The customer whose contact has an address, in the fields of a mail. */
  find(address = '') {
    return address
      ? this.fieldsOf(({ linkemail }) => addressesIn(linkemail).includes(plain(address)))
      : undefined
  }

  /** The same for many mails in a row. */
  rememberingFind() {
    const found = new Map<string | undefined, ReturnType<Contacts['find']>>()
    return (address?: string) => {
      if (!found.has(address)) found.set(address, this.find(address))
      return found.get(address)
    }
  }

  /** The same of the contact with an id. */
  findById(contactId: number) {
    return this.fieldsOf(({ id }) => id === contactId)
  }

  /** A customer in the fields of a mail, whoever writes it for him. */
  findCustomer(id: unknown) {
    const customer = this.customers().all.find((other) => other.id === id)
    return customer && fieldsOfCustomer(customer)
  }

  private fieldsOf(isMeant: (contact: Row) => boolean) {
    const known = this.all.find(({ contact }) => isMeant(contact))
    if (!known) return undefined
    return { ...fieldsOfCustomer(known.customer), contact_id: Number(known.contact.id) }
  }
}

const fieldsOfCustomer = (customer: Row) => ({
  cust_id: Number(customer.id),
  customer_code: customer.custno,
  customer_name: customer.custname,
  customer_short_name: customer.shortname,
  country: customer.country,
  cust_op_code: customer.opcode,
})
