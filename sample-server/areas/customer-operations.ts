// What a salesperson does with a customer: marks him, gives him away, takes him out of the pool of those without one.
import { isDeepStrictEqual } from 'node:util'
import { findUser, mayEdit, refuse, requireRight } from '../bills/rights.ts'
import { call, existing, isMap, type Area } from '../calls.ts'
import { customer } from '../data/modules/customer.ts'
import type { Row } from '../data/modules/module.ts'
import type { User } from '../data/users.ts'
import { addressesIn, plain } from '../mail/contacts.ts'
import type { Store } from '../store.ts'
import { formatDateTime, type Language, type Text } from '../texts.ts'
import { findRecord } from './bills.ts'
import { mayChange } from './saves.ts'

const transferRight = 10013
const reviewRight = 10033
/**
 * The status of a customer whom nobody has. 'customer/public' sets it, 'customer/claim' insists on
 * it, and a claim that succeeds replaces it with '0'.
 */
const inPool = '2'
/**
 * The one review_type that hands the customer to the claimant; the others just clear the claim.
 */
const passed = 4

const gone: Text = { zh: '客户不存在', en: 'There is no such customer any more' }
/**
 * Starts with punctuation because it is joined to a sentence from findDouble that has none at its
 * end.
 */
const question: Text = { zh: '，是否继续保存？', en: '. Save all the same?' }

/** What is told of a customer who is claimed. */
const claimFields = {
  bill_id: 'integer',
  cust_no: 'text',
  group_type: 'text?',
  status: 'text',
  op_code: 'text?',
} as const

/** What a record that is compared says in a field. */
function valueIn({ columns }: Row, name: string): unknown {
  // Anything but a list of maps counts as no columns, so the value is then undefined.
  const fields = Array.isArray(columns) ? columns.filter(isMap) : []
  return fields.find(({ field_name }) => field_name === name)?.value
}

export default (store: Store): Area => {
  const records = store.recordsOf(customer)

  const find = (user: User, id: number) =>
    existing(findRecord(records, user, id), `客户 ${id}`, `customer ${id}`)

  /** Marks a customer for the user alone, or takes the mark away. */
  const mark = (kind: '0' | '1') =>
    call({ bill_id: 'integer', operator_type: 'integer' }, ({ body, account: { user } }) => {
      // Called for its refusal alone: a customer who is missing or hidden from the user can't be
      // marked.
      find(user, body.bill_id)
      const asked = { user: user.code, cust_id: body.bill_id, kind }
      // An equal mark is taken out first in both cases, so marking twice leaves one mark. The
      // comparison goes by content, since asked is a new object that is never identical to a
      // stored one.
      const others = store.customerMarks.filter((other) => !isDeepStrictEqual(other, asked))
      store.customerMarks = body.operator_type ? [asked, ...others] : others
      return {}
    })

  /** Answers for each customer whether it worked, or else why not. */
  function forEach(
    { data, language }: { data: { bill_id: number }[]; language: Language },
    change: (row: Row) => Text | undefined,
  ) {
    // Each customer is handled by himself, so one who is refused doesn't stop the rest. For that,
    // change has to return its reason and not throw it.
    const results = data.map(({ bill_id }) => {
      const row = records.find(bill_id)
      const refusal = row ? change(row) : gone
      return { bill_id, log_info: refusal?.[language] ?? '' }
    })
    // An empty log_info is what marks success, so a reason must never be an empty text.
    return {
      succeed: results.filter(({ log_info }) => !log_info),
      failed: results.filter(({ log_info }) => log_info),
    }
  }

  /** Which other customer is called the same, or has a contact with the same address. */
  function findDouble(id: number, cust: Row, contacts: Row[]): Text | undefined {
    // The customer himself is left out, or saving him unchanged would report him as his own
    // double.
    const others = records.all.filter((row) => row.id !== id)
    const name = plain(valueIn(cust, 'custname'))
    // An empty name matches nobody; without that test two customers without names would count as
    // doubles.
    const namesake = others.find(({ custname }) => name && plain(custname) === name)
    if (namesake) {
      const { custno } = namesake
      return { zh: `客户 ${custno} 同名`, en: `Customer ${custno} has the same name` }
    }
    const addresses = contacts.flatMap((contact) => addressesIn(valueIn(contact, 'linkemail')))
    const isKnown = ({ linkemail }: Row) =>
      addressesIn(linkemail).some((address) => addresses.includes(address))
    // Reached only if no name matched, and goes through the contacts of the other customers until
    // one shares an address with the contacts that were sent. Without such an owner the function
    // returns undefined.
    const owner = others.find((row) => records.rowsOf('contact', row).some(isKnown))
    return (
      owner && {
        zh: `客户 ${owner.custno} 的联系人使用相同邮箱`,
        en: `A contact of customer ${owner.custno} has the same address`,
      }
    )
  }

  return {
    'customer/check-field': call({}, () => [
      { id: 1, field_name: 'custname', kind: '0' },
      { id: 2, field_name: 'linkemail', kind: '1' },
    ]),

    // The first time it asks; whoever insists gets his way.
    'customer/check': call(
      {
        bill_id: 'integer',
        op_code: 'text?',
        confirm: {
          is_end: 'flag',
          is_email_suf: 'flag',
          result: 'flag',
          call_point: 'integer',
        },
        cust: 'map',
        contact: 'maps',
        customize_table: 'maps',
      },
      ({ body, language }) => {
        const double = findDouble(body.bill_id, body.cust, body.contact)
        // The question below is sent with call_point 1. When it comes back with that value, the
        // double is still looked for but no longer holds up the save.
        if (!double || body.confirm.call_point === 1) return { is_end: true, result: false }
        return {
          is_end: false,
          is_email_suf: false,
          result: false,
          call_point: 1,
          confirm_info: double[language] + question[language],
        }
      },
    ),

    'customer/get-common': call({ cust_id: 'integer' }, ({ account: { user } }) =>
      store.customerMarks
        .filter((mark) => mark.user === user.code)
        .map(({ cust_id, kind }) => ({ cust_id, kind })),
    ),
    'customer/common': mark('0'),
    'customer/attention': mark('1'),

    'customer/public': call(
      { bill_id: 'integer', reason: 'text' },
      ({ body, account: { user } }) => {
        const row = find(user, body.bill_id)
        if (!mayEdit(user, customer) || !mayChange(store, user, customer, row)) refuse()
        // Only the status and the date change. The former owner stays in the record until somebody
        // claims the customer.
        records.put({ ...row, status: inPool, inpubdate: formatDateTime(Date.now()) })
        return {}
      },
    ),

    'customer/transfer': call(
      { bill_id: 'integer', old_op_code: 'text', target_op_code: 'text' },
      ({ body, account: { user } }) => {
        // The right to transfer is checked before the customer is looked up; whether this very
        // customer may be changed is a second question, asked once he is found.
        requireRight(user, transferRight)
        const row = find(user, body.bill_id)
        if (!mayChange(store, user, customer, row)) refuse()
        const target = findUser(body.target_op_code)
        records.put({ ...row, opcode: target.code, opname: target.name })
        return {}
      },
    ),

    'customer/claim': call(
      { data: [{ ...claimFields, inpub_date: 'text?' }] },
      ({ body: { data }, account: { user }, language }) =>
        forEach({ data, language }, (row) => {
          // Each entry reads the record afresh. If a request names the same customer twice, the
          // first entry sets status '0' and the second ends up among the failed.
          if (row.status !== inPool) {
            const { custname } = row
            return { zh: `${custname} 已被其他人领取`, en: `Somebody else has claimed ${custname}` }
          }
          records.put({ ...row, status: '0', opcode: user.code, opname: user.name })
          return undefined
        }),
    ),

    'customer/review-claim': call(
      { review_type: 'integer', data: [{ ...claimFields, claim_op_code: 'text' }] },
      ({ body: { data, review_type }, account: { user }, language }) => {
        requireRight(user, reviewRight)
        return forEach({ data, language }, (row) => {
          // The new owner is the user noted in the record as claimant, not the claim_op_code of
          // the request.
          const claimant = findUser(`${row.renlingopcode}`)
          const owner = { opcode: claimant.code, opname: claimant.name, status: '0' }
          // Unless the review passed, the spread of false adds nothing and owner and status stay.
          // The claimant is cleared either way, which ends the claim.
          records.put({ ...row, ...(review_type === passed && owner), renlingopcode: '' })
          return undefined
        })
      },
    ),
  }
}
