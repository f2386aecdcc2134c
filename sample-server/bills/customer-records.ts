/*
 * Keeps a customer's contacts in the records of another module, contacts, and not below the
 * customer. Reads and writes of contact_info and comment go there, through the contacts that name
 * the customer in custid and have status '0'. Other tables stay with the base class.
 */
import type { BillModule, Row } from '../data/modules/module.ts'
import { ModuleRecords } from './records.ts'

/** Customers, with what was said to them: records of their own, which other people comment on. */
export class CustomerRecords extends ModuleRecords {
  constructor(
    module: BillModule,
    private readonly contacts: ModuleRecords,
  ) {
    super(module)
  }

  override rowsOf(table: string, head: Row): Row[] {
    if (table === 'contact_info') return this.contactsOf(head)
    if (table !== 'comment') return super.rowsOf(table, head)
    return this.contactsOf(head).flatMap((contact) => this.contacts.rowsOf(table, contact))
  }

  override putRows(table: string, head: Row, rows: Row[]) {
    if (table === 'contact_info') return this.putContacts(head, rows)
    if (table === 'contact') {
      return super.putRows(
        table,
        head,
        rows.map((row) => ({ ...row, linkid: row.id, customerid: head.id })),
      )
    }
    if (table !== 'comment') return super.putRows(table, head, rows)
    // Each contact gets its own comments, even if there are none; rows that name no present
    // contact are dropped. So contacts have to be put before their comments.
    for (const contact of this.contactsOf(head)) {
      const own = rows.filter(({ custcontactid }) => custcontactid === contact.id)
      this.contacts.putRows(table, contact, own)
    }
  }

  override newRowId(head: Row) {
    // Contact rows become records of contacts under these ids, so a new id must be free there too:
    // with nextId 58, 57 is noted and the result is at least 58.
    this.noteRowIds(head, [this.contacts.nextId - 1])
    return super.newRowId(head)
  }

  private contactsOf({ id }: Row) {
    return this.contacts.all.filter(({ custid, status }) => custid === id && status === '0')
  }

  private putContacts(head: Row, rows: Row[]) {
    const kept = new Set(rows.map(({ id }) => id))
    for (const { id } of this.contactsOf(head)) if (!kept.has(id)) this.contacts.remove(Number(id))
    const whose = { custid: head.id, customerid: head.id, custname: head.custname }
    // The customer's columns and the status come last and win over what the row says; isfinished
    // is a mere default.
    for (const row of rows) this.contacts.put({ isfinished: 0, ...row, ...whose, status: '0' })
  }
}
