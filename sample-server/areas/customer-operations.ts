// What a salesperson does with a customer: marks him, gives him away, takes him out of the pool of those without one.
import { markKinds, marksOf, setMark } from '../bills/customer-marks.ts'
import { hasRight } from '../bills/rights.ts'
import { call, isMap, malformedField, Refusal, type Area } from '../calls.ts'
import { customer } from '../data/modules/customer.ts'
import type { Row } from '../data/modules/module.ts'
import { users, type User } from '../data/users.ts'
import type { Store } from '../store.ts'
import { formatDateTime } from '../texts.ts'
import { findRecord } from './bills.ts'

const transferRight = 10013
const reviewRight = 10033
const inPool = '2'
const passed = 4

export default (store: Store): Area => {
  const records = store.recordsOf(customer)

  function find(user: User, id: unknown): Row {
    const row = findRecord(records, user, Number(id))
    if (row) return row
    throw new Refusal(404, { zh: '客户不存在', en: 'There is no such customer' })
  }

  function demand(user: User, right: number) {
    if (hasRight(user, right)) return
    throw new Refusal(403, { zh: '没有此操作的权限', en: 'You may not do this' })
  }

  const mark = (kind: '0' | '1') =>
    call({ bill_id: 'integer', operator_type: 'integer' }, ({ body, account: { user } }) => {
      find(user, body.bill_id)
      setMark(store, user, body.bill_id, kind, body.operator_type === 1)
      return {}
    })

  /** Answers for each customer whether it worked. */
  function forEach(data: unknown[], change: (row: Row) => string) {
    const results = data.map((entry) => {
      if (!isMap(entry)) throw malformedField('data', { zh: '对象列表', en: 'a list of objects' })
      const row = records.find(Number(entry.bill_id))
      return { bill_id: entry.bill_id, log_info: row ? change(row) : '客户不存在' }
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
        confirm: 'map',
        cust: 'map',
        contact: 'list',
        customize_table: 'list',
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
      marksOf(store, user).map(({ cust_id, kind }) => ({ cust_id, kind })),
    ),
    'customer/common': mark(markKinds.common),
    'customer/attention': mark(markKinds.attention),

    'customer/public': call(
      { bill_id: 'integer', reason: 'text' },
      ({ body, account: { user } }) => {
        const row = find(user, body.bill_id)
        records.put({ ...row, status: inPool, inpubdate: formatDateTime(Date.now()) })
        return {}
      },
    ),

    'customer/transfer': call(
      { bill_id: 'integer', old_op_code: 'text', target_op_code: 'text' },
      ({ body, account: { user } }) => {
        demand(user, transferRight)
        const row = find(user, body.bill_id)
        const target = users.find(({ code }) => code === body.target_op_code)
        if (!target) throw new Refusal(404, { zh: '没有这个用户', en: 'There is no such user' })
        records.put({ ...row, opcode: target.code, opname: target.name })
        return {}
      },
    ),

    'customer/claim': call({ data: 'list' }, ({ body, account: { user } }) =>
      forEach(body.data, (row) => {
        if (row.status !== inPool) return `${row.custname} 已被其他人领取`
        records.put({ ...row, status: '0', opcode: user.code, opname: user.name })
        return ''
      }),
    ),

    'customer/review-claim': call(
      { review_type: 'integer', data: 'list' },
      ({ body, account: { user } }) => {
        demand(user, reviewRight)
        return forEach(body.data, (row) => {
          const claimant = users.find(({ code }) => code === row.renlingopcode)
          const owner = { opcode: claimant?.code, opname: claimant?.name, status: '0' }
          records.put({ ...row, ...(body.review_type === passed && owner), renlingopcode: '' })
          return ''
        })
      },
    ),
  }
}
