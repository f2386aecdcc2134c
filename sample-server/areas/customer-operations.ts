// What a salesperson does with a customer: marks him, gives him away, takes him out of the pool of those without one.
import { isDeepStrictEqual } from 'node:util'
import { findUser, mayEdit, refuse, requireRight } from '../bills/rights.ts'
import { call, existing, isMap, type Area } from '../calls.ts'
import { customer } from '../data/modules/customer.ts'
import type { Row } from '../data/modules/module.ts'
import type { User } from '../data/users.ts'
import type { Store } from '../store.ts'
import { formatDateTime } from '../texts.ts'
import { findRecord } from './bills.ts'
import { mayChange } from './saves.ts'

const transferRight = 10013
const reviewRight = 10033
const inPool = '2'
const passed = 4

/** What is told of a customer who is claimed. */
const claimFields = {
  bill_id: 'integer',
  cust_no: 'text',
  group_type: 'text?',
  status: 'text',
  op_code: 'text?',
} as const

export default (store: Store): Area => {
  const records = store.recordsOf(customer)

  const find = (user: User, id: number) =>
    existing(findRecord(records, user, id), `客户 ${id}`, `customer ${id}`)

  /** Marks a customer for the user alone, or takes the mark away. */
  const mark = (kind: '0' | '1') =>
    call({ bill_id: 'integer', operator_type: 'integer' }, ({ body, account: { user } }) => {
      find(user, body.bill_id)
      const asked = { user: user.code, cust_id: body.bill_id, kind }
      const others = store.customerMarks.filter((other) => !isDeepStrictEqual(other, asked))
      store.customerMarks = body.operator_type ? [asked, ...others] : others
      return {}
    })

  /** Answers for each customer whether it worked. */
  function forEach(data: { bill_id: number }[], change: (row: Row) => string) {
    const results = data.map(({ bill_id }) => {
      const row = records.find(bill_id)
      return { bill_id, log_info: row ? change(row) : '客户不存在' }
    })
    return {
      succeed: results.filter(({ log_info }) => !log_info),
      failed: results.filter(({ log_info }) => log_info),
    }
  }

  /** Another customer who is called the same. */
  function findNamesake(id: number, cust: Record<string, unknown>) {
    const columns = Array.isArray(cust.columns) ? cust.columns.filter(isMap) : []
    const name = columns.find(({ field_name }) => field_name === 'custname')?.value
    return records.all.find((row) => row.id !== id && row.custname === name)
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
      ({ body }) => {
        const namesake = findNamesake(body.bill_id, body.cust)
        if (!namesake || body.confirm.call_point === 1) return { is_end: true, result: false }
        const { custno } = namesake
        return {
          is_end: false,
          is_email_suf: false,
          result: false,
          call_point: 1,
          confirm_info: `客户 ${custno} 同名，是否继续保存？`,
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
        records.put({ ...row, status: inPool, inpubdate: formatDateTime(Date.now()) })
        return {}
      },
    ),

    'customer/transfer': call(
      { bill_id: 'integer', old_op_code: 'text', target_op_code: 'text' },
      ({ body, account: { user } }) => {
        requireRight(user, transferRight)
        const row = find(user, body.bill_id)
        const target = findUser(body.target_op_code)
        records.put({ ...row, opcode: target.code, opname: target.name })
        return {}
      },
    ),

    'customer/claim': call(
      { data: [{ ...claimFields, inpub_date: 'text?' }] },
      ({ body, account: { user } }) =>
        forEach(body.data, (row) => {
          if (row.status !== inPool) return `${row.custname} 已被其他人领取`
          records.put({ ...row, status: '0', opcode: user.code, opname: user.name })
          return ''
        }),
    ),

    'customer/review-claim': call(
      { review_type: 'integer', data: [{ ...claimFields, claim_op_code: 'text' }] },
      ({ body, account: { user } }) => {
        requireRight(user, reviewRight)
        return forEach(body.data, (row) => {
          const claimant = findUser(`${row.renlingopcode}`)
          const owner = { opcode: claimant.code, opname: claimant.name, status: '0' }
          records.put({ ...row, ...(body.review_type === passed && owner), renlingopcode: '' })
          return ''
        })
      },
    ),
  }
}
