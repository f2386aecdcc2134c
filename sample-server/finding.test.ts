// What people look for, and by what they find it.
import { afterAll, beforeAll, expect, test } from 'vitest'
import { findModule } from './areas/bills.ts'
import type { Row } from './data/modules/module.ts'
import { startSampleServer, type SampleServer } from './server.ts'

/**
 * One server serves all tests below, so what a test changes in its store stays for those after it.
 */
let server: SampleServer
let token = ''

beforeAll(async () => {
  // The server must run before the login, because `post` reads its port. The login itself is sent
  // with the empty token.
  server = await startSampleServer()
  const credentials = { app_id: 'app', user_name: 'boss', password: 'demo123' }
  token = (await post('login', credentials)).token
})
afterAll(() => server.close())

async function post(path: string, body: object) {
  const response = await fetch(`http://127.0.0.1:${server.port}/app/v1/${path}`, {
    method: 'POST',
    headers: { 'content-type': 'application/json', language: 'en', token },
    body: JSON.stringify(body),
  })
  const { err_msg, result } = await response.json()
  // The path is compared along with the message, so that a failure tells which call it was. A test
  // that gets a result therefore knows that no error was reported.
  expect([path, err_msg]).toEqual([path, ''])
  return result
}

/**
 * Reads the store directly, without a call, so that the tests have something to compare the
 * answers with.
 */
const recordsOf = (moduleId: number) => server.store.recordsOf(findModule(moduleId))

test.each([
  [3001, 'salecontractno'],
  [3102, 'contractno'],
  [3201, 'contractno'],
  [3201, 'shouhuimoney'],
  [2101, 'contractno'],
  [6312, 'custname'],
])('a bill of %i is found by its %s', async (moduleId, column) => {
  const { module } = findModule(moduleId)
  // Takes the last bill with status 0 that has a value in the column. If there is none,
  // `known?.id` is undefined and the test fails at the end instead of passing unnoticed.
  const known = recordsOf(moduleId).heads.findLast((row) => row[column] && row.status === '0')
  // The kind of query follows from the module: 3001 gives 300101.
  const query = { module_id: moduleId, query_kind: moduleId * 100 + 1, value: `${known?.[column]}` }
  const found: Row[] = await post(`${module}/quick-query`, {
    ...query,
    page_size: 99,
    page_index: 0,
  })
  expect(found.map(({ id }) => id)).toContain(known?.id)
})

test('a list is sorted by any field of its form, also by one that no bill has yet', async () => {
  const sort = [{ field_name: 'trackopname', order: 0 }]
  const page = { page_size: 5, page_index: 1, device: 0, op_codes: [], date_range: ['', ''] }
  const rows = await post('purchase/batch-get', { module_id: 2101, ...page, sort })
  // `post` has already ruled out an error message; the length shows that the unknown order costs
  // no rows.
  expect(rows).toHaveLength(5)
})

test('the stock is asked for by what has come for a contract, by days and by folders', async () => {
  const count = async (conditions: object): Promise<number> => {
    // The length of one page serves as the total, so the page must be larger than the whole stock.
    const page = { module_id: 6371, pagesize: 5000, pageindex: 1, device: 0 }
    return (await post('storage/batch-get', { ...page, ...conditions })).length
  }
  const inbound = recordsOf(6312)
  // Products of bills with an approval status of 1 or less are left out.
  const goods = inbound.heads.flatMap((head) =>
    Number(head.approvestatus) > 1 ? inbound.rowsOf('product', head) : [],
  )
  const contractno = goods.find((row) => row.contractno)?.contractno
  // The folder is that of the first product that came in, so at least one product is known to lie
  // in it.
  const folder = recordsOf(501).find(Number(goods[0]?.productid))?.typeid
  const all = await count({})
  for (const conditions of [
    { contract_no: { value: contractno, is_accurate: 1 } },
    { pro_type: Number(folder) },
    { cust_op_code: 'demo' },
  ]) {
    const found = await count(conditions)
    // Each condition has to narrow the list: fewer rows than without it, but not none. The
    // condition is part of the comparison so that a failure names it.
    expect([conditions, found > 0, found < all]).toEqual([conditions, true, true])
  }
  expect(await count({ time_begin: '2099-01-01' })).toBe(0)
  // -1 stands for no choice and must leave the stock whole.
  expect(await count({ contract_type: -1, pro_type: -1 })).toBe(all)
})

test('a customer whom the company knows is recognised by his name and by the address of a contact', async () => {
  const [known = {}] = recordsOf(100).heads
  const [{ linkemail } = {}] = recordsOf(100).rowsOf('contact', known)
  const check = async (custname: string, address: string) => {
    const confirm = { is_end: false, is_email_suf: false, result: false, call_point: 0 }
    // Wraps a single value in the form in which the call expects fields.
    const toColumns = (field_name: string, value: string) => ({ columns: [{ field_name, value }] })
    const cust = toColumns('custname', custname)
    const contact = [toColumns('linkemail', address)]
    const asked = { bill_id: -1, confirm, cust, contact, customize_table: [] }
    return (await post('customer/check', asked)).confirm_info
  }
  const namesake = `Customer ${known.custno} has the same name`
  // Spaces around the name and capitals must not hide the customer; the empty address leaves the
  // name as the only clue.
  expect(await check(` ${known.custname} `.toUpperCase(), '')).toContain(namesake)
  // Here the name is new, so only the second of the two addresses can lead to the customer.
  expect(await check('New Ltd', `new@x.example;${linkemail}`.toUpperCase())).toContain(known.custno)
  // The counter-check: with neither name nor address known, the answer carries no `confirm_info`.
  expect(await check('New Ltd', 'new@x.example')).toBeUndefined()
})

test('a mail is filed under whoever has its address among others, and nobody who has left is offered', async () => {
  const customers = recordsOf(100)
  const [head = {}] = customers.heads
  const [contact, ...others] = customers.rowsOf('contact', head)
  // Gives the first contact two addresses and marks him as gone; the others are handed over
  // unchanged.
  customers.putRows('contact', head, [
    { ...contact, linkemail: 'Ann@x.example; ben@x.example', isbreak: '1' },
    ...others,
  ])
  // His mails still find the customer, although the address was stored with a capital letter.
  expect(server.store.contacts.find('ann@x.example')).toMatchObject({ cust_id: head.id })
  const offered = server.store.dictionaries.find(({ name }) => name === 'DictCustLinkerFast')
  expect(offered?.rows().map(({ id }) => id)).not.toContain(contact?.id)
  const asked = { pattern: 'ben@x.example', page_size: 20, page_index: 0 }
  // Asks by his second address, which must not bring him back into the choice.
  expect(await post('mail/pick-contact', asked)).toEqual([])
})

test('words are found in chats in any letter case, and smileys by no number', () => {
  const { chat } = server.store
  chat.say(
    'boss',
    chat.conversationWith('boss', { user_code: 'demo' }),
    'The Buyer [emoji]79[/emoji]',
  )
  // A single hit is enough, since both searches only ask whether there is one.
  const search = (text: string) => chat.search('boss', text, { before: 0, count: 1 })
  expect(search('the buyer')[0]?.message.content).toContain('The Buyer')
  // The word occurs only in the tags around the number of the smiley, which aren't part of the
  // text to search.
  expect(search('emoji')).toEqual([])
})

test('a specification is shown by its own picture, others by that of their product', async () => {
  const products = recordsOf(501)
  const [head = {}] = products.heads
  const [first, second] = products.rowsOf('spec', head)
  // Plain text instead of a real image, so that the answer can be compared as text.
  const content = Buffer.from('red')
  const picture = { guid: 'red', kind: '2', name: 'red.png', type: 'image/png', content }
  server.store.files.set(picture.guid, picture)
  const imageguid = picture.guid
  // The picture is tied to the second specification by `recguid`, whereas the address below asks
  // by `productspecid`; the server has to bring the two together.
  products.putRows('image_spec', head, [{ recguid: second?.recguid, imageguid, isdefault: '1' }])
  const shownFor = async (spec: Row = {}) => {
    const address = `file/thumbnail?product_id=${head.productid}&spec_id=${spec.productspecid}`
    const response = await fetch(`http://127.0.0.1:${server.port}/${address}`)
    return response.text()
  }
  expect(await shownFor(second)).toBe('red')
  // The first specification has no picture of its own and gets a drawn one, not the one of its
  // sibling.
  expect(await shownFor(first)).toContain('<svg')
})
