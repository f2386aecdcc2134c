/*
 * Builds the save data of a customer's contacts, with the comments nested under the contact they
 * belong to. Removed contacts come first, then those that were modified or have comments to send;
 * a contact touched in neither way is left out.
 */
import { editModes } from '@/core/edit-modes'
import { formatDateText } from '@/core/dates'
import { textOf, type JsonMap } from '@/core/json'
import { currentSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import { plainChangeLine } from '@/bills/edit/save/change-log'
import { buildBlockSavePayload } from '@/bills/edit/save/save-body'
import { toFilledField } from '@/bills/edit/save/saved-value'
import type { BillBlock } from '@/bills/model/bill-block'
import type { FormField } from '@/forms/record/form-field'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { normalizeContactFields } from '../contact-info/contact-fields'

/** What a save says of a customer's contacts, and of what was said to them. */
export function buildContactPayload(block: BillBlock): JsonMap {
  const { name, table, keyField, kind, childBlocks } = block
  const { masterKey = '' } = kind
  // Companies can add tables beside them, and contacts themselves have none.
  const comments = childBlocks.find((child) => child.kind.type === 'comments')
  const removed = [...table.removedRows.values()].map(({ recordId: id, data }) => ({
    edit_mode: editModes.removed,
    id,
    fields: { [keyField]: id, [masterKey]: data[masterKey] ?? null },
    log_info: `${translateKey('customer.app_deletion')}:`,
  }))
  const kept = [...table.rows.values()].flatMap((row) => {
    // Asked for even when the contact itself is unmodified, since a changed comment can reach the
    // server only inside the entry of its contact.
    const comment = comments ? Object.values(buildBlockSavePayload(comments, row)).flat() : []
    if (!row.isModified && !comment.length) return []
    // Where there is a comments block, a modified contact carries the key comment even if the list
    // is empty.
    return [{ ...contactEntry(block, row), ...(comments && { comment }) }]
  })
  return { [name]: { data: [...removed, ...kept] } }
}

function contactEntry({ entry, bill }: BillBlock, row: RecordRowModel) {
  const { recordId: id, isNew, isModified } = row
  // Such a contact is here only for its comments, so it goes out with its id and no fields.
  if (!isModified) return { edit_mode: editModes.unchanged, id, fields: {}, custom_fields: [] }
  const { userName: opcode, personal_name: opname } = currentSession()
  const isCustom = ({ definition }: FormField) => definition.is_custom
  const changes = row.fields
    .filter(({ assigned }) => assigned)
    .map((field) => `${plainChangeLine(field)} `)
  // Later keys win over the normalized ones: a new contact takes the bill's id and the signed-in
  // user, whatever the row holds. A changed one keeps its author, and an empty contacttime becomes
  // the present date.
  return {
    edit_mode: isNew ? editModes.added : editModes.changed,
    id,
    fields: {
      ...normalizeContactFields(row),
      ...(isNew && { custid: bill.id, opcode, opname }),
      contacttime: textOf(row.data.contacttime) || formatDateText(new Date()),
    },
    custom_fields: row.fields.filter(isCustom).map(toFilledField),
    log_info: `APP编辑${textOf(entry.caption)} ${changes.join('')}`,
  }
}
