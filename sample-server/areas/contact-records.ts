// What else is done with the records of contacts: the rest every module has.
import { modes } from '../bills/edit-fields.ts'
import { mayEdit, refuse, requireRight } from '../bills/rights.ts'
import { goneRecord, RecordSave } from '../bills/save.ts'
import { call, malformedField, type Area } from '../calls.ts'
import { contactInfo, contactRecordFields } from '../data/modules/contact-info.ts'
import type { Row } from '../data/modules/module.ts'
import type { User } from '../data/users.ts'
import type { Store } from '../store.ts'
import { findRecord } from './bills.ts'

/** A new record has the fields that a company has added among the others, and a number for what is kept as a text. */
function setApart({ reminded = null, ...sent }: Row) {
  if (reminded !== null && typeof reminded !== 'number') {
    throw malformedField('reminded', { zh: '整数', en: 'a whole number' })
  }
  const added = contactRecordFields.filter(({ definition }) => definition.is_custom)
  const fields: Row = { ...sent, reminded: reminded === null ? null : `${reminded}` }
  const custom_fields = added.flatMap(({ name }) => {
    const { [name]: value } = fields
    delete fields[name]
    return value === undefined ? [] : [{ name, value }]
  })
  return { fields, custom_fields }
}

export default (store: Store): Area => {
  const records = store.recordsOf(contactInfo)

  const find = (user: User, id: number) => {
    const row = findRecord(records, user, id)
    if (!row) throw goneRecord()
    if (!mayEdit(user, contactInfo, row)) refuse()
    return row
  }

  const mark = (isfinished: 0 | 1) =>
    call({ id: 'integer' }, ({ body, account: { user } }) => {
      records.put({ ...find(user, body.id), isfinished, reminded: isfinished ? '0' : '1' })
      return true
    })

  return {
    'message/mark-contact-finished': mark(1),
    'message/mark-contact-unfinished': mark(0),

    // The list and the page of a record name the one to be deleted in different ways.
    'trace/save': call(
      {
        edit_mode: 'integer',
        fields: 'map',
        comment: 'maps?',
        id: 'integer?',
        bill_id: 'integer?',
      },
      ({ body, account: { user } }) => {
        const { edit_mode, fields, comment } = body
        if (edit_mode === modes.remove) {
          requireRight(user, contactInfo.deleteRight ?? contactInfo.editRight)
          const { id } = find(user, Number(body.bill_id ?? body.id ?? 0))
          records.remove(Number(id))
          return true
        }
        const save = new RecordSave(records, user, 0)
        const entries = comment?.map((entry) => Object.assign(entry, { id: -1 }))
        save.change({ edit_mode: modes.add, ...setApart(fields), comment: entries })
        save.write()
        return true
      },
    ),
  }
}
