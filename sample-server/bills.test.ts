/*
 * Runs the sample server and talks to it over HTTP, checking lists, searches, saving, approval,
 * printing and the trash. One server serves all tests, and six users are logged in before the
 * first of them; post then sends the token of whoever is named. The store is shared, so contracts
 * saved by one test are still there for the next, and the ids of new contracts are read from the
 * replies. Some tests also reach into the server's store, to read the log or to plant rows.
 */
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { longContractId, sale } from './data/modules/sale.ts'
import { startSampleServer, type SampleServer } from './server.ts'

type Row = Record<string, unknown>

interface Envelope<Result = Row[]> {
  err_code: number
  err_msg: string
  result: Result
  row_count: number
}

let server: SampleServer
const tokens: Record<string, string> = {}

beforeAll(async () => {
  server = await startSampleServer()
  for (const user_name of ['boss', 'demo', 'xuhan', 'linyue', 'buyer', 'warehouse']) {
    const credentials = { app_id: 'app', user_name, password: 'demo123' }
    // Logging in goes out under the user '', who has no token yet. Every later call relies on the
    // tokens gathered here.
    tokens[user_name] = `${(await post<Row>('', 'login', credentials)).result.token}`
  }
})
afterAll(() => server.close())

async function post<Result = Row[]>(
  user: string,
  path: string,
  body: object,
): Promise<Envelope<Result>> {
  // A user without an entry in tokens is sent with an empty one. The HTTP status is not looked at,
  // because the tests read a refusal from err_code and err_msg in the body.
  const response = await fetch(`http://127.0.0.1:${server.port}/app/v1/${path}`, {
    method: 'POST',
    headers: { 'content-type': 'application/json', language: 'en', token: tokens[user] ?? '' },
    body: JSON.stringify(body),
  })
  return response.json()
}

/**
 * A request for the first page with nothing narrowed down: the two empty texts leave the range of
 * days open on both sides.
 */
const listBody = {
  module_id: 1700,
  date_field: 'createtime',
  date_range: ['', ''],
  page_size: 50,
  page_index: 1,
  device: 0,
  op_codes: [],
  box_id: 0,
}
/**
 * The query is spread last, so a test names only the entries that it wants to differ from
 * listBody.
 */
const list = (user: string, query: object = {}) =>
  post(user, 'sale/batch-get', { ...listBody, ...query })

const columnOf = (rows: Row[], name: string) => rows.map((row) => row[name])

const contract = async (user: string, id: number) =>
  (await post<Row>(user, 'sale/get', { bill_id: id })).result

test('offers to import only what comes from modules that the user may open', async () => {
  const offered = async (user: string) =>
    (await post(user, 'import/main', { catalog_id: 1700 })).result.map((row) => row.import_kind)
  // The order of the import kinds is checked too. The buyer gets an empty list here, not an error.
  expect([await offered('xuhan'), await offered('buyer')]).toEqual([[170006, 170011, 170002], []])
})

// Each row holds a path, a faulty body and a part of the expected message. They cover an unknown
// field, wrong types, and a field missing inside a nested object. All are sent as boss, so that a
// lack of rights does not hide the fault in the body.
test.each([
  ['sale/get', { product_id: 1 }, 'The field product_id is not known here'],
  ['product/spec', { spec_id: '1' }, 'The field spec_id must be a whole number'],
  ['report/list', { module_id: 1700, catalog_id: 1700, bill_ids: ['1'] }, 'bill_ids must be'],
  ['customer/claim', { data: [{ bill_id: 1 }] }, 'The field cust_no is missing'],
  ['message/delete', { messages: [1] }, 'The field messages must be a list of objects'],
])('%s refuses %j', async (path, body, message) => {
  expect((await post('boss', path, body)).err_msg).toContain(message)
})

describe('a list', () => {
  test('has every record once over its pages, in the asked order', async () => {
    // Order 1 means descending, as the comparison with b - a below shows. The field is asked for
    // in mixed case, but its column comes back in lower case.
    const sort = [{ field_name: 'contractMoney', order: 1 }]
    const first = await list('boss', { sort })
    const pages = [first.result]
    // A page with fewer than 50 rows is the last one. If the total is a multiple of 50, one more
    // request brings an empty page, and that ends the loop.
    for (let page_index = 2; pages.at(-1)?.length === 50; page_index++) {
      pages.push((await list('boss', { sort, page_index })).result)
    }
    const rows = pages.flat()
    expect(first.row_count).toBeGreaterThan(2900)
    // If a record showed up on two pages and pushed another one out, the set would be smaller than
    // row_count.
    expect(new Set(columnOf(rows, 'id')).size).toBe(first.row_count)
    const amounts = columnOf(rows, 'contractmoney').map(Number)
    // A sorted copy is needed: sorting in place would compare the array with itself and always
    // succeed.
    expect(amounts).toEqual(amounts.toSorted((a, b) => b - a))
  })

  test('shows a box, a range of days and the bills of some users', async () => {
    // Box 12 must hold only bills with approvestatus '1', the status that submitting leads to.
    const pending = await list('boss', { box_id: 12 })
    expect(new Set(columnOf(pending.result, 'approvestatus'))).toEqual(new Set(['1']))
    // The first ten characters are the day: '2024-03-05 00:00:00' becomes '2024-03-05'. Year,
    // month and day stand in this order, so comparing the texts below compares the times.
    const day = `${pending.result[0]?.createtime}`.slice(0, 10)
    const since = await list('boss', { date_range: [day, ''], op_codes: ['xuhan'] })
    // Without this the loop below would pass on an empty list and prove nothing.
    expect(since.row_count).toBeGreaterThan(0)
    for (const row of since.result) {
      expect([row.opcode, `${row.createtime}` >= day]).toEqual(['xuhan', true])
    }
  })

  test('tells each user of what he looks after, and no more', async () => {
    // One page of 3000 rows takes the place of a loop over the pages; only the set of owners
    // matters.
    const owners = async (user: string) =>
      new Set(columnOf((await list(user, { page_size: 3000 })).result, 'opcode'))
    expect(await owners('xuhan')).toEqual(new Set(['xuhan']))
    expect(await owners('linyue')).toEqual(new Set(['linyue', 'xuhan', 'fangzhi']))
    expect((await owners('demo')).size).toBeGreaterThan(5)
    const quotations = { ...listBody, module_id: 1600 }
    // A module that is closed to the user is refused as a whole, unlike a list that is merely
    // shortened to his own bills.
    expect((await post('warehouse', 'quotation/query', quotations)).err_code).toBe(403)

    const boxesOf = async (user: string) =>
      columnOf((await post(user, 'box/get', { module_id: 1700 })).result, 'box_name')
    expect(await boxesOf('demo')).toContain('草稿箱')
    expect(await boxesOf('buyer')).not.toContain('草稿箱')
    expect((await list('buyer', { box_id: 11 })).err_code).toBe(403)
  })
})

describe('a search', () => {
  test('finds by conditions of the contract and of its goods', async () => {
    // Conditions are sent with the ids of fields, not their names, so the search form has to be
    // fetched first. Its first sub_detail holds the fields of the goods.
    const { result: scheme } = await post<Row>('boss', 'query/fields', {
      module_id: 1700,
      query_kind: 170001,
      track_id: 0,
      scheme_id: 0,
    })
    const [goods] = scheme.sub_detail as Row[]
    const idOf = (form: Row | undefined, name: string) =>
      (form?.fields as Row[] | undefined)?.find(({ field_name }) => field_name === name)?.id
    const search = async (fields: Row[], sub: Row[] = []) =>
      post('boss', 'sale/query', {
        id: scheme.id,
        module_id: 1700,
        query_kind: 170001,
        scheme_id: 0,
        fields,
        sub_detail: sub.length
          ? [{ id: goods?.id, query_detail_id: goods?.id, query_kind: 170001, fields: sub }]
          : [],
        page_size: 50,
        page_index: 1,
      })
    const long = await contract('boss', longContractId)
    // Seven characters from inside the name, without its first two, so the search has to find a
    // part of the text and not just its beginning.
    const byCustomer = { id: idOf(scheme, 'custname'), value: `${long.custname}`.slice(2, 9) }
    const found = await search([byCustomer])
    expect(columnOf(found.result, 'custname')).toContain(long.custname)

    const lines = (await post('boss', 'sale/product', { bill_id: longContractId })).result
    // The code is taken from the hundredth line, so a search that looked only at the first goods
    // of a contract could miss it.
    const code = { id: idOf(goods, 'goodscode'), value: `${lines[99]?.goodscode}` }
    // Both conditions must hold together: the second one makes the result smaller, yet the
    // contract they were taken from stays in it.
    const both = await search([byCustomer], [code])
    expect(both.row_count).toBeLessThan(found.row_count)
    expect(columnOf(both.result, 'id')).toContain(longContractId)
    expect((await search([{ id: 5, value: 'x' }])).err_msg).toContain('fields')
  })

  test('by any text begins with page 0', async () => {
    const { contractno, id } = await contract('boss', 1234)
    // Page 0 is the first page of this call, whereas the lists above begin with page 1.
    const query = { module_id: 1700, query_kind: 170001, page_size: 50, page_index: 0 }
    const found = await post('boss', 'sale/quick-query', { ...query, value: contractno })
    expect(columnOf(found.result, 'id')).toEqual([id])
  })
})

test('costs are told only to those who may know them', async () => {
  const columns = async (user: string) =>
    Object.keys((await post(user, 'sale/product', { bill_id: longContractId })).result[0] ?? {})
  expect(await columns('boss')).toContain('costprice')
  // One of the user's own contracts is taken, so that he may read its goods and only the column is
  // held back.
  const own = (await list('xuhan')).result[0]?.id
  const [line] = (await post('xuhan', 'sale/product', { bill_id: own })).result
  expect(Object.keys(line ?? {})).not.toContain('costprice')
})

describe('saving', () => {
  // The server replaces the four asterisks: the first test expects SC2403 followed by four digits.
  // The rule for the number travels in __contractno, and a head with that field empty is refused.
  const head = {
    contractno: 'SC2403****',
    __contractno: '1700\\0\\7\\4\\1700\u00030\u00032403',
    signdate: '2024-03-05 00:00:00',
    custid: 42,
    custname: 'Garden Ltd',
    opcode: 'xuhan',
    moneykindid: '2',
    contractmoney: 12.5,
  }
  // Five pieces at 2.5 make the amount of 12.5, which is also the contractmoney of the head. Names
  // in mixed case such as goodsNum come back in lower case.
  const line = { goodscode: 'K1001', goodsUnit: 'PC', goodsNum: 5, price: 2.5, amount: 12.5 }
  // Mode 1 adds, 2 changes and 3 deletes. What is given as more is spread last, so it can add
  // parts like product or replace the defaults.
  const edit = (edit_mode: number, fields: object, more: object = {}) => ({
    edit_mode,
    row_id: 'new',
    fields,
    custom_fields: [],
    log_info: 'APP编辑',
    ...more,
  })
  // A bill_id of -1 stands for a contract that does not exist yet; the reply then tells its id.
  const save = (user: string, bill_id: number, data: object) =>
    post(user, 'sale/save', { bill_id, data })

  test('a new contract gives it a number, and everybody sees it', async () => {
    const goods = { product: { data: [edit(1, line, { id: -1 })] } }
    const { result } = await save('xuhan', -1, edit(1, head, goods))
    // The reply is a list of rows with a value each, first the id and then the number.
    const [id, number] = columnOf(result, 'value')
    expect(number).toMatch(/^SC2403\d{4}$/)
    // The log tells of the goods as well.
    expect(server.store.operationLog.at(-1)?.log).toBe('APP编辑\r\nAPP编辑')
    expect((await list('demo')).result[0]).toMatchObject({ id, contractno: number })
    expect((await post('demo', 'sale/product', { bill_id: id })).result).toMatchObject([
      { goodscode: 'K1001', goodsnum: 5, contractid: id },
    ])
    // This time the finished number is sent instead of the pattern, so nothing is left to fill in
    // and the duplicate is refused.
    const again = await save('xuhan', -1, edit(1, { ...head, contractno: number }))
    expect(again.err_msg).toContain('exists already')
  })

  test('a new contract has nothing that nobody entered, and of its goods what their product knows', async () => {
    // With the ids of product and specification the server can look up the rest. The cost price,
    // customs data and tax rate expected below are not part of what is sent.
    const goods = { ...line, productid: 1, specid: 10 }
    const inspector = {
      custom_fields: [{ name: 'inspector', value: 'YH-2701-**' }],
      fields: { ...head, _inspector: '0\\12\\9\\2\\0\u000312\u00032701' },
    }
    const product = { data: [edit(1, goods, { id: -1 })] }
    // The inspector is spread after the edit, so its fields and custom_fields replace the empty
    // ones there, while the product part stays.
    const { result } = await save('xuhan', -1, { ...edit(1, {}, { product }), ...inspector })
    const bill_id = Number(result[0]?.value)
    const place = { module_id: 1700, bill_id }
    const files = { ...place, catalog_id: 1700, file_type: 1, is_third: false }
    // All three requests are already under way when the array is complete; Promise.all below only
    // gathers the answers in this order.
    const made = [
      post('boss', 'customize/attachment', files),
      post('boss', 'customize/data', { ...place, track_id: 0, id: 1711 }),
      post('boss', 'common/bank-info-data', place),
    ]
    expect((await Promise.all(made)).map((answer) => answer.result)).toEqual([[], [], []])
    expect((await post('boss', 'sale/product', { bill_id })).result).toMatchObject([
      { costprice: 34.82, cdhsno: '7615109010', cdhsname: '晨露平底煎锅', addtaxrate: 13 },
    ])
    expect(await contract('boss', bill_id)).toMatchObject({ inspector: 'YH-2701-01' })
  })

  test('keeps files and the rows of customised tables', async () => {
    // The file_type and guid of the source return in the download path: type 1 and guid f1 give
    // /file/download/1/f1.
    const file = { guid: 'f1', name: 'contract.pdf', size: 7, source: { file_type: 1, guid: 'f1' } }
    const inspection = { name: 'place', value: 'Ningbo' }
    const { result } = await save(
      'xuhan',
      -1,
      edit(1, head, {
        attachment: {
          file_id: 1700,
          data: [{ edit_mode: 1, file_type: 1, row_id: 'a', fields: file, log_Info: '' }],
          directory: [],
        },
        customize_table: [
          {
            table_id: 1711,
            data: [{ id: -1, edit_mode: 1, row_id: 'b', fields: [inspection], log_Info: '' }],
          },
        ],
      }),
    )
    const place = { module_id: 1700, bill_id: result[0]?.value }
    const files = { ...place, catalog_id: 1700, file_type: 1, is_third: false }
    expect((await post('demo', 'customize/attachment', files)).result).toMatchObject([
      { type: 1, name: 'contract.pdf', url: '/file/download/1/f1' },
    ])
    const rows = await post('demo', 'customize/data', { ...place, track_id: 0, id: 1711 })
    // The comparison is exact, so a column that nobody entered would fail it. The propertyid comes
    // from the server and may be any number.
    expect(rows.result).toEqual([{ propertyid: expect.any(Number), place: 'Ningbo' }])
  })

  // Each case spoils one field of a head that is otherwise accepted, so the message must come from
  // that change.
  test.each([
    ['an unknown field', { linkman: 'x' }, 'no field linkman'],
    ['a number as a text', { contractmoney: '12' }, 'contractmoney'],
    ['no customer', { custid: 0 }, 'custid'],
    ['no rule for its number', { __contractno: '' }, '__contractno'],
  ])('with %s is refused', async (_, change, message) => {
    expect((await save('xuhan', -1, edit(1, { ...head, ...change }))).err_msg).toContain(message)
  })

  test('holds what was sent last', async () => {
    const { id } = (await list('xuhan')).result[0] ?? {}
    // Each save is awaited before the next is sent. Sent together, either of the two remarks could
    // end up as the last.
    for (const remark of ['first', 'second']) await save('xuhan', Number(id), edit(2, { remark }))
    expect(await contract('demo', Number(id))).toMatchObject({ remark: 'second' })
    expect((await save('buyer', Number(id), edit(2, {}))).err_code).toBe(403)
  })

  test('a draft is approved by a manager, and then no longer deleted', async () => {
    const created = await save('xuhan', -1, edit(1, head))
    const id = Number(created.result[0]?.value)
    // The result is the number of an approval operation: 1 submits the draft and 4 approves it.
    const review = (user: string, result: number) =>
      post(user, 'review/exec', {
        audit_type: 170001,
        flow_id: 1,
        reviewer: user,
        bill_ids: [id],
        opinion: 'ok',
        result,
      })
    expect((await review('xuhan', 1)).err_code).toBe(0)
    // The owner may not approve his own contract as long as somebody manages him.
    expect((await review('xuhan', 4)).err_code).toBe(403)
    expect((await review('demo', 4)).err_code).toBe(0)
    // The first approval has moved approvestatus from '1' to '2', while approving asks for '1'.
    // The status is tested before the rights, so this message comes first.
    expect((await review('demo', 4)).err_msg).toContain('changed in the meantime')
    expect(await contract('xuhan', id)).toMatchObject({ approvestatus: '2', execstatus: '1' })
    const removal = { edit_mode: 3, fields: { id } }
    expect((await save('xuhan', id, removal)).err_msg).toContain('no draft')
  })

  test('a contract that is changed on the way is a draft again, and can be printed', async () => {
    // A contract without a chgno has not been changed before, which is why the number 1 can be
    // expected below.
    const running = (await list('xuhan', { box_id: 13 })).result.find(({ chgno }) => !chgno)
    const id = Number(running?.id)
    const change = { editmode: 2, moduleid: 1700, billid: id, chgreason: 'another port' }
    expect((await post('xuhan', 'sale/apply-change', change)).err_code).toBe(0)
    expect(await contract('demo', id)).toMatchObject({ chgno: 1, approvestatus: '0' })
    expect(server.store.operationLog.at(-1)?.log).toBe('变更原因：another port')
    // The first change has turned the contract into a draft and is still open, so a second one is
    // refused.
    expect((await post('xuhan', 'sale/apply-change', change)).err_msg).toContain('in progress')

    const contracts = server.store.recordsOf(sale)
    // The figures fit together: 5868 + 150 - 120.36 = 5897.64. Their order here must be that of
    // the printed columns, since they are joined into one piece of the table below.
    const offered = {
      productsum: 5868,
      contractfeesum: 150,
      discountamt: 120.36,
      contractamt: 5897.64,
    }
    // The date gets a time of day on purpose: the print must show 2027-01-03 without the 14:30:31.
    // The row is a copy, put back straight into the store without passing through a save.
    const signed = { ...contracts.find(id), signdate: '2027-01-03 14:30:31' }
    contracts.put(signed)
    contracts.putRows('cost', signed, [{ ...offered, commamt: 0 }])
    const print = { module_id: 1700, catalog_id: 1700, guid: 'report-1700-1', bill_ids: `${id}` }
    const { result } = await post<Row>('xuhan', 'report/print', print)
    const fetchReport = (path: string) =>
      fetch(`http://127.0.0.1:${server.port}/file/${path}/${result.file_guid}`)
    // The report is not ready directly after the print call, so the check answers 404 at first.
    // The test then asks again for up to ten seconds until it gets 200, and only then fetches the
    // text.
    expect((await fetchReport('report-check')).status).toBe(404)
    await expect
      .poll(async () => (await fetchReport('report-check')).status, { timeout: 10_000 })
      .toBe(200)
    const text = await (await fetchReport('report')).text()
    const printed = [`${running?.contractno}`, 'Contract no.', '<td>2027-01-03</td>']
    for (const shown of printed) expect(text).toContain(shown)
    expect(text).toContain(Object.values(offered).join('</td><td>'))
    // Customers get it.
    expect(text).not.toMatch(/cost|<td>false/i)
  })

  test('a deleted draft lies in the trash until that is emptied', async () => {
    const created = await save('xuhan', -1, edit(1, head))
    const id = Number(created.result[0]?.value)
    // Deleting only moves the draft from the normal list to box 16. It takes batch-clear to remove
    // the record, and sale/get then gives null.
    await save('xuhan', id, { edit_mode: 3, fields: { id } })
    expect(columnOf((await list('xuhan')).result, 'id')).not.toContain(id)
    expect(columnOf((await list('xuhan', { box_id: 16 })).result, 'id')).toContain(id)
    await post('xuhan', 'sale/batch-clear', { data: [id] })
    expect(await contract('xuhan', id)).toBeNull()
    // Its number may still stand elsewhere.
    expect((await save('xuhan', -1, edit(1, head))).result[0]?.value).toBeGreaterThan(id)
  })
})
