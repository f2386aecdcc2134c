/*
 * Runs the list pages of contracts, customers and products against a sample server, from the
 * choice in a menu to the request that it causes and the rows that come back. Most tests sign in,
 * open a page through openList, act on its menus or rows, and then compare the last request or a
 * column of the list. The session has to exist before a page is made, as the page takes it on
 * construction. A disturbance put on a path of the server is taken back by naming that path alone.
 * The tests at the end need no server: they build menus, filters and boxes directly.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { isJsonMap, type JsonMap } from '@/core/json'
import { currentSession, login, startSignedInSession } from '@/core/session'
import { FieldDefinition } from '@/forms/fields/definition'
import { preferences } from '@/platform/preferences'
import type { OptionMenu } from '@/ui/filter-bar/option-menu'
import customer from '@/modules/customer'
import product from '@/modules/product'
import sale from '@/modules/sale'
import { overlay } from '@/ui/overlay'
import { customer as customersOfServer } from '../../../sample-server/data/modules/customer.ts'
import { product as productsOfServer } from '../../../sample-server/data/modules/product.ts'
import { sale as contractsOfServer } from '../../../sample-server/data/modules/sale.ts'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import { isInBox, parseListBox, type ListBox } from '../model/list-boxes'
import type { ModuleDefinition } from '../definition'
import { BillViewRouteArgs, type BillListRouteArgs } from '../model/route-args'
import { BillSearchPage } from '../search/bill-search-page'
import { BillViewPage } from '../view/bill-view-page'
import { BillListPage } from './bill-list-page'
import { BoxMenu } from './box-menu'
import { DateRangeFilter } from '@/ui/filter-bar/list-filter'
import { BoxFilter } from './box-filter'
import { OperatorFilter } from './operator-filter'
import { SortFilterMenu } from './sort-filter-menu'
import { sortSettings } from './sort-settings'
import { buildStatusTags } from '../model/standing'

// The rest of the module stays real. Emptying the trash goes on only after the answer 'yes', and
// nobody is there to click it.
vi.mock('@/ui/dialogs', async (original) => ({
  ...(await original<object>()),
  showConfirmDialog: async () => 'yes',
}))

const server = await connectSampleServer()

/**
 * Calling it again replaces the current session: that is how a test changes users, or plays a
 * second tab. Pages made earlier keep the session that they began with.
 */
const signIn = async (user = 'demo') => startSignedInSession(await login('demo123', user))

/**
 * Opens the list as the module wants it, with its own page class if it has one, and returns once
 * the rows are there.
 */
async function openList(
  module: ModuleDefinition = sale,
  options: BillListRouteArgs['options'] = {},
) {
  const page = new (module.listPage ?? BillListPage)(module, options)
  await page.start()
  // A failed load doesn't reject: start() comes back and leaves the reason in loadError.
  // Unchecked, the failure would show up later as a page without rows.
  expect(page.loadError).toBe('')
  // Loading sends off the first request without waiting for it. This second one is awaited, so
  // that tests can read rows and requests at once.
  await page.reload()
  return page
}

/**
 * Finds a filter by its class, as the tabs differ between modules. The constructor type takes
 * classes with any parameters, and the second instanceof both rules out undefined and gives the
 * result its type.
 */
function filterOf<Filter>(page: BillListPage, kind: abstract new (...args: never[]) => Filter) {
  const filter = page.filters.find((other) => other instanceof kind)
  if (filter instanceof kind) return filter
  throw new Error(`no ${kind.name}`)
}

/**
 * Searches only the rows that the menu shows at the moment: a box below a closed one has to be
 * opened first.
 */
async function choose(menu: OptionMenu, name: string) {
  const found = menu.shownRows.find(({ node }) => node.name === name)
  if (!found) throw new Error(name)
  await menu.choose(found.node)
}

/**
 * The reload sends the state of all filters, so choices made just before with choose() alone go
 * out in the same request.
 */
async function chooseBox(page: BillListPage, name: string) {
  await choose(filterOf(page, BoxFilter).menu, name)
  await page.reload()
}

/**
 * A date can stand in two sections, once as the date to filter by and once as an order. The
 * sections come in that sequence, so the last match is the order. The page reloads by itself if
 * the choice changes its query.
 */
const chooseSort = (page: BillListPage, caption: string) => {
  const rows = page.menuSections.flatMap((section) => section.rows)
  const row = rows.findLast((other) => other.caption === caption)
  if (!row) throw new Error(caption)
  return page.applySortChoice(row)
}

const lastRequest = (path: string) =>
  server.requests.findLast((request) => request.path === path)?.body
const columnOf = (page: BillListPage, name: string) => page.rows.list.rows.map((row) => row[name])

describe('the list of contracts', () => {
  beforeEach(async () => {
    // Sort orders and default filters are stored as preferences and outlive a page. Without this,
    // what one test stores would change the first request of the next.
    await Promise.all((await preferences.keys()).map((key) => preferences.remove(key)))
    await signIn()
  })

  test('begins with whatever the server shows, the newest first, and follows every choice', async () => {
    const page = await openList()
    // The whole body is compared, so a filter that adds a key of its own fails here. Order 1 runs
    // downwards and 0 upwards.
    expect(lastRequest('sale/batch-get')).toEqual({
      module_id: 1700,
      device: 0,
      date_range: ['', ''],
      box_id: 0,
      op_codes: [],
      sort: [{ field_name: 'id', order: 1 }],
      date_field: 'createtime',
      page_size: 50,
      page_index: 1,
    })

    // Neither this choice nor the next one reloads the page. The box chosen after them does, and
    // its request carries all three.
    filterOf(page, OperatorFilter).choose(['xuhan', 'yuhao'])
    await choose(filterOf(page, DateRangeFilter).menu, 'common.latest_year')
    await chooseBox(page, '完成箱')
    await chooseSort(page, '合同金额')
    expect(page.filters.map(({ title }) => title)).toEqual([
      'common.latest_year',
      '完成箱',
      '徐涵 +1',
    ])
    // Amounts may arrive as text, which would sort 1000 before 200, so they are compared as
    // numbers.
    const amounts = columnOf(page, 'contractmoney').map(Number)
    expect(amounts).toHaveLength(50)
    expect(amounts).toEqual(amounts.toSorted((a, b) => a - b))
    expect(new Set(columnOf(page, 'opcode'))).toEqual(new Set(['xuhan', 'yuhao']))
    expect(new Set(columnOf(page, 'execstatus'))).toEqual(new Set(['2']))

    // The first choice of the amount gave rising values. After choosing it a second time the list
    // runs downwards, and the delivery date chosen next is expected that way too, with order 1.
    await chooseSort(page, '合同金额')
    await chooseSort(page, '交货日期')
    expect(lastRequest('sale/batch-get')).toMatchObject({
      box_id: 14,
      sort: [{ field_name: 'deliverydate', order: 1 }],
    })
    // The first return to the usual order changes the query and asks the server. The second leaves
    // the query as it was, and applySortChoice then skips the reload: one request for two choices.
    const asked = server.requests.length
    await chooseSort(page, 'common.sort_default')
    await chooseSort(page, 'common.sort_default')
    expect(server.requests).toHaveLength(asked + 1)
  })

  test('a server that tells no forms once is asked again', async () => {
    // The answer reports success and yet holds no structure, so it has to be recognised as a
    // failure by its content.
    server.disturb('sale/structure', { body: '{"err_code":0,"result":null}' })
    // Made by hand, because openList would stop at the load error that is expected here.
    const page = new BillListPage(sale)
    await page.start()
    expect(page.loadError).toBe('common.data_load_error')
    server.disturb('sale/structure')
    // Works only if the empty answer was not kept as the model of the module.
    await page.start()
    expect(page.rows.model.listForm.definitions).not.toEqual([])
  })

  test('the defaults that a user has made are his own', async () => {
    const page = await openList()
    const [boxes, dates] = [filterOf(page, BoxFilter).menu, filterOf(page, DateRangeFilter).menu]
    // While customising is on, a choice in this menu becomes the user's default. The order chosen
    // below is stored without such a switch.
    boxes.toggleCustomising()
    await choose(boxes, '执行箱')
    dates.toggleCustomising()
    await choose(dates, 'common.last_year')
    await chooseSort(page, '合同号')

    // A new page in the same session knows nothing of the first one but what was stored.
    const again = await openList()
    expect(again.filters.map(({ title }) => title)).toEqual([
      'common.last_year',
      '执行箱',
      'common.users',
    ])
    expect(lastRequest('sale/batch-get')).toMatchObject({
      box_id: 13,
      sort: [{ field_name: 'contractno', order: 0 }],
    })
    // The other user gets the plain defaults on the same device, as the stored ones belong to the
    // user who made them.
    await signIn('xuhan')
    expect((await openList()).filters.map(({ title }) => title)).toEqual([
      'common.show_all',
      '全部单据',
      'common.users',
    ])
    // Whoever comes from what is to be approved wants to see that.
    await signIn()
    // With a box given, load() doesn't restore the filters. Otherwise the last year and the box
    // that were stored above would hide part of what waits for approval.
    const pending = await openList(sale, { boxType: 'bmUnAudit' })
    expect(new Set(columnOf(pending, 'approvestatus'))).toEqual(new Set(['1']))
    expect(new Set(columnOf(pending, 'opcode')).size).toBeGreaterThan(1)
  })

  test('a box holds what fits it, whatever operations do to a record', async () => {
    const page = await openList()
    await chooseBox(page, '草稿箱')
    const [draft = {}] = page.rows.list.rows
    const id = Number(draft.id)
    // Reports a change as an operation does, with just the fields it knows, and tells whether the
    // row is still listed directly afterwards, with no time for an answer from the server.
    const isThere = (change: JsonMap) => {
      page.rows.onRowsChanged([id], { rows: [{ id, ...change }] })
      return columnOf(page, 'id').includes(id)
    }
    expect(isThere({ remark: 'x' })).toBe(true)
    expect(isThere({ approvestatus: '1', execstatus: '0' })).toBe(false)
    // The row had left the list with the change before. It is back at once and complete, although
    // this change brings nothing but statuses, so its other values must have been remembered.
    expect(isThere({ approvestatus: '0', execstatus: '0' })).toBe(true)
    // An operation doesn't tell all that the list shows.
    expect(page.rows.list.findRow(id)).toEqual({ ...draft, remark: 'x' })
    // Both progress statuses still fit a draft. It is the status of a deleted record that takes
    // the row out.
    expect(isThere({ approvestatus: '0', execstatus: '0', status: '1' })).toBe(false)

    // These ids were not listed before, as with records that have just been made: the one that
    // fits the box is added, and the approved one is not.
    const isNewThere = (newId: number, approvestatus: string) => {
      page.rows.onRecordSaved(newId, { approvestatus, execstatus: '0', status: '0' })
      return columnOf(page, 'id').includes(newId)
    }
    expect([isNewThere(99_998, '0'), isNewThere(99_999, '2')]).toEqual([true, false])
  })

  test('whoever opens a record sees in the list where it stands by now', async () => {
    const page = await openList()
    const [row = {}] = page.rows.list.rows
    const contracts = server.store.recordsOf(contractsOfServer)
    // Changes the record on the server behind the list's back, as another user would.
    contracts.put({ ...contracts.find(Number(row.id)), approvestatus: '2', execstatus: '3' })
    // The view is handed the rows of the list and passes on what it loads. The list itself isn't
    // reloaded here.
    const args = new BillViewRouteArgs(Number(row.id), page.rows)
    const view = new BillViewPage(sale, args, () => true)
    await view.start()
    expect(page.rows.list.rows[0]).toMatchObject({
      id: row.id,
      approvestatus: '2',
      execstatus: '3',
    })
  })

  test('a draft goes to the trash, and from there for good', async () => {
    const page = await openList()
    const rows = page.rows
    const titles = (row: JsonMap) => rows.rowActions(row).map(({ title }) => title)
    const drafts = rows.list.rows.filter((row) => row.approvestatus === '0' && !row.chgno)
    // Two drafts are needed: one is deleted while all records are shown, the other from within the
    // box of drafts.
    const [first = {}, second = {}] = drafts
    expect(titles(first)).toEqual(['common.delete', 'common.operator'])
    expect(await rows.removeRow(first)).toBe(true)
    // Where all records are, it stays and shows what became of it.
    const trashed = rows.list.findRow(Number(first.id)) ?? {}
    expect(trashed).toMatchObject({ id: first.id, status: '1' })
    expect(titles(trashed)).toEqual(['common.delete'])

    await chooseBox(page, '草稿箱')
    // Also when nobody hears that it is there.
    server.disturb('sale/save', { loseAnswer: true })
    // The server carries out the change but its answer gets lost. The removal still has to count
    // as done, and the row has to go.
    expect(await rows.removeRow(second)).toBe(true)
    server.disturb('sale/save')
    expect(columnOf(page, 'id')).not.toContain(second.id)
    // A late report about a record that is in the trash by now must not bring it back among the
    // drafts. The report says nothing of the status, so the list has to know it from before.
    rows.onRecordSaved(Number(second.id), { remark: 'new' })
    expect(columnOf(page, 'id')).not.toContain(second.id)

    await chooseBox(page, '垃圾箱')
    expect(columnOf(page, 'id')).toEqual(expect.arrayContaining([first.id, second.id]))
    // The same call that moved a draft to the trash deletes for good when the row is already
    // there.
    await rows.removeRow(trashed)
    expect(columnOf(page, 'id')).not.toContain(first.id)
    // Somebody else was faster.
    expect(await rows.removeRow(trashed)).toBe(true)
  })

  test('what a search changes shows in the list that it began in', async () => {
    const page = await openList()
    const [listed = {}] = page.rows.list.rows
    const search = new BillSearchPage(sale, { listBelow: page.rows })
    await search.start()
    // Not awaited: the search fills its list on its own, hence the wait for a full page of 50
    // rows.
    search.searchByText([{ text: 'SC' }])
    await vi.waitFor(() => expect(search.rows.list.rows).toHaveLength(50))
    // A record that the server has, but that the list below has not loaded.
    const found = search.rows.list.rows.find(({ id }) => !page.rows.list.findRow(Number(id))) ?? {}
    const [listedId, foundId] = [Number(listed.id), Number(found.id)]
    // Now the search knows both records, whether or not its own first page had the listed one.
    search.rows.list.putRow(listed)

    // Three cases: a record that both lists show, one that only the search shows, and one that
    // neither knows. The first is updated below, the second stays out because it is not new, and
    // the third counts as new and is added.
    for (const id of [listedId, foundId, 99_999]) search.rows.onRecordSaved(id, { remark: 'new' })
    expect(page.rows.list.findRow(listedId)).toEqual({ ...listed, remark: 'new' })
    expect(page.rows.list.findRow(foundId)).toBeUndefined()
    expect(page.rows.list.findRow(99_999)).toMatchObject({ remark: 'new' })
    const pending = [listedId, foundId].map((id) => ({ id, approvestatus: '1' }))
    search.rows.onRowsChanged([listedId, foundId], { rows: pending })
    expect(page.rows.list.findRow(listedId)).toMatchObject({ approvestatus: '1', remark: 'new' })
    expect(page.rows.list.findRow(foundId)).toBeUndefined()
  })

  test('the trash is emptied as it is shown, whatever the user looks at meanwhile', async () => {
    // Only the clock is replaced. Timers stay real, as the delayed answers of the server and the
    // waiting below depend on them.
    vi.useFakeTimers({ toFake: ['Date'] })
    // One minute before the month and the year end. Clearing begins after midnight, when "this
    // month" would already mean January, yet it has to ask for December as the list did.
    vi.setSystemTime('2026-12-31T23:59')
    const page = await openList()
    await choose(filterOf(page, DateRangeFilter).menu, 'common.this_month')
    await chooseBox(page, '垃圾箱')
    const trash = lastRequest('sale/batch-get')
    // A server that knows no pages answers the same rows each time.
    const result = Array.from({ length: 50 }, (_, index) => ({ id: index + 1 }))
    // Each page comes back full, so a short page can't end the reading. The delay leaves time to
    // change the box while the ids are still being collected.
    server.disturb('sale/batch-get', { delay: 50, body: JSON.stringify({ err_code: 0, result }) })
    await page.reload()
    vi.setSystemTime('2027-01-01T00:01')
    const before = server.requests.length
    const clearing = page.clearAllRows()
    // Waits until the first request of the clearing is out, so that the change of box really falls
    // into the middle of it.
    await vi.waitFor(() => expect(server.requests.length).toBeGreaterThan(before))
    await chooseBox(page, '草稿箱')
    await clearing
    vi.useRealTimers()
    server.disturb('sale/batch-get')
    // Page one brings 50 ids and page two the same 50. As no id is new, the reading stops there,
    // and each id is sent once.
    expect(lastRequest('sale/batch-clear')).toEqual({ data: result.map(({ id }) => id) })
    const asked = server.requests.map(({ body }) => body).filter(isJsonMap)
    // Exactly one request for a second page, and no different from the one that showed the trash
    // except for its number. The drafts chosen meanwhile leave no trace in it.
    expect(asked.filter(({ page_index }) => page_index === 2)).toEqual([
      { ...(isJsonMap(trash) && trash), page_index: 2 },
    ])
  })

  test('a trash that was emptied without an answer is shown as it is now', async () => {
    const page = await openList()
    await chooseBox(page, '垃圾箱')
    const { list } = page.rows
    // A copy, because the list is about to lose these rows and they are put back later.
    const shown = [...list.rows]
    expect(shown).not.toEqual([])
    server.disturb('sale/batch-clear', { loseAnswer: true })
    await page.clearAllRows()
    server.disturb('sale/batch-clear')
    expect(overlay.content?.text).toContain('common.may_be_done')
    // The list refreshes after the clearing without being waited for, even though the clearing
    // seemed to fail.
    await vi.waitFor(() => expect(list.rows).toEqual([]))

    // Makes the list out of date on purpose. It has rows, so clearing gets past its first check,
    // then finds no ids on the server, says so and sends nothing to delete.
    list.replaceAll(shown)
    const sent = server.requests.filter(({ path }) => path === 'sale/batch-clear').length
    await page.clearAllRows()
    expect(overlay.content?.text).toBe('common.clear_no_data')
    expect(server.requests.filter(({ path }) => path === 'sale/batch-clear')).toHaveLength(sent)
  })

  test('who may only look things up neither sees nor asks for more', async () => {
    await signIn('buyer')
    const page = await openList()
    // More than five operators also proves that there are rows, without which the loop below would
    // check nothing.
    expect(new Set(columnOf(page, 'opcode')).size).toBeGreaterThan(5)
    const boxes = filterOf(page, BoxFilter).menu.shownRows.map(({ node }) => node.name)
    expect(boxes).not.toContain('草稿箱')
    for (const row of page.rows.list.rows) {
      expect(page.rows.rowActions(row).map(({ title }) => title)).toEqual(['common.operator'])
    }
  })
})

test('customers and products ask in their own ways', async () => {
  await signIn()
  // A warning names the list and replaces its whole query: just the id of the warning and the page
  // go out, without filters or order.
  const warned = await openList(customer, { warning: { id: 3, label: '信用额度低' } })
  expect(warned.title).toBe('信用额度低')
  expect(lastRequest('customer/get-warning')).toEqual({ id: 3, page_size: 50, page_index: 1 })

  const customers = await openList(customer)
  // Customers have a query of their own, without the module, device and box that contracts send.
  expect(lastRequest('customer/batch-get')).toEqual({
    op_code: '',
    list_type: 0,
    contain_self_public: false,
    group_type: 0,
    date_range: ['', ''],
    date_field: 'createDate',
    sort: [{ field_name: 'id', order: 1 }],
    page_size: 50,
    page_index: 1,
  })
  // For customers the same menu also switches between kinds of lists, which changes the title
  // along with the rows.
  await chooseSort(customers, 'customer.high_seas_customers')
  expect(customers.title).toBe('customer.high_seas_customers')
  expect(new Set(columnOf(customers, 'status'))).toEqual(new Set(['2']))

  const products = await openList(product)
  expect(lastRequest('product/batch-get')).toMatchObject({
    product_type: 0,
    type_kind: 0,
    cust_id: 0,
    op_code: '',
    sort: [{ field_name: 'productid', order: 1 }],
  })
  expect(products.rows.list.rows).toHaveLength(50)

  // The customer given on opening reaches the query as cust_id, together with another type_kind
  // than the plain list sends.
  await openList(product, { customer: { id: 12, name: 'Ferova' } })
  expect(lastRequest('product/batch-get')).toMatchObject({ type_kind: 4, cust_id: 12 })
})

test('nobody sorts products by a price that he may not see', async () => {
  await signIn('boss')
  const page = await openList(product)
  await chooseSort(page, '成本价')
  const session = currentSession()
  // The right is lost while the page stays open and the cost price is still its chosen order. The
  // menu asks for the permitted fields anew each time, so the next query falls back to the order
  // by id.
  session.rights = { ...session.rights, 501: [] }
  await page.reload()
  const sort = [{ field_name: 'productid', order: 1 }]
  expect(lastRequest('product/batch-get')).toMatchObject({ sort })
  expect(page.sort.sortSection.rows.map(({ caption }) => caption)).not.toContain('成本价')
})

test('a customer whom the user follows stays in that list, whatever is done with him', async () => {
  await signIn()
  const data = { bill_id: 7, operator_type: 1 }
  // Written straight to the server, before the list is opened.
  await currentSession().writeData('customer/attention', { data })
  const page = await openList(customer)
  await chooseSort(page, 'customer.follow_customers')
  const followed = page.rows.list.findRow(7)
  // The list of followed customers can't be judged by a changed status. The row has to survive
  // both the report and any question to the server that follows, hence the wait until nothing is
  // loading.
  page.rows.onRowsChanged([7], { rows: [{ ...followed, approvestatus: '1' }] })
  await vi.waitFor(() => expect(page.rows.list.loading).toBeUndefined())
  expect(columnOf(page, 'id')).toContain(7)
})

test('a customer who was given up and claimed again is back in the list', async () => {
  await signIn()
  const { rows } = await openList(customer)
  const [own = {}] = rows.list.rows
  const id = Number(own.id)
  // Given up, the customer no longer belongs here and leaves at once. The server isn't told, so
  // its record still says that he does.
  rows.onRowsChanged([id], { rows: [{ ...own, status: '2' }] })
  expect(rows.has(id)).toBe(false)
  // A report without rows says that something has changed, but not what. The list has to ask the
  // server, which is why the return is waited for.
  rows.onRowsChanged([id], {})
  await vi.waitFor(() => expect(rows.has(id)).toBe(true))
})

test('a customer stays among those of his type, though his row may not tell it', async () => {
  await signIn()
  const page = await openList(customer)
  await chooseBox(page, '批发商')
  const id = Number(page.rows.list.rows[0]?.id)
  // Without a type the row can't show whether it still fits, so it must not be dropped for that.
  // The later report names another type, and there the row goes at once.
  page.rows.onRowsChanged([id], { rows: [{ id, grouptype: null }] })
  await vi.waitFor(() => expect(page.rows.list.loading).toBeUndefined())
  expect(columnOf(page, 'id')).toContain(id)
  page.rows.onRowsChanged([id], { rows: [{ id, grouptype: '1' }] })
  expect(columnOf(page, 'id')).not.toContain(id)
})

// The place is either the name of a box to choose in the menu, or a position that is stored as a
// preference before the page opens.
test.each([
  {
    name: 'a customer',
    module: customer,
    records: customersOfServer,
    place: '批发商',
    values: { grouptype: '1' },
  },
  {
    name: 'a product',
    module: product,
    records: productsOfServer,
    place: { typeKind: 1, level: 1, productTypeId: 1 },
    values: { typeid: '2' },
  },
])('$name of another type leaves the list of the former one', async (filed) => {
  const { module, records, place, values } = filed
  await signIn()
  const key = currentSession().preferenceKey(module.module_id, 'box_select')
  if (typeof place === 'object') await preferences.set(key, JSON.stringify(place))
  const page = await openList(module)
  if (typeof place === 'string') await chooseBox(page, place)
  // Keeps the stored place from deciding what later tests see when they open this module.
  await preferences.remove(key)
  const { rows } = page
  const [row = {}] = rows.list.rows
  const id = Number(row[module.fields.id])
  const stored = server.store.recordsOf(records)
  // A copy, so that the former values survive the change and can be put back.
  const former = { ...stored.find(id) }
  // The server has to know the new type before the list hears of it, since the list may ask there
  // where the record belongs.
  stored.put({ ...former, ...values })
  rows.onRecordSaved(id, values)
  await vi.waitFor(() => expect(rows.has(id)).toBe(false))
  // The page of the record tells once more what the server has made of it.
  rows.onRecordSaved(id, { ...former, ...values })
  await vi.waitFor(() => expect(rows.list.loading).toBeUndefined())
  expect(rows.has(id)).toBe(false)
  // Files the record under its former type again, which also leaves the server's data as this test
  // found them.
  stored.put({ ...former })
  rows.onRecordSaved(id, former)
  await vi.waitFor(() => expect(rows.has(id)).toBe(true))
})

test('a deleted customer leaves the list, which stays where the user has got', async () => {
  await signIn()
  const { rows } = await openList(customer, { warning: { id: 3, label: '' } })
  // Takes the first row whose leading action is a dangerous one, which is how deletion is marked.
  const draft = rows.list.rows.find((row) => rows.rowActions(row)[0]?.dangerous) ?? {}
  expect(await rows.removeRow(draft)).toBe(true)
  expect(overlay.content?.text).toBe('customer.successfully_deleted!')
  expect(rows.has(Number(draft.id))).toBe(false)
  // Checked without waiting: a request under way here would mean that the list is loading again,
  // and the user could lose his place.
  expect(rows.list.loading).toBeUndefined()
})

// A cancelled contract shows that alone, whatever its other statuses say. Otherwise a change comes
// before the progress: approvestatus 3 with execstatus 2 and chgno 2 gives change and finish,
// while a chgno of '0' counts as no change.
test.each([
  [{ status: '1', approvestatus: '2', execstatus: '1' }, ['cancel']],
  [{ status: '0', approvestatus: '1' }, ['pending']],
  [{ approvestatus: '2', execstatus: '' }, ['approved']],
  [{ approvestatus: '3', execstatus: '2', chgno: 2 }, ['change', 'finish']],
  [{ approvestatus: '2', execstatus: '3', chgno: '0' }, ['abort']],
  [{ approvestatus: '2', execstatus: '4' }, []],
  [{ approvestatus: '0' }, ['draft']],
  [{ status: '0', approvestatus: '' }, []],
])('a contract with %o is tagged %o', (row, tags) => {
  // Cuts each key after its last dot or underscore, so that just the final word is compared.
  const captions = buildStatusTags(sale, row).map(({ caption }) => caption.replace(/.*[._]/, ''))
  expect(captions).toEqual(tags)
})

test('each list keeps its own order, also when another tab has stored one', async () => {
  await signIn()
  const settings = { sort_asc: true, date_field: '', show_mode: 'list' } as const
  const here = sortSettings(currentSession())
  await here.write('sale', { ...settings, sort_field: 'contractno' })
  // The second sign-in gives a session of its own, as another tab has. The settings made before it
  // still belong to the first.
  await signIn()
  const there = sortSettings(currentSession())
  await there.write('quotation', { ...settings, sort_field: 'amount' })
  // Deliberately not awaited, so that two writes overlap. Neither may undo the other, nor wipe out
  // the order that the other session has stored in between.
  void here.write('purchase', { ...settings, sort_field: 'orderno' })
  await here.write('sale', { ...settings, sort_field: 'signdate' })
  const fields = ['sale', 'quotation', 'purchase'].map(async (list) => {
    const { sort_field } = await there.read(list)
    return sort_field
  })
  expect(await Promise.all(fields)).toEqual(['signdate', 'amount', 'orderno'])
})

test('a list without any date refuses a range and stays as it is', () => {
  const [done, close] = [vi.fn(), vi.fn()]
  // Calls the handler that the panel would get, without drawing it. The refusal closes the panel
  // once and reports no choice.
  new DateRangeFilter(1700, () => false).panel(done, close).props?.onSelect()
  expect(overlay.content?.text).toBe('common.date_field_not_set')
  expect([done.mock.calls, close.mock.calls]).toEqual([[], [[]]])
})

test('a list is sorted by what people read, and filtered by any date', () => {
  // One field for each rule. Of the hidden ones createtime can still be sorted by, but chgno and
  // finish_date can't; texts of length 1, of 257 or without a limit appear only in the full list,
  // and custid in neither.
  const fields = [
    { field_name: 'contractno', sys_type: 'varchar', length: 50 },
    { field_name: 'custid', sys_type: 'int' },
    { field_name: 'createtime', sys_type: 'datetime', is_visible: false },
    { field_name: 'remark', sys_type: 'varchar(max)' },
    { field_name: 'totalprice', sys_type: 'decimal' },
    { field_name: 'moneykind', sys_type: 'varchar', length: 1 },
    { field_name: 'memo', sys_type: '', data_type: 6 },
    { field_name: 'note', sys_type: 'varchar', length: 257 },
    { field_name: 'chgno', sys_type: 'int', is_visible: false },
    { field_name: 'finish_date', sys_type: 'datetime', is_visible: false, field_caption: 'end' },
  ].map((field) => new FieldDefinition({ field_caption: field.field_name, ...field }))
  const menu = new SortFilterMenu({
    listKey: 'payment',
    idField: 'paymentreqid',
    dateField: 'CreateTime',
    // Hands out the same array each time, so that the fields added and removed below reach the
    // menu without building it again.
    fields: () => fields,
  })
  const [dates, order] = menu.sections.map(({ rows }) => rows.map(({ caption }) => caption))
  expect(dates).toEqual(['createtime', 'end'])
  expect(order).toEqual(['common.sort_default', 'contractno', 'createtime', 'totalprice', 'memo'])
  const all = menu.fullSortSection.rows.map(({ caption }) => caption)
  const others = all.filter((caption) => !order?.includes(caption))
  expect(others).toEqual(['remark', 'moneykind', 'note'])
  // The menu was given CreateTime and the form says createtime: names are matched whatever their
  // case.
  expect(menu.dateSection.rows.map(({ isChosen }) => isChosen)).toEqual([true, false])

  // Forms that write the name in capitals offer the records' own order twice.
  fields.push(new FieldDefinition({ field_name: 'PaymentReqID', sys_type: 'int' }))
  // The usual order and the new field both stand for the order by id, but just one of them may
  // look chosen.
  expect(menu.sortSection.rows.filter(({ isChosen }) => isChosen)).toHaveLength(1)

  menu.change({ sort_field: 'TotalPrice', sort_asc: true, date_field: 'finish_date' })
  const chosen = { sort: [{ field_name: 'TotalPrice', order: 0 }], date_field: 'finish_date' }
  expect(menu.toQuery()).toEqual(chosen)
  // The form has changed since then.
  fields.splice(0)
  const usual = { sort: [{ field_name: 'paymentreqid', order: 1 }], date_field: 'CreateTime' }
  // Both stored names have lost their field, so order and date each fall back to those that the
  // menu was made with.
  expect(menu.toQuery()).toEqual(usual)
})

// Cases without a last value expect undefined: the record alone can't settle it, and the server
// has to be asked. A status that doesn't fit is enough for a plain no.
test.each([
  ['the statuses say it', { box_type: 5 }, { approvestatus: '2', execstatus: '1' }, true],
  ['one status forbids it', { box_type: 9 }, { approvestatus: '1', execstatus: '1' }, false],
  ['it may be somebody else’s turn', { box_type: 0 }, { approvestatus: '2', execstatus: '1' }],
  [
    'any progress fits',
    { box_type: 5, exec_status_value: '' },
    { approvestatus: '2', execstatus: '0' },
  ],
  ['the record lacks a status', { box_type: 5 }, { approvestatus: '2' }],
  ['there are no boxes', undefined, { status: '0', approvestatus: '1' }, true],
  ['there are none, and it is deleted', undefined, { status: '1', approvestatus: '0' }, false],
])('whether a record lies in a box: %s', (_why, box, record, expected?: boolean) => {
  const statuses = { approve_status_value: "'2', '3'", exec_status_value: "'1'" }
  expect(isInBox(box && parseListBox({ ...statuses, ...box }), sale, record)).toBe(expected)
})

// Boxes 0 and 7 name themselves as parent, and the last has neither id nor parent. Following
// parents blindly would go round in circles or lose them, yet each is listed once.
test('a box that stands below itself, or below none, is there all the same', () => {
  const boxes = [
    { box_id: 0, parent_id: 0, box_type: 11 },
    { box_id: 5, parent_id: 0 },
    { box_id: 6, parent_id: 0, box_type: 12 },
    { box_id: 7, parent_id: 7 },
    { box_name: 'new' },
  ]
  const menu = new BoxMenu(boxes.map(parseListBox), { preferenceKey: '' })
  expect(menu.shownRows.map(({ node }) => node.value)).toEqual([0, 5, 6, 7, undefined])
  const withoutUse = menu.shownRows.filter(({ node }) => !node.canSelect)
  expect(withoutUse.map(({ node }) => node.value)).toEqual([6])
})

test('boxes stand below each other as far as the user has a use for them', async () => {
  const box = (box_id: number, box_type: number, parent_id: number, has_child = false) =>
    parseListBox({ box_id, box_type, parent_id, has_child, box_name: `${box_id}` })
  // Those that come only when somebody opens the box above them.
  const below: Record<number, ListBox[]> = {
    2: [box(8, 12, 2), box(9, 9, 2)],
    6: [box(7, 12, 6, true)],
  }
  // Box 6 names a parent that isn't in the list and so stands at the top. Boxes 3, 4 and 5 are of
  // no use to this user and stay hidden.
  const menu = new BoxMenu(
    [
      box(1, 11, -1),
      box(2, 9, 1, true),
      box(3, 12, 1),
      box(4, 10, -1),
      box(5, 19, -1),
      box(6, 12, 99, true),
    ],
    { preferenceKey: '', loadChildren: async ({ box_id = 0 }) => below[box_id] ?? [] },
  )
  // Writes the depth as leading blanks, so that the tree can be compared as a flat list.
  const shown = () => menu.shownRows.map(({ node, depth }) => `${' '.repeat(depth)}${node.name}`)
  expect(shown()).toEqual(['1', ' 2', '6'])
  expect(menu.current?.box_id).toBe(1)
  const searches = menu.shownRows.at(-1)?.node
  expect(searches?.canSelect).toBe(false)
  // Opening a box fetches what is below it. Box 6 itself can't be chosen, but box 7 inside it can.
  if (searches) await menu.toggle(searches)
  expect(shown()).toEqual(['1', ' 2', '6', ' 7'])
  await choose(menu, '7')
  expect(menu.current?.box_id).toBe(7)
  const own = menu.shownRows[1]?.node
  if (own) await menu.toggle(own)
  // Of the two boxes that came for box 2, the one numbered 8 is left out, being of the same kind
  // as the hidden 3 and just as empty.
  expect(shown()).toEqual(['1', ' 2', '  9', '6', ' 7'])
})
