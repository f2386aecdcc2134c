/*
 * Describes the comments on a contact record as rows of a bill: their text columns and, for the
 * record's own page, also the request that loads them and what is saved of each. The part without
 * a path is the base that the fuller one spreads.
 */
import type { JsonMap } from '@/core/json'
import type { BlockKind } from '@/bills/model/block-kind'
import { parseFieldDefinitions } from '@/forms/fields/definition'

const textFields = ['opcode', 'opname', 'createtime', 'edittime', 'comments', 'status']

/** What colleagues say to a contact record. */
export const commentsPart = {
  type: 'comments',
  caption: 'customer.annotation',
  isAlwaysEdited: true,
  fields: parseFieldDefinitions(
    textFields.map((field_name) => ({ field_name, sys_type: 'nvarchar' })),
  ),
  // Servers have their own clocks.
  knownBy: ['opcode', 'comments'],
} satisfies BlockKind

/** The same on its own page. */
export const contactRecordComments: BlockKind = {
  ...commentsPart,
  path: 'message/get-contact-info-comment',
  query: ({ bill }) => ({ bill_id: bill.id }),
  masterKey: 'custcontactid',
  savedWith: ({ recordId: id, data }, { bill }) => ({
    ...commentTexts(data),
    id,
    custcontactid: bill.id,
  }),
}

/**
 * Status goes out as '0', whatever the row holds; the keys are left to the caller.
 */
export const commentTexts = ({ opcode, opname, createtime, edittime, comments }: JsonMap) => ({
  opcode,
  opname,
  createtime,
  edittime,
  comments,
  status: '0',
})
