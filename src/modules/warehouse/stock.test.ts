/*
 * Exercises the stock search, the stock list and view, the product choice and the copying of stock
 * into a stocktake against a sample server, with the dialogs mocked. One server connection and one
 * signed-in session serve the whole run, so cached dictionaries and parameters outlast a single
 * test. A test therefore puts back what it changes in them. Failures are staged with
 * server.disturb for a path, and the same call with the path alone lets requests through again.
 * Expected keys such as 202 or K1001-1 come from the sample data.
 */
import { expect, test, vi } from 'vitest'
import { textOf, type JsonMap } from '@/core/json'
import { onServerMessage } from '@/core/requests'
import { currentSession, login, startSignedInSession } from '@/core/session'
import { BillEditPage } from '@/bills/edit/bill-edit-page'
import {
  BillEditRouteArgs,
  BillViewRouteArgs,
  ProductSelectRouteArgs,
} from '@/bills/model/route-args'
import { getPermittedModuleHandler } from '@/bills/registry/module-handlers'
import { BillViewPage } from '@/bills/view/bill-view-page'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { showBottomSheetPanel, showConfirmDialog } from '@/ui/dialogs'
import { overlay } from '@/ui/overlay'
import { waitForResult } from '@/ui/overlay/run-operation'
import { pages } from '@/ui/page-stack/pages'
import { isWarehouseParamOn, warehouseParams } from '@/warehouse/parameters'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import { ProductSelectPage } from '../product/product-select-page'
import counting from './counting'
import copies from './counting/copies'
import { CountingCopyPage } from './counting/counting-copy-page'
import stock from './stock'
import { StockConditions } from './stock/stock-conditions'

// Only these two dialogs are replaced, the rest of the module stays real. A confirmation is
// answered with yes, while a sheet yields undefined, as if dismissed, unless a test queues an
// answer for it.
vi.mock('@/ui/dialogs', async (load) => ({
  ...(await load<object>()),
  showConfirmDialog: vi.fn(async () => 'yes'),
  showBottomSheetPanel: vi.fn(),
}))
/**
 * The connection has to stand before the login, because the login and the session start already
 * talk to the server.
 */
const server = await connectSampleServer()
await startSignedInSession(await login('demo123', 'boss'))

/**
 * Takes the latest request to the path, since the same path may have been asked by earlier tests
 * as well. Undefined when it was never asked.
 */
const lastBody = (path: string) =>
  server.requests.findLast((request) => request.path === path)?.body

test('the stock is found by many conditions, or by what a label says', async () => {
  const conditions = new StockConditions(currentSession())
  // The first load meets failing dictionaries and must still resolve; the second one then fills
  // the choices of the same fields.
  server.disturb('dictionary/get', { status: 500 })
  await conditions.load()
  server.disturb('dictionary/get')
  // What there is to choose from comes when the form opens again.
  await conditions.load()
  // What the query holds when nothing is entered; the later expectations spread it and override
  // single keys.
  const plain = { contract_type: -1, pro_type: -1, product_active: 0, view_unit_type: '-1' }
  expect(await conditions.buildStockQueryRequest('advanced')).toEqual(plain)

  const advanced = conditions.schemeOf('advanced').row
  // The trailing blank must be gone in the query, where K10 is expected with is_accurate 0.
  advanced.findFormField('goods_code')?.enterText('K10 ')
  advanced.findFormField('contract_type')?.enterValue('2')
  // The field takes several keys joined by semicolons, whereas the query joins them by commas: 1;2
  // becomes 1,2.
  advanced.findFormField('storage_id')?.enterValue('1;2')
  advanced.findFormField('view_unit_type')?.chooseOption({ key: '2', text: '' })
  // Only a first day is picked. The picker hangs on time_end here, yet the day has to land in
  // time_begin, and the empty time_end must not appear in the query.
  vi.mocked(showBottomSheetPanel).mockResolvedValueOnce({ from: '2026-05-01', to: '' })
  await advanced.findFormField('time_end')?.openPicker?.()
  advanced.findFormField('is_show_zero')?.enterValue(true)
  const users = (await dictionaryCache().loadDictionary('DictUser')) ?? never()
  // Makes the field keep the caption instead of the key. The query must carry the key of the
  // seller nevertheless.
  Object.assign(users, { savesKeys: false })
  const [seller = never()] = users.items
  advanced.findFormField('cust_op_code')?.applyDictionarySelection([seller])
  expect(await conditions.buildStockQueryRequest('advanced')).toEqual({
    ...plain,
    contract_type: 2,
    cust_op_code: seller.key,
    goods_code: { value: 'K10', is_accurate: 0 },
    storage_id: '1,2',
    time_begin: '2026-05-01',
    view_unit_type: '2',
    is_show_zero: 1,
  })
  // The dictionary object is shared through the cache, so the flag has to be restored for the
  // tests that follow.
  Object.assign(users, { savesKeys: true })

  const scanned = conditions.schemeOf('scanned').row
  const enter = (name: string, text: string) => scanned.findFormField(name)?.enterText(text)
  enter('storage_id', '没有的仓库')
  // A name that no warehouse bears must stop the search, and the message has to repeat what was
  // entered.
  await expect(conditions.buildStockQueryRequest('scanned')).rejects.toThrow('没有的仓库')
  enter('storage_id', '余姚周转仓')
  enter('location_id', 'A-02')
  enter('bar_code', 'K1001-1')
  expect(await conditions.buildStockQueryRequest('scanned')).toEqual({
    ...plain,
    storage_id: '2',
    location_id: '202',
    goods_code_list: 'K1001',
    specno_list: 'K1001-1',
  })
  // Two warehouses have such a place: the user is asked, and must be able to answer.
  enter('storage_id', '')
  // The check runs at the moment the sheet opens: an overlay that still blocked then would keep
  // the user from answering. The answer 102 is the place A-02 of warehouse 1.
  vi.mocked(showBottomSheetPanel).mockImplementationOnce(async () => {
    expect(overlay.blocks).toBe(false)
    return { key: '102' }
  })
  // Running the search through waitForResult puts it under the blocking overlay, without which the
  // check inside the sheet would prove nothing.
  const query = await waitForResult(() => conditions.buildStockQueryRequest('scanned'))
  expect(query).toMatchObject({ storage_id: '1', location_id: '102' })
  enter('bar_code', '4711')
  const result = { data: null, select_fields: [] }
  // The server reports success but has no products for the code, which must count as not found and
  // not as an empty condition.
  server.disturb('product/code', { body: JSON.stringify({ err_code: 0, result }) })
  await expect(conditions.buildStockQueryRequest('scanned')).rejects.toThrow('4711')
  server.disturb('product/code')
})

test('products are found in the stock, too, that a search has added to the choice', async () => {
  const choice = new ProductSelectPage(new ProductSelectRouteArgs(0, false))
  const dictionary = (await dictionaryCache().loadDictionary('DictInputProduct')) ?? never()
  const found = await dictionaryCache().fetchDictionaryPage(dictionary, { search: 'K100' })
  // Two of the products found by the search are taken over, and these come back in the query below
  // as K1001 and K1002.
  vi.mocked(showBottomSheetPanel).mockResolvedValueOnce(found.slice(0, 2))
  await choice.searchProducts()

  const conditions = new StockConditions(currentSession())
  await conditions.load()
  // The picker opens its page through pages.push, so resolving that call with the chosen items
  // stands for a user who confirms the choice.
  vi.spyOn(pages, 'push').mockResolvedValueOnce(choice.selection.chosenItems)
  await conditions.schemeOf('advanced').row.findFormField('goods_code_list')?.openPicker?.()
  expect(await conditions.buildStockQueryRequest('advanced')).toMatchObject({
    goods_code_list: 'K1001,K1002',
    specno_list: 'K1001-1,K1002-1',
  })
})

test('products whose specification is not told stand beside each other in the choice', async () => {
  const choice = new ProductSelectPage(new ProductSelectRouteArgs(0, false))
  // Both rows have null as their specification and differ in recguid alone. Were null used to tell
  // rows apart, the second would replace the first.
  const result = ['A1', 'A2'].map((recguid) => ({ recguid, productspecid: null }))
  server.disturb('product/batch-get', { body: JSON.stringify({ err_code: 0, result }) })
  await choice.list.loadMore()
  server.disturb('product/batch-get')
  expect(choice.list.rows).toEqual(result)
})

test('a place is found, too, where only the server searches the places', async () => {
  const conditions = new StockConditions(currentSession())
  await conditions.load()
  const places = (await dictionaryCache().loadDictionary('Dict_Location')) ?? never()
  // With this flag the places are looked up by a request instead of among the loaded items, as the
  // check of the last body confirms.
  Object.assign(places, { usesSystemNumbers: true })
  // The server row names its warehouse in the lower-cased filter column, as the number 2; the
  // query has to carry it as the string 2.
  const result = [{ id: 218, name: 'C-06', [places.filter_field.toLowerCase()]: 2 }]
  server.disturb('dictionary/fetch-data', { body: JSON.stringify({ err_code: 0, result }) })
  conditions.schemeOf('scanned').row.findFormField('location_id')?.enterText('C-06')
  const query = await conditions.buildStockQueryRequest('scanned')
  expect(query).toMatchObject({ storage_id: '2', location_id: '218' })
  expect(lastBody('dictionary/fetch-data')).toMatchObject({ filter: 'C-06' })
  server.disturb('dictionary/fetch-data')
  Object.assign(places, { usesSystemNumbers: false })
})

test('a refusal to tell what the warehouse uses is shown', async () => {
  const show = vi.fn()
  onServerMessage(show)
  // Without this the answer cached earlier would be used and the disturbed path never asked.
  currentSession().cache.forgetCachedValue('StoreConfig')
  server.disturb('store/parameter', { body: JSON.stringify({ err_code: 7, err_msg: 'locked' }) })
  // A refused answer counts as switched off, but must not be remembered: the same question gives
  // true once the server answers again.
  expect(await isWarehouseParamOn(warehouseParams.places)).toBe(false)
  expect(show).toHaveBeenCalledExactlyOnceWith('locked')
  server.disturb('store/parameter')
  expect(await isWarehouseParamOn(warehouseParams.places)).toBe(true)
})

test('conditions that nobody could ask for at first are there when the form opens again', async () => {
  currentSession().cache.forgetCachedValue('StoreConfig')
  server.disturb('store/parameter', { status: 500 })
  const conditions = new StockConditions(currentSession())
  await conditions.load()
  // The field is fetched once and checked after both loads, which also proves that the second load
  // keeps the fields instead of making new ones.
  const place = conditions.schemeOf('scanned').row.findFormField('location_id')
  expect(place?.is_visible).toBe(false)
  server.disturb('store/parameter')
  await conditions.load()
  expect(place?.is_visible).toBe(true)
})

test('an article tells which bills have changed its stock', async () => {
  const list = new (stock.listPage ?? never())(stock)
  await list.start()
  // Opening the list must not fetch any stock by itself, nor claim that there is none.
  expect(server.requests.some(({ path }) => path === 'storage/batch-get')).toBe(false)
  expect(list.emptyText).toBe('')
  const data = { module_id: 6371, pagesize: 1, pageindex: 1, device: 0 }
  const [record = {}] = await currentSession().loadDataList('storage/batch-get', { data })
  const args = new BillViewRouteArgs(Number(record.id), undefined, record)
  const view = new BillViewPage(stock, args, vi.fn())
  await view.start()
  expect(view.record.specno).toBe(record.specno)
  // The pictures come first and the movements second, in the order in which StockForms lists the
  // parts.
  const [, movements] = view.blocks
  await movements?.load()
  // Loading twice must not double the rows, or the sum below would be twice the amount in stock.
  // It would also be wrong if movements of one bill were merged.
  await movements?.reload()
  const rows = movements?.recordsOf() ?? []
  const total = rows.reduce((sum, { amount }) => sum + Number(amount), 0)
  expect(total).toBe(record.amount)
  const [newest = {}] = rows
  const handler = getPermittedModuleHandler(Number(newest.moduleid)) ?? never()
  // The spy keeps the page of the bill from opening and records the id that is handed over.
  const open = vi.spyOn(handler, 'openRecord').mockResolvedValue()
  await movements?.kind.openRecord?.(newest)
  expect(open).toHaveBeenCalledExactlyOnceWith(newest.billid)
})

// An undefined answer in the table makes the test lose the reply altogether; the other two replies
// carry err_code 0 and differ in the result.
test.each([
  ['the goods wait for an approval', { result: { type: 2 } }, 'warehouse.un_audit_warehouse'],
  ['the server does not say what it has done', { result: {} }, 'common.failed'],
  ['the answer gets lost', undefined, 'common.may_be_done'],
])('the user hears when the stock may not have been copied: %s', async (_, answer, text) => {
  const page = new CountingCopyPage()
  await page.start()
  // Choosing all warehouses gives the copy something to work on, so that it isn't turned down as
  // empty before the server is asked.
  page.scheme.row.findFormField('all_storage')?.enterValue(true)
  const body = JSON.stringify({ err_code: 0, ...answer })
  server.disturb('check/copy', answer ? { body } : { loseAnswer: true })
  await page.runCountingCopy()
  server.disturb('check/copy')
  expect(overlay.content?.text).toContain(text)
})

test('a copy of the stock becomes a stocktake', async () => {
  const page = new CountingCopyPage()
  await page.start()
  await page.runCountingCopy()
  // Nothing has been chosen yet, so the copy ends with this message.
  expect(overlay.content?.text).toBe('warehouse.cannot_be_empty')
  const fieldOf = (name: string) => page.scheme.row.findFormField(name)
  const warehouses = (await dictionaryCache().loadDictionary('DictStorage')) ?? never()
  const places = (await dictionaryCache().loadDictionary('Dict_Location')) ?? never()
  const warehouse = warehouses.items.find(({ key }) => key === '2') ?? never()
  // Fields keep the captions then, and each warehouse has places of the same names.
  for (const dictionary of [warehouses, places]) Object.assign(dictionary, { savesKeys: false })
  fieldOf('storage_id')?.applyDictionarySelection([warehouse])
  // Though the field keeps a caption now, the places must still be narrowed by the key 2 of the
  // warehouse.
  expect(fieldOf('location_id')?.parentFilter.value).toBe('2')
  const chosen = places.items.filter(({ key }) => ['201', '202'].includes(key))
  fieldOf('location_id')?.applyDictionarySelection(chosen)
  await page.runCountingCopy()
  // The warehouse goes out as a number, the places as a list of string keys.
  expect(lastBody('check/copy')).toEqual({ type: 0, storage_id: 2, location_id: ['201', '202'] })
  expect(overlay.content?.text).toBe('warehouse.copy_library_successfully')
  // Whoever copies it once more is asked first.
  await page.runCountingCopy()
  // The count includes the first copy, so it also shows that no question was asked then. The
  // mocked yes lets the second go ahead, with type 1 instead of 0.
  expect(showConfirmDialog).toHaveBeenCalledOnce()
  expect(lastBody('check/copy')).toMatchObject({ type: 1 })
  for (const dictionary of [warehouses, places]) Object.assign(dictionary, { savesKeys: true })

  const list = new (copies.listPage ?? never())(copies)
  await list.start()
  await list.reload()
  const [copy = {}] = list.rows.list.rows
  expect(list.rows.rowActions(copy)).toHaveLength(2)
  // The new stocktake takes its goods from the copy, which is named by its checkid.
  const source = { importKind: 636106, ids: [Number(copy.checkid)] }
  const edit = new BillEditPage(counting, new BillEditRouteArgs(-1, undefined, { source }), vi.fn())
  await edit.start()
  expect(edit.loadError).toBe('')
  const goods = edit.blocks.find(({ name }) => name === 'product')?.recordsOf() ?? []
  // Comparing sets ignores how many goods lie in a place, but both chosen places must occur and no
  // other.
  expect(new Set(goods.map(({ locationid }) => textOf(locationid)))).toEqual(
    new Set(['201', '202']),
  )
  // The counted amount starts out equal to the booked one.
  expect(goods.every(({ amount, actamount }: JsonMap) => amount === actamount)).toBe(true)

  expect(await list.rows.removeRow(copy)).toBe(true)
  expect(list.rows.has(Number(copy.checkid))).toBe(false)
  // One whose deletion nobody has confirmed is looked for.
  const [other = {}] = list.rows.list.rows
  // The reply to the deletion is lost, so the user is told that it may have happened. The row
  // disappears later, once the list has looked for it, hence the waiting.
  server.disturb('check/delete-copy', { loseAnswer: true })
  await list.rows.removeRow(other)
  expect(overlay.content?.text).toContain('common.may_be_done')
  await vi.waitFor(() => expect(list.rows.has(Number(other.checkid))).toBe(false))
})

/**
 * Written behind ?? it stops the test where a value is absent, and its return type takes undefined
 * out of the type of the expression.
 */
function never(): never {
  throw new Error('the module has no page of its own')
}
