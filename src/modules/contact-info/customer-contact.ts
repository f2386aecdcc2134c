import { formatDateText } from '@/core/dates'
import { isJsonMap, textOf, type JsonMap } from '@/core/json'
import type { ModuleDefinition } from '@/bills/definition'
import type { Bill } from '@/bills/model/bill'
import contactInfo, { ContactRecordForms } from '.'
import { commentTexts, contactRecordComments } from './contact-comments'
import { contactValues } from './contact-fields'

/** What a company has added to the records besides fields has no place in a new one. */
class NewContactForms extends ContactRecordForms {
  protected override async fetchStructure() {
    const structure = await super.fetchStructure()
    const sub = isJsonMap(structure?.sub) ? structure.sub : {}
    return structure && { ...structure, sub: { fix_form: sub.fix_form } }
  }
}

const { module_id, module_name } = contactInfo

/** Notes a contact with the customer in front. Once it is stored, it is a record like any other. */
export default {
  ...contactInfo,
  title: 'customer.customer_contact',
  createForms: () => new NewContactForms(module_id, module_name),
  blocks: { comment: { ...contactRecordComments, isImplied: true } },
  buildOwnSave: (bill) => (bill.id > 0 ? undefined : { path: 'trace/save', data: newRecord(bill) }),
} satisfies ModuleDefinition

function newRecord({ head, blocks }: Bill): JsonMap {
  const comments = blocks.flatMap(({ table }) => [...table.rows.values()])
  // Those that the company has added have no place of their own here.
  const fields = contactValues(head?.fields ?? [])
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
