import { formatDateText } from '@/core/dates'
import { textOf, type JsonMap } from '@/core/json'
import type { ModuleDefinition } from '@/bills/definition'
import type { Bill } from '@/bills/model/bill'
import contactInfo from '.'
import { commentTexts, contactRecordComments } from './contact-comments'
import { normalizeContactFields } from './contact-fields'

/** Notes a contact with the customer in front. Once it is stored, it is a record like any other. */
export default {
  ...contactInfo,
  title: 'customer.customer_contact',
  blocks: { comment: { ...contactRecordComments, isImplied: true } },
  buildOwnSave: (bill) => (bill.id > 0 ? undefined : { path: 'trace/save', data: newRecord(bill) }),
} satisfies ModuleDefinition

function newRecord({ head, blocks }: Bill): JsonMap {
  const comments = blocks.flatMap(({ table }) => [...table.rows.values()])
  const fields = head ? normalizeContactFields(head) : {}
  const { custid } = head?.data ?? {}
  return {
    edit_mode: 1,
    fields: {
      ...fields,
      custid: Number(custid),
      contacttime: textOf(fields.contacttime) || formatDateText(new Date()),
    },
    comment: comments.map(({ recordId: id, data }) => ({
      edit_mode: 1,
      fields: { id, custcontactid: -1, ...commentTexts(data) },
    })),
  }
}
