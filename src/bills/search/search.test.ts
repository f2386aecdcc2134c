/*
 * Searches against the sample server and checks both the requests that were sent and the rows that
 * came back. A text goes straight from the search box to the page, while conditions are filled
 * into a scheme whose query the page then keeps for its further pages. The tests share one server,
 * its log of requests and one signed-in session, so whoever disturbs an answer or changes the user
 * has to put it back. Dialogs are replaced by a spy, and the tests call the source that was handed
 * to them.
 */
import { afterEach, beforeAll, describe, expect, it, vi } from 'vitest'
import { isJsonMap, type JsonMap } from '@/core/json'
import { currentSession, login, startSignedInSession } from '@/core/session'
import { dictionaryCache } from '@/dict/dictionary-cache'
import type { FieldValue } from '@/forms/fields/types'
import type { FormField } from '@/forms/record/form-field'
import { loadDefinitions } from '@/forms/sign-in'
import { MailSearchPage } from '@/mail/list/mail-search-page'
import customers from '@/modules/customer/duplicates'
import products from '@/modules/product'
import sales from '@/modules/sale'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import { product } from '../../../sample-server/data/modules/product.ts'
import { panels } from '@/ui/dialogs/panels'
import type { ModuleDefinition } from '../definition'
import type { BillSearchRouteArgs } from '../model/route-args'
import { BillSearchPage } from './bill-search-page'
import { QueryScheme } from '../conditions/query-scheme'

const server = await connectSampleServer()
const saleForm = { module_id: 1700, query_kind: 170001 }

// The definitions are loaded for the current session, so signing in has to come first.
beforeAll(async () => {
  vi.spyOn(console, 'debug').mockImplementation(() => {})
  await startSignedInSession(await login('demo123', 'demo'))
  await loadDefinitions(currentSession())
})
// Empties the log, since the tests count requests from zero. Calling `disturb` with a path alone
// lifts the disturbance, also after a test that failed halfway. Other paths have to be restored by
// the tests that disturb them.
afterEach(() => {
  server.requests.length = 0
  for (const path of ['sale/quick-query', 'query/fields']) server.disturb(path)
})

/**
 * Takes the module's own search page if it has one. A failed load is kept in `loadError`, so it is
 * checked here before it can show up as missing rows.
 */
async function openSearch(module: ModuleDefinition, search?: BillSearchRouteArgs['search']) {
  const page = new (module.searchPage ?? BillSearchPage)(module, search)
  await page.start()
  expect(page.loadError).toBe('')
  return page
}

/** The rows have come, or the reason why they have not. */
const settled = ({ rows: { list } }: BillSearchPage) =>
  vi.waitFor(() => expect(list.loading).toBeUndefined(), { timeout: 10_000, interval: 5 })

const sentTo = (path: string) =>
  server.requests.filter((request) => request.path === path).map(({ body }) => body)

/**
 * Looks through the rows of all parts of the form, because conditions on details such as
 * `goodscode` are sent apart from those of the record itself.
 */
function conditionOf(scheme: QueryScheme, name: string) {
  const field = scheme.all.map(({ row }) => row.findFormField(name)).find(Boolean)
  if (!field) throw new Error(`no condition ${name}`)
  return field
}

describe('a search by text', () => {
  it('asks page by page, beginning with 0', async () => {
    const page = await openSearch(sales)
    const { list } = page.rows
    // As long as nothing is asked, the page answers with no rows and sends nothing, so the list
    // counts as fully loaded.
    await list.loadMore()
    expect([list.allLoaded, sentTo('sale/quick-query')]).toEqual([true, []])

    page.searchByText([{ text: 'SC' }])
    await settled(page)
    await list.loadMore()
    expect(list.rows).toHaveLength(100)
    const query = { ...saleForm, value: 'SC', page_size: 50 }
    // The list counts its pages from 1, but a search by text calls the first one 0: index 1 is
    // sent as 1 - 1 + 0, index 2 as 1.
    expect(sentTo('sale/quick-query')).toEqual([
      { ...query, page_index: 0 },
      { ...query, page_index: 1 },
    ])
    expect(page.title).toMatch(/\(\d+\)$/)

    // Without a chip there is no search: the rows go, and the number of requests stays at two.
    page.searchByText([])
    await settled(page)
    expect([list.rows.length, page.search.asked]).toEqual([0, undefined])
    expect(sentTo('sale/quick-query')).toHaveLength(2)
  })

  it('names the fields that the user has chosen', async () => {
    const page = await openSearch(sales)
    // The fields load beside the page, which doesn't wait for them, so they may still be undefined
    // when it has opened.
    const [number, customer] = await vi.waitUntil(() => page.box.fields)
    page.searchByText([
      { field: number, text: 'SC' },
      { field: customer, text: 'ltd' },
    ])
    await settled(page)
    const data = [
      { id: number?.id, value: 'SC' },
      { id: customer?.id, value: 'ltd' },
    ]
    // Chips with a field are sent as a list of field ids and texts, in place of the single `value`
    // of a search in all fields.
    expect(sentTo('sale/quick-query')).toEqual([
      { ...saleForm, data, page_size: 50, page_index: 0 },
    ])
    const names = page.rows.list.rows.map(({ custname }) => `${custname}`)
    expect(names.length).toBeGreaterThan(0)
    expect(names.every((name) => /ltd/i.test(name))).toBe(true)
  })

  it('shows only what was searched for last', async () => {
    const page = await openSearch(sales)
    server.disturb('sale/quick-query', { delay: 300 })
    page.searchByText([{ text: 'SC' }])
    // The slow request must be on its way before the delay is lifted, or both searches would be
    // answered at once and nothing would be tested.
    await vi.waitFor(() => expect(sentTo('sale/quick-query')).toHaveLength(1))
    server.disturb('sale/quick-query')
    page.searchByText([{ text: 'nobody has this' }])
    await settled(page)
    // Waits longer than the delay of 300 ms, so that the late answer has had its chance to replace
    // the empty result.
    await new Promise((resolve) => setTimeout(resolve, 400))
    expect(page.rows.list.rows).toEqual([])
  })
})

describe('a search form', () => {
  it('sends what is filled in, each condition as a text', async () => {
    const scheme = await QueryScheme.load(currentSession(), saleForm)
    expect(sentTo('query/fields')).toEqual([{ ...saleForm, track_id: 0, scheme_id: 0 }])
    const filled: [string, FieldValue][] = [
      ['custname', 'Loraco'],
      ['opcode', 'xuhan;linyue'],
      ['signdate', '2026-01-01'],
      ['signdate+', '2026-12-31'],
      ['contractmoney', 2232.72],
      ['goodscode', 'K1001'],
    ]
    for (const [name, value] of filled) conditionOf(scheme, name).enterValue(value)
    const query = scheme.buildQuery()
    expect(query).toMatchObject({ module_id: 1700, query_kind: 170001, scheme_id: 0 })
    // Five of the six conditions are here, the number among them as the text `2232.72`. The sixth
    // concerns the goods and goes into `sub_detail`.
    expect(query.fields.map(({ value }) => value)).toEqual([
      'Loraco',
      'xuhan;linyue',
      '2026-01-01',
      '2026-12-31',
      '2232.72',
    ])
    expect(query.sub_detail).toMatchObject([{ query_kind: 170001, fields: [{ value: 'K1001' }] }])
    expect(scheme.summary[2]).toMatch(/: 2026-01-01$/)

    scheme.reset()
    // None of these conditions has a default, so a reset leaves nothing to send.
    expect(scheme.buildQuery()).toMatchObject({ fields: [], sub_detail: [] })
  })

  it('has no conditions where none are set up, which is no failure', async () => {
    server.disturb('query/fields', { body: JSON.stringify({ err_code: 0, result: null }) })
    const scheme = await QueryScheme.load(currentSession(), saleForm)
    expect(scheme.hasConditions).toBe(false)
  })

  it('finds records, and pages on with the conditions of that search', async () => {
    const scheme = await QueryScheme.load(currentSession(), saleForm)
    const customer = conditionOf(scheme, 'custname')
    customer.enterValue('a')
    // A page that is given a scheme searches as soon as it has loaded, and keeps the scheme for
    // the next time the form is opened.
    const page = await openSearch(sales, { scheme })
    await settled(page)
    // The query was built once when the search began. The second page must still ask for `a`, or
    // its rows would belong to another search than those above them.
    customer.enterValue('z')
    await page.rows.list.loadMore()
    const sent = sentTo('sale/query').filter(isJsonMap)
    // A search by conditions calls its first page 1, unlike one by text.
    expect(sent.map(({ page_index }) => page_index)).toEqual([1, 2])
    expect(sent[1]?.fields).toEqual(sent[0]?.fields)
  })

  it('opens again as it was filled in where the search began', async () => {
    const show = vi.spyOn(panels, 'show').mockResolvedValue(undefined)
    const ofSales = await QueryScheme.load(currentSession(), saleForm)
    const ofMails = await QueryScheme.load(currentSession(), { module_id: 200, query_kind: 20001 })
    const mails = new MailSearchPage(ofMails)
    await mails.start()
    await mails.searchMails()
    const page = await openSearch(sales, { scheme: ofSales })
    await page.openSearchConditions()
    // The spy opens no panel, so the test itself calls the source that each one was given. Getting
    // the very same scheme object shows that the form was kept and not loaded anew, which would
    // lose what was entered.
    const [first, second] = show.mock.calls.map(([{ props }]) => Object(props).source())
    expect(await first).toBe(ofMails)
    expect(await second).toBe(ofSales)
    show.mockRestore()
  })

  it('scans only plain texts, and lets several be chosen also for a long one', () => {
    // The fields are handed over directly, so their editors can be checked without an answer from
    // the server.
    const scheme = new QueryScheme({
      fields: [
        { field_type: 1, is_multi_select: true },
        { field_type: 1, input_mode: 12 },
        { field_type: 1, input_mode: 997 },
        { field_type: 7 },
        { field_type: 7, dict_name: 'DictUser', is_multi_select: true },
        // Only whether it is so.
        { field_type: 1, dict_name: 'DictUser', input_mode: 3 },
      ],
    })
    const editors = scheme.row.fields.map(({ definition }) => definition)
    expect(editors.map(({ editorType, controlType }) => `${editorType} ${controlType}`)).toEqual([
      'etText ctScanInput',
      'etText ctScanInput',
      'etText ctSingleLine',
      'etText ctSingleLine',
      'etDictMulti ctDictMultiCheck',
      'etAuto ctSingleLine',
    ])
    // This field names a dictionary, yet its values are not looked up there.
    expect(scheme.row.fields.at(-1)?.isFromDictionary).toBe(false)
  })

  it('does not begin with a default that it can not read yet', async () => {
    const fields = [
      {
        field_name: 'kind',
        field_type: 1,
        dict_name: 'DictTransferType',
        default_value: '库存调拨',
      },
    ]
    const body = JSON.stringify({ err_code: 0, result: { fields } })
    server.disturb('query/fields', { body })
    server.disturb('dictionary/list', { status: 500, body: '{}' })
    const load = () => QueryScheme.load(currentSession(), saleForm)
    // The default is a word that has to be found in the dictionary. If that can't be loaded, the
    // form fails as a whole rather than opening with a default that it can't send.
    await expect(load()).rejects.toThrow()
    // Whoever is refused it can still search.
    const refusal = JSON.stringify({ err_code: 403, err_msg: 'No right', result: null })
    server.disturb('dictionary/list', { body: refusal })
    // A refusal differs from a failure: the form opens, although the dictionary stays closed to
    // this user.
    expect((await load()).hasConditions).toBe(true)
    server.disturb('dictionary/list')
    // Once the dictionary answers again, a new load turns the word into the value `1`, so the
    // earlier failure has not stuck.
    expect((await load()).buildQuery().fields.map(({ value }) => value)).toEqual(['1'])
  })

  it('begins with its defaults, which count until they are emptied', async () => {
    // The first default is a word too, so its dictionary is loaded before the form is.
    await dictionaryCache().loadDictionaries(['DictBoolean'])
    // `more` is spread last, so a condition can replace the type and the visibility given here.
    const condition = (id: number, more: JsonMap) => ({
      id,
      field_name: `f${id}`,
      field_caption: `F${id}`,
      field_type: 1,
      is_hide: false,
      ...more,
    })
    const fields = [
      condition(1, { default_value: '是', input_mode: 2 }),
      condition(8, { default_value: true, input_mode: 2, field_type: 0 }),
      condition(2, { default_value: '1', field_type: 0 }),
      condition(3, { field_type: 0 }),
      condition(4, { value: '7', field_type: 2 }),
      condition(5, { default_value: 'x', is_hide: true }),
      condition(6, { input_mode: 6 }),
      condition(7, { field_type: 2 }),
    ]
    const body = JSON.stringify({ err_code: 0, result: { id: 9, fields } })
    server.disturb('query/fields', { body })
    const scheme = await QueryScheme.load(currentSession(), saleForm)
    const values = () => scheme.buildQuery().fields.map(({ id, value }) => `${id}:${value}`)
    // Conditions 3, 6 and 7 have neither a default nor a value and are left out. The hidden
    // condition 5 counts like the others.
    expect(values()).toEqual(['1:1', '8:1', '2:1', '4:7', '5:x'])
    conditionOf(scheme, 'f2').enterValue(false)
    conditionOf(scheme, 'f3').enterValue(false)
    conditionOf(scheme, 'f6').enterText(' ')
    // Switching off condition 2, which began as 1, sends 0. Condition 3 never had a value, so
    // false adds nothing there, and neither does a blank in condition 6.
    expect(values()).toEqual(['1:1', '8:1', '2:0', '4:7', '5:x'])
    // A year is typed, and no number is no condition.
    conditionOf(scheme, 'f6').enterText('2026')
    conditionOf(scheme, 'f7').enterText('0')
    expect(values()).toEqual(['1:1', '8:1', '2:0', '4:7', '5:x', '6:2026'])
    // Condition 5 is sent but not named, as the user can't see it.
    expect(scheme.summary.join()).toMatch(/^F1: .*,F4: 7,F6: 2026$/)
    // A choice also fills the hidden conditions that belong to it.
    conditionOf(scheme, 'f5').setFormFieldValue('y')
    scheme.reset()
    // A reset empties the visible conditions, even those that began with a default, but takes the
    // hidden one from `y` back to its `x`. Otherwise a restriction that the user can't see would
    // be lost or changed.
    expect(values()).toEqual(['5:x'])
  })
})

it('products are searched by one text or by a bar code', async () => {
  const records = server.store.recordsOf(product)
  const [first] = records.all
  const [spec] = first ? records.rowsOf('spec', first) : []
  const byText = await openSearch(products)
  byText.searchByText([{ text: 'a' }])
  await settled(byText)
  await byText.rows.list.loadMore()
  // The page is told at its opening which field to search, so the same box then asks by bar code.
  const byBarCode = await openSearch(products, { text: '', fieldName: 'barcode' })
  byBarCode.searchByText([{ text: `${spec?.barcode}` }])
  await settled(byBarCode)
  const page = { page_size: 50, page_index: 1 }
  // Both product searches begin with page 1, unlike the quick search of sales, and send neither a
  // module nor a kind of query.
  expect(sentTo('product/one-query')).toEqual(
    [1, 2].map((page_index) => ({ condition: 'a', ...page, page_index })),
  )
  expect(sentTo('product/bar-code')).toEqual([{ bar_code: spec?.barcode, ...page }])
  expect(byText.rows.list.rows.length).toBeGreaterThan(50)
  expect(byBarCode.rows.list.rows).toMatchObject([{ goodscode: first?.goodscode }])
})

it('nobody finds out a price that he may not see by searching for it', async () => {
  const show = vi.spyOn(panels, 'show').mockResolvedValue(undefined)
  const conditionsFor = async (user: string) => {
    await startSignedInSession(await login('demo123', user))
    await (await openSearch(products)).openSearchConditions()
    // The spy collects the calls of both users, so the last one is read. Its source loads the form
    // with the page's own test for secret fields.
    const scheme = await Object(show.mock.lastCall?.[0].props).source()
    return scheme.row.fields.map(({ field_name }: FormField) => field_name.toLowerCase())
  }
  // Shows that the form does have this condition. Without it, the check for the other user would
  // pass even if the field were gone for everybody.
  expect(await conditionsFor('demo')).toContain('fobprice')
  const left = await conditionsFor('warehouse')
  expect(left).toContain('goodscode')
  expect(left).not.toContain('fobprice')
  // The session is shared, so the tests below need the first user back.
  await startSignedInSession(await login('demo123', 'demo'))
  show.mockRestore()
})

it('each contact of a customer is a duplicate of its own', async () => {
  const page = await openSearch(customers)
  page.searchByText([{ field: page.box.fields?.[3], text: '@' }])
  await settled(page)
  expect(sentTo('customer/repeat-check')).toEqual([{ contact_email: '@' }])
  const { rows } = page.rows.list
  expect(rows).toHaveLength(50)
  // Fewer customer numbers than rows means that some customers appear more than once, each time
  // for another contact.
  expect(new Set(rows.map(({ custno }) => custno)).size).toBeLessThan(50)
})

it('customers found by their name are told apart, whatever the server says of contacts', async () => {
  // Both records have the same name and a `linkid` of 0, so only their `id` tells them apart. Rows
  // matched by contact alone would fall together into one.
  const result = [3, 4].map((id) => ({ id, linkid: 0, custname: 'Lindqvist' }))
  server.disturb('customer/repeat-check', { body: JSON.stringify({ err_code: 0, result }) })
  const page = await openSearch(customers)
  page.searchByText([{ text: 'Lindqvist' }])
  await settled(page)
  // The clean-up after each test doesn't cover this path.
  server.disturb('customer/repeat-check')
  expect(page.rows.list.rows).toHaveLength(2)
})
