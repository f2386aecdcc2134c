import { askedOwners, hasRight, mayEdit, seenOwners } from '../bills/rights.ts'
import { call, freeCall, malformedField, Refusal, type Area } from '../calls.ts'
import { customer } from '../data/modules/customer.ts'
import type { Row } from '../data/modules/module.ts'
import type { User } from '../data/users.ts'
import { listFields, queryRows, searchRows } from '../lists.ts'
import type { Store } from '../store.ts'
import { columnsIn, findRecord, showPage, visibleRows } from './bills.ts'
import { mayChange } from './saves.ts'

/** The kinds of lists by their numbers: what a user looks after, and what nobody does. */
const ownList = 0
const publicPool = 1
/** Those whom others share with him, and he with others. */
const sharedList = 4
const lentList = 7
/** ... and those whom he has marked, by the kind of the mark. */
const markedLists: Record<number, string> = { 2: '0', 3: '1' }

/** What the list of duplicates can be asked for, with the columns that it looks into. */
const duplicateColumns: Record<string, string> = {
  cust_name: 'custname',
  contact_name: 'linkname',
  contact_mobile: 'linkmobile',
  contact_email: 'linkemail',
}

export default (store: Store): Area => {
  const records = store.recordsOf(customer)
  const isLent = (user: User, { id, opcode }: Row) =>
    opcode === user.code && store.customerShares.membersOf(Number(id)).length > 0
  return {
    'customer/batch-get': call(
      {
        ...listFields,
        op_code: 'text?',
        list_type: 'integer',
        contain_self_public: 'flag',
        group_type: 'integer?',
      },
      ({ body, account: { user } }) => {
        const codes = (body.op_code ?? '').split(',').filter(Boolean)
        const isAsked = askedOwners(codes)
        const marked = store.customerMarks.filter(
          (mark) => mark.user === user.code && mark.kind === markedLists[body.list_type],
        )
        const isListed = (row: Row) => {
          const isShared = row.opcode !== user.code && records.isSharedWith(user, row)
          if (body.list_type === sharedList) return isShared && row.status === '0'
          if (body.list_type === lentList) return isLent(user, row)
          if (body.list_type === ownList) return row.status === '0'
          if (marked.some(({ cust_id }) => cust_id === row.id)) return row.status === '0'
          if (body.list_type !== publicPool || row.status !== '2') return false
          return body.contain_self_public || row.opcode !== user.code
        }
        const rows = visibleRows(records, user).filter(
          (row) =>
            isListed(row) &&
            (!body.group_type || row.grouptype === `${body.group_type}`) &&
            // Nobody looks after those in the pool.
            ([publicPool, sharedList].includes(body.list_type) || isAsked(row.opcode)),
        )
        const sort = body.sort?.length ? body.sort : [{ field_name: 'id', order: 1 }]
        return showPage(queryRows(rows, { ...body, sort }, columnsIn(customer)), customer, user)
      },
    ),

    // Also tells of customers that somebody else looks after: that is what it is for.
    'customer/repeat-check': freeCall(({ body, account: { user } }) => {
      const [[name, text] = ['', '']] = Object.entries(body)
      const column = duplicateColumns[name]
      if (!column || typeof text !== 'string' || Object.keys(body).length > 1) {
        throw malformedField('cust_name', {
          zh: '唯一的查重条件',
          en: 'the one thing to look for, or another of its kind',
        })
      }
      const rows = name === 'cust_name' ? records.all : records.all.flatMap(contactsOf)
      const isOwn = mayEdit(user, customer) ? seenOwners(user, customer) : () => false
      return searchRows(rows, text, [column])
        .slice(0, 50)
        .map((row) => ({ ...row, ...customer.forUser?.(row, isOwn(row.opcode)) }))
    }),

    // The companies of a group; these customers stand for themselves.
    'customer/child': call({ bill_id: 'integer' }, ({ body, account }) => {
      const head = findRecord(records, account.user, body.bill_id)
      const [contact] = head ? contactsOf(head) : []
      return head ? [{ ...head, telno: contact?.linktel, openbank: 'Deutsche Handelsbank' }] : []
    }),

    // The comments on a contact record.
    'customer/get-contact-info-comment': call(
      { bill_id: 'integer', module_id: 'integer' },
      ({ body, account }) =>
        visibleRows(records, account.user)
          .flatMap((head) => records.rowsOf('comment', head))
          .filter(({ custcontactid }) => custcontactid === body.bill_id),
    ),

    'customer/allowed-edit': call({ bill_id: 'integer' }, ({ body, account: { user } }) => {
      const row = findRecord(records, user, body.bill_id)
      const allowed_edit =
        !!row && hasRight(user, customer.editRight) && mayChange(store, user, customer, row)
      return { allowed_edit }
    }),

    // The contact's phone and address are hidden from those who may not work with the customer.
    'common/cache-data': call({ table_name: 'texts' }, ({ body }) => {
      const [name] = body.table_name
      if (name !== 'Important_Fields') {
        throw new Refusal(404, { zh: `没有数据 ${name}`, en: `There is no such data: ${name}` })
      }
      return {
        Important_Fields: [
          { importantdetailid: 1000101, checked: '1', fieldname: 'TelNo' },
          { importantdetailid: 1000101, checked: '1', fieldname: 'Address' },
          { importantdetailid: 1000101, checked: '0', fieldname: 'City' },
          { importantdetailid: 1000102, checked: '1', fieldname: 'LinkEmail' },
        ],
      }
    }),
  }

  function contactsOf(head: Row): Row[] {
    return records
      .rowsOf('contact', head)
      .map((contact) => ({ ...head, ...contact, id: head.id, linkid: contact.id }))
  }
}
