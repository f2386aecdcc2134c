import { editModes } from '@/core/edit-modes'
import { formatDateText } from '@/core/dates'
import { textOf, type JsonMap } from '@/core/json'
import { moduleIds } from '@/core/module-ids'
import type { ModuleDefinition } from '@/bills/definition'
import type { Bill } from '@/bills/model/bill'
import { ModuleForms } from '@/forms/structures/module-forms'
import contactInfo from '.'
import { commentTexts, contactRecordComments } from './contact-comments'
import { contactValues } from './contact-fields'

/** The forms by which a customer's page shows what was said to him. */
class CustomerContactForms extends ModuleForms {
  protected override async fetchStructure() {
    return { name: 'contact_info', form_id: 10065, form_id_edit: 10066 }
  }
}

/** Notes a contact with the customer in front. Once it is stored, it is a record like any other. */
export default {
  ...contactInfo,
  title: 'customer.customer_contact',
  createForms: () => new CustomerContactForms(moduleIds.customer, 'customer'),
  blocks: { comment: { ...contactRecordComments, isImplied: true } },
  buildOwnSave: (bill) => (bill.id > 0 ? undefined : { path: 'trace/save', data: newRecord(bill) }),
} satisfies ModuleDefinition

function newRecord({ head, blocks }: Bill): JsonMap {
  const comments = blocks.flatMap(({ table }) => [...table.rows.values()])
  // Those that the company has added have no place of their own here.
  const fields = contactValues(head?.fields ?? [])
  const { custid } = head?.data ?? {}
  return {
    edit_mode: editModes.added,
    fields: {
      ...fields,
      custid: Number(custid),
      reminded: fields.reminded && Number(fields.reminded),
      contacttime: textOf(fields.contacttime) || formatDateText(new Date()),
    },
    comment: comments.map(({ recordId: id, data }) => ({
      edit_mode: editModes.added,
      fields: { id, custcontactid: -1, ...commentTexts(data) },
    })),
  }
}
