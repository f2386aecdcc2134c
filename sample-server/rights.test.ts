// Who may do what with the records of others, and what he hears of them.
import { afterAll, beforeAll, expect, test } from 'vitest'
import { findModule } from './areas/bills.ts'
import type { Row } from './data/modules/module.ts'
import { startSampleServer, type SampleServer } from './server.ts'

/**
 * One server serves the whole file, so whatever a test puts into the store is still there for the
 * tests after it.
 */
let server: SampleServer
const tokens: Record<string, string> = {}

beforeAll(async () => {
  server = await startSampleServer()
  // A user named in a call to `post` must stand in this list, or his requests go out with an empty
  // token.
  const people =
    'boss demo xuhan linyue buyer accountant hejia fangzhi zhaogang qianjin shixuan'.split(' ')
  for (const user_name of people) {
    const credentials = { app_id: 'app', user_name, password: 'demo123' }
    tokens[user_name] = `${(await post('', 'login', credentials)).result.token}`
  }
})
afterAll(() => server.close())

/**
 * Hands back the parsed answer without looking at the HTTP status, so refusals show up as
 * `err_code`. English is asked for because the tests compare parts of English messages.
 */
async function post(user: string, path: string, body: object) {
  const response = await fetch(`http://127.0.0.1:${server.port}/app/v1/${path}`, {
    method: 'POST',
    headers: { 'content-type': 'application/json', language: 'en', token: tokens[user] ?? '' },
    body: JSON.stringify(body),
  })
  return response.json()
}

/**
 * Reaches into the store directly, past HTTP and the checks on the user that are under test.
 */
const recordsOf = (moduleId: number) => server.store.recordsOf(findModule(moduleId))

/** A bill of the sample company in this state. */
function put(moduleId: number, state: Row) {
  const records = recordsOf(moduleId)
  // Copies the first record with status '0' and lays `state` over it, leaving the found object
  // itself untouched. The copy keeps the identity of that record, since no caller sets an id.
  // Tests rely on this: after a second `put` for the same module they go on with the id from the
  // first.
  const row = { ...records.heads.find(({ status }) => status === '0'), ...state }
  records.put(row)
  return records.idOf(row)
}

/**
 * Judging by how the tests use them, `approvestatus` runs from '0' for not yet submitted through
 * '1' for waiting to '2' for approved.
 */
const running = { approvestatus: '2', execstatus: '1' }
const pending = { approvestatus: '1', execstatus: '0' }
const [approve, takeBack, reject] = [4, 5, 6]

/**
 * The sender also names himself as reviewer. The audit type is worked out from the module: 1700
 * gives 1700 * 100 + 1 = 170001.
 */
const review = (user: string, moduleId: number, id: number, result: number) =>
  post(user, 'review/exec', {
    audit_type: moduleId * 100 + 1,
    flow_id: 1,
    reviewer: user,
    bill_ids: [id],
    opinion: 'Too cheap',
    result,
  })

test('what is approved stays as it is, unless a manager changes it or takes the approval back', async () => {
  const id = put(1700, { opcode: 'xuhan', ...running })
  const save = (user: string, data: object) =>
    post(user, 'sale/save', { bill_id: id, data: { custom_fields: [], ...data } })
  // Three saves that differ in what they touch: a field of the bill, its goods, its files. For the
  // maker of an approved bill just the last goes through, hence 403, 403, 0 below.
  const change = { edit_mode: 2, fields: { remark: 'x' } }
  const goods = { edit_mode: -1, fields: {}, product: { data: [] } }
  const files = { edit_mode: -1, fields: {}, attachment: { file_id: 1700, data: [] } }
  const codes = [
    await save('xuhan', change),
    await save('xuhan', goods),
    await save('xuhan', files),
  ]
  expect(codes.map(({ err_code }) => err_code)).toEqual([403, 403, 0])
  expect((await save('demo', change)).err_code).toBe(0)
  expect((await review('xuhan', 1700, id, takeBack)).err_code).toBe(403)
  // Comes last because it ends the approved state that the checks above need, and because it
  // causes the message read next.
  expect((await review('demo', 1700, id, takeBack)).err_code).toBe(0)

  const [message] = server.store.messages.messagesOf('xuhan')
  expect(message).toMatchObject({ from: '沈嘉宁', title: expect.stringContaining('被退回') })
  // Without the `m` flag the anchors hold for the whole text, and the dot does not match a line
  // break. The content must therefore be exactly two lines: the opinion, then a line ending in the
  // link, such as `|i=7[/link]` for bill 7.
  expect(message?.content).toMatch(new RegExp(`^Too cheap\\n.*\\|i=${id}\\[/link\\]$`))
})

test('nobody decides on his own bills but who has nobody above him', async () => {
  const own = put(1700, { opcode: 'demo', ...pending })
  expect((await review('demo', 1700, own, approve)).err_code).toBe(403)
  expect((await review('boss', 1700, own, approve)).err_code).toBe(0)
  // The same bill is put back to pending under another maker, so the approval just given does not
  // carry over.
  const highest = put(1700, { opcode: 'boss', ...pending })
  expect((await review('boss', 1700, highest, approve)).err_code).toBe(0)
})

test('customers are approved like bills where the company wants that', async () => {
  const id = put(100, { opcode: 'xuhan', approvestatus: '0', execstatus: '0' })
  // The list of modules is fetched here, before the customer is submitted in the next line.
  const [submit, others] = [1, await post('demo', 'approval/get-modules', { approved: false })]
  const codes = [await review('xuhan', 100, id, submit), await review('demo', 100, id, approve)]
  expect(codes.map(({ err_msg }) => err_msg)).toEqual(['', ''])
  expect(others.result.map(({ module_id }: Row) => module_id)).not.toContain(100)
})

test('who only looks something up changes nothing', async () => {
  const inbound = put(6312, { opcode: 'warehouse', ...running })
  const contract = put(1700, { opcode: 'xuhan', ...running })
  const inquiry = put(4100, { opcode: 'buyer', approvestatus: '0', execstatus: '0' })
  const answers = [
    await review('buyer', 6312, inbound, takeBack),
    await post('buyer', 'sale/executor', {
      idlist: `${contract}`,
      opcode: 'buyer',
      assigntype: '0',
    }),
    await post('xuhan', 'inquire/batch-delete', { data: [inquiry], status: '0' }),
  ]
  expect(answers.map(({ err_code }) => err_code)).toEqual([403, 403, 403])
  // Makes the bill pending again, so that the refusal of `reject` is due to the user and not to a
  // bill that is already approved. `inbound` still names it.
  put(6312, { opcode: 'warehouse', ...pending })
  expect((await review('buyer', 6312, inbound, reject)).err_code).toBe(403)
})

test('a customer who is only lent cannot be taken away', async () => {
  const customer = recordsOf(100).heads.find(
    ({ opcode, status }) => opcode === 'linyue' && status === '0',
  )
  const id = Number(customer?.id)
  const member = { id: 1, custid: id, membertype: 1, usergroupid: null, opcode: 'xuhan' }
  server.store.customerShares.replace(id, [
    { ...member, moduleisnotall: '0', editctinfo: '0', modules: [] },
  ])
  const asked = { bill_id: id, old_op_code: 'linyue', target_op_code: 'xuhan' }
  // The borrower has to ask first: once the owner's own request succeeds, the customer is no
  // longer his.
  expect((await post('xuhan', 'customer/transfer', asked)).err_code).toBe(403)
  expect((await post('linyue', 'customer/transfer', asked)).err_code).toBe(0)
})

test('who may change a customer but not give him away is told just that', async () => {
  const id = put(100, { opcode: 'xuhan' })
  const nameInCharge = async (opcode: string) => {
    const data = { edit_mode: 2, fields: { opcode }, custom_fields: [] }
    return (await post('xuhan', 'customer/save', { bill_id: id, data })).err_msg
  }
  // Naming himself again must pass. This shows that the refusal after it comes from the new name
  // and not from saving as such.
  expect(await nameInCharge('xuhan')).toBe('')
  expect(await nameInCharge('linyue')).toContain('may not give a customer')
})

test.each([
  ['an accountant', 'accountant', 'caijing', [3101, 3102, 3103]],
  ['a storekeeper', 'zhaogang', 'pengfei', [6301, 6321, 6330]],
] as const)(
  '%s finds what belongs to his work, whoever has made it',
  async (_, user, opcode, ids) => {
    for (const moduleId of ids) {
      const id = put(moduleId, { opcode })
      const { module } = findModule(moduleId)
      const { result } = await post(user, `${module}/get`, { bill_id: id })
      // The module is compared along with the id so that a failure tells which of the three it
      // was.
      expect([module, result?.id]).toEqual([module, id])
    }
  },
)

test('a task is found by whoever made it, by who is to carry it out, and by his manager', async () => {
  // The second of two names joined by a semicolon is the one tested, so the field has to be read
  // as a list. `buyer` stands in neither field and covers the manager's case, while `shixuan` is
  // the outsider.
  const bill_id = put(1801, { opcode: 'demo', taskexecopcode: 'luoying;qianjin' })
  const people = ['demo', 'qianjin', 'buyer', 'shixuan']
  const answers = await Promise.all(people.map((user) => post(user, 'task/get', { bill_id })))
  expect(answers.map(({ err_code }) => err_code)).toEqual([0, 0, 0, 403])
})

test('a search for duplicates masks the contacts of customers whom one does not look after', async () => {
  const owned = recordsOf(100).heads.find(({ opcode }) => opcode === 'fangzhi')
  const seenBy = async (user: string) =>
    (await post(user, 'customer/repeat-check', { cust_name: owned?.custname })).result[0]
      .operpurview
  // A '1' in the second place marks the masked contact. `fangzhi`, whose customer it is, and
  // `linyue` get '0000', the other two '0100'.
  const masks = [await seenBy('fangzhi'), await seenBy('linyue'), await seenBy('xuhan')]
  expect([...masks, await seenBy('accountant')]).toEqual(['0000', '0000', '0100', '0100'])
})

test.each([
  ['demo', 1_000_001, 10],
  ['linyue', 1_000_001, 3],
  ['xuhan', 1_000_001, 1],
  ['hejia', 1_000_001, 0],
  ['hejia', 2_000_001, 1],
])('%s reads in the figures %i of so many people: %i', async (user, id, count) => {
  const { result } = await post(user, 'workspace/get-chart-item', { id })
  expect(result[0].data).toHaveLength(count)
})

test('a request that has been paid is neither taken back nor deleted', async () => {
  const id = put(3202, { opcode: 'accountant', ...running })
  const head = recordsOf(3202).find(id) ?? {}
  recordsOf(3202).putRows('paid_detail', head, [{ id: 1, paymoney: 3000 }])
  expect((await review('boss', 3202, id, takeBack)).err_msg).toContain('has been paid')
  // Puts the same request back to unsubmitted while its payment stays, so the payment alone is
  // left to prevent the deletion. Once the paid rows are emptied, the same deletion succeeds.
  put(3202, { approvestatus: '0', execstatus: '0' })
  const deletion = { data: [id], status: '0' }
  expect((await post('boss', 'payment/batch-delete', deletion)).err_msg).toContain('has been paid')
  recordsOf(3202).putRows('paid_detail', head, [])
  expect((await post('boss', 'payment/batch-delete', deletion)).err_code).toBe(0)
})
