/*
 * Fetches the comments on a customer's contact records and turns those of one record into save
 * entries. Rows belong to a record when their custcontactid equals its id, both when they are
 * linked and when they are saved. Modified rows come first in the payload, removed ones after
 * them.
 */
import { editModes } from '@/core/edit-modes'
import { moduleIds } from '@/core/module-ids'
import type { JsonMap } from '@/core/json'
import type { BillBlock } from '@/bills/model/bill-block'
import type { BlockKind } from '@/bills/model/block-kind'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { commentsPart, commentTexts } from '../contact-info/contact-comments'

/** The comments on the contact records of a customer. */
export const contactComments: BlockKind = {
  ...commentsPart,
  isImplied: true,
  path: 'customer/get-contact-info-comment',
  query: (_block, record) => ({ bill_id: Number(record?.id ?? 0), module_id: moduleIds.customer }),
  link: { field: 'custcontactid', parentField: 'id' },
  detailRoute: '/Spec/view',
  buildPayload,
}

function buildPayload({ name, table }: BillBlock, parent?: RecordRowModel): JsonMap {
  // The value may be text: '12' matches recordId 12. Without a parent nothing matches, since no
  // number equals undefined.
  const isOfParent = ({ data }: RecordRowModel) => Number(data.custcontactid) === parent?.recordId
  const changed = [...table.rows.values()].filter((row) => row.isModified && isOfParent(row))
  const removed = [...table.removedRows.values()].filter(isOfParent)
  const entries = [
    ...changed.map(({ recordId: id, isNew, data }) => {
      const { custcontactid } = data
      return toEntry(isNew ? editModes.added : editModes.changed, {
        id,
        custcontactid,
        ...commentTexts(data),
      })
    }),
    ...removed.map(({ recordId: id }) =>
      toEntry(editModes.removed, { id, ...(parent?.isModified && { status: '1' }) }),
    ),
  ]
  // Without entries even the block's name is left out, so the values of this object flatten to an
  // empty list.
  return entries.length ? { [name]: entries } : {}
}

const toEntry = (edit_mode: number, fields: JsonMap) => ({
  edit_mode,
  fields: { ...fields, edit_mode },
})
