/*
 * Runs the product pages, rows and actions against a sample server and checks both what they show
 * and what they ask for. The tests share the server, its record of requests and the signed-in
 * session, so their order matters. A test disturbs a server path to get a special answer or a
 * failure, and a second call with the path alone ends that. Work that goes on after a page has
 * started or an action has returned is awaited with vi.waitFor.
 */
import { expect, test, vi } from 'vitest'
import { fireAppEvent } from '@/core/events'
import type { JsonMap } from '@/core/json'
import { currentSession, login, startSignedInSession } from '@/core/session'
import { makeRoot, type TypeKind } from '@/dict/product-types/product-type'
import { ProductTypeTree } from '@/dict/product-types/product-type-tree'
import type { Bill } from '@/bills/model/bill'
import { BillEditRouteArgs, BillViewRouteArgs } from '@/bills/model/route-args'
import { product as productData } from '../../../sample-server/data/modules/product.ts'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import product from '.'
import { ProductActions } from './product-actions'
import { ProductEditPage } from './product-edit-page'
import { fileNewProduct } from './product-head'
import { ProductListPage } from './product-list-page'
import { SpecificationReviewed } from './product-review'
import { ProductRows } from './product-rows'
import { ProductSearchPage } from './product-search-page'
import { ProductViewPage } from './product-view-page'

// Vitest lifts this above the imports, so the pages load the mocked panels from the start.
// Whatever panel is shown answers at once with folder 2, which is where the newtypeid 2 of a moved
// product comes from.
vi.mock('@/ui/dialogs/panels', () => ({
  panels: { show: async () => ({ productTypeId: 2 }) },
}))

const server = await connectSampleServer()
// Whoever holds the right for it moves products out of all lists, and folders can have numbers of their own.
const options = server.store.dictionaries.find(({ name }) => name === 'DictSysOption')
/**
 * Read before rows is replaced: called inside the new function, options.rows would call itself
 * without end.
 */
const optionRows = options?.rows() ?? []
const ownOptions = ['50143', '50107'].map((code) => ({ code, name: '1' }))
if (options) options.rows = () => [...optionRows, ...ownOptions]
await startSignedInSession(await login('demo123', 'demo'))

// The id -1 stands for a product that doesn't exist yet. Though the dictionary request fails, the
// page has no load error and leaves the field visible.
test('a product can be made though nobody can tell which fields it has', async () => {
  server.disturb('dictionary/get-full', { status: 500 })
  const page = new ProductEditPage(product, new BillEditRouteArgs(-1), vi.fn())
  await page.start()
  // Ended before the expectation, so that a failing check doesn't leave the disturbance to the
  // tests that follow.
  server.disturb('dictionary/get-full')
  expect([page.loadError, page.head.findFormField('fabric')?.is_visible]).toEqual(['', true])
  page.close()
})

test('a product shows the fields of its scheme, and is asked for by the folder it was found in', async () => {
  const list = new ProductListPage(product, { boxType: 'bmUnAudit' })
  await list.start()
  // The rows of the list go along as the opener. Their folder gives the type_kind 7 in the
  // request, which a product opened without a list would lack.
  const page = new ProductViewPage(product, new BillViewRouteArgs(1, list.rows), vi.fn())
  await page.start()
  const { body } = server.requests.findLast(({ path }) => path === 'product/get') ?? {}
  const asked = { product_id: 1, type_kind: 7, is_edit: false }
  expect(body).toEqual(asked)
  const edit = new ProductEditPage(product, new BillEditRouteArgs(1, page), vi.fn())
  await edit.start()
  expect(edit.isReadOnly).toBe(false)
  // Takes in all requests for a product since the server was connected, so an earlier test that
  // loads an existing product would break the count. The editor, opened from the view, has to ask
  // with the same body.
  const requests = server.requests.filter(({ path }) => path === 'product/get')
  expect(requests.map((request) => request.body)).toEqual([asked, asked])
  edit.close()
  // The view doesn't wait for its fields to be hidden, so they may still be shown when start
  // returns.
  await vi.waitFor(() => expect(page.hiddenFields).toEqual(['fabric']))
})

test('the folder tells which fields a product has, also where the product itself does not', async () => {
  const folder = { producttypeid: 1, schemeid: 2 }
  const body = JSON.stringify({ err_code: 0, result: folder })
  server.disturb('product/get-product-type', { body })
  const page = new ProductViewPage(product, new BillViewRouteArgs(1), vi.fn())
  // A value that the page must replace. The list is empty to begin with, so without this the
  // expectation would hold before the scheme had been looked up.
  page.hiddenFields = ['unknown']
  await page.start()
  await vi.waitFor(() => expect(page.hiddenFields).toEqual([]))
  server.disturb('product/get-product-type')
  page.close()
})

test('who may only look at a product sees no fields of other kinds either', async () => {
  // The answer carries nothing but the number, and so no right to edit. The page then opens for
  // reading only, and the field of another scheme is hidden as well as locked.
  const body = JSON.stringify({ err_code: 0, result: { productid: 1 } })
  server.disturb('product/get', { body })
  const page = new ProductEditPage(product, new BillEditRouteArgs(1), vi.fn())
  await page.start()
  server.disturb('product/get')
  const fabric = page.head.findFormField('fabric')
  expect([page.isReadOnly, fabric?.is_visible, fabric?.is_readonly]).toEqual([true, false, true])
  page.close()
  // Nor does anybody change what lies in one of the bins.
  expect(product.mayEdit?.({ status: '2', ____can_edit: true })).toBe(false)
})

test('the folders are those of the person whose products are shown', async () => {
  const page = new ProductListPage(product, { boxType: 'bmUnAudit' })
  await page.start()
  const [, folders, owners] = page.filters
  const ignore = () => {}
  // The tree is reached through the props of the filter's panel, whose type is unknown; the check
  // after it narrows the type and stops the test early if the filters change places.
  const tree: unknown = folders?.panel(ignore, ignore).props?.tree
  if (!(tree instanceof ProductTypeTree)) throw new Error('no folders')
  // The company approves no products, so there are none to wait for it.
  const kinds = tree.roots.map(({ type }) => type.typeKind)
  expect(kinds).not.toContain('tkAudit')
  // Opens the user's own folders and returns the body of the latest folder request, so each call
  // shows which owner was asked for.
  const openOwn = async () => {
    const root = tree.roots.find(({ type }) => type.typeKind === 'tkOwner')
    if (root) await tree.open(root)
    return server.requests.findLast(({ path }) => path === 'product/type')?.body
  }
  expect(await openOwn()).toMatchObject({ owner_type: '1', op_code: null })
  tree.showLevel()
  // Holds the answer back so that the owner changes while a folder is still opening. Once it is
  // let through, the path must stay empty: an answer meant for the former owner may not lead into
  // his folder.
  const answer = server.hold('product/type')
  const late = tree.roots.find(({ type }) => type.typeKind === 'tkCompany')
  const opening = late && tree.open(late)
  owners?.panel(ignore, ignore).props?.onChoose(['xuhan'])
  answer()
  await opening
  expect(tree.path).toEqual([])
  expect(await openOwn()).toMatchObject({ owner_type: '1', op_code: 'xuhan' })
  // Another tap on him shows everybody's again.
  owners?.panel(ignore, ignore).props?.onChoose(['xuhan'])
  expect(await openOwn()).toMatchObject({ owner_type: '1', op_code: null })
})

test('a product leaves those that wait for their approval when it has it', async () => {
  const result = { data: [{ productid: 1, productspecid: 10, specapprovestatus: '1' }] }
  server.disturb('product/batch-get', { body: JSON.stringify({ err_code: 0, result }) })
  const page = new ProductListPage(product, { boxType: 'bmUnAudit' })
  await page.start()
  // The row must be listed before the event is fired. A review of an unlisted specification is
  // ignored, and an empty list would then prove nothing.
  await vi.waitFor(() => expect(page.rows.list.rows).toHaveLength(1))
  server.disturb('product/batch-get')
  // The row is found by its productspecid 10, not by its product number 1. With the status '2' it
  // no longer belongs among those that wait.
  fireAppEvent(new SpecificationReviewed(10, '2'))
  await vi.waitFor(() => expect(page.rows.list.rows).toEqual([]))
  page.close()
})

test('a copy of what lies in the shopping box does not lie there, too', async () => {
  const page = new ProductListPage(product)
  await page.start()
  const tree: unknown = page.filters[1]?.panel(vi.fn(), vi.fn()).props?.tree
  if (!(tree instanceof ProductTypeTree)) throw new Error('no folders')
  const { rows } = page
  // Outside the box a saved product joins the list. This shows that 9002 stays out further down
  // because of the box, and not because saving adds nothing.
  rows.onRecordSaved(9001, { goodscode: 'new' })
  expect(rows.has(9001)).toBe(true)
  const box = tree.roots.find(({ type }) => type.typeKind === 'tkShop')
  if (box) await tree.choose(box)
  rows.list.replaceAll([{ productid: 7, goodscode: 'K7' }])
  rows.onRecordSaved(9002, { productid: 9002, goodscode: 'copy' })
  // A product that does lie in the box still takes over its changes, so only the new one is kept
  // out.
  rows.onRowsChanged([7], { rows: [{ productid: 7, goodscode: 'K8' }] })
  expect(rows.list.rows).toEqual([{ productid: 7, goodscode: 'K8' }])
  page.close()
})

test.each([
  ['a folder that he may fill', 'tkCompany', true],
  ['the latest ones', 'tkRecently', true],
  ['what a search has found', undefined, true],
  ['the shopping box', 'tkShop', false],
] as const)(
  'a product can be copied where new ones may be put: in %s (%s) %s',
  async (_, kind, isOffered) => {
    const page = new ProductListPage(product)
    await page.start()
    const { rows } = page
    if (!(rows instanceof ProductRows)) throw new Error('no products')
    // The folder is a field that holds a function, so the test can put its own in place. For an
    // undefined kind it returns undefined, as if no folder were known.
    rows.folder = () => kind && { ...makeRoot(kind, ''), productTypeId: 1 }
    const actions = await rows.buildRowMoreActions({ productid: 7, status: '0' })
    expect(actions.some(({ title }) => title === 'common.copy')).toBe(isOffered)
    page.close()
  },
)

test('products that a search has found show how far their approval is', async () => {
  const page = new ProductSearchPage(product)
  await page.start()
  const { list } = page.rows
  // Put in by hand, so no search has to run; the page has followed reviews since it created its
  // rows. Here the row stays and only its status changes.
  list.putRow({ productid: 1, productspecid: 10, specapprovestatus: '1' })
  fireAppEvent(new SpecificationReviewed(10, '2'))
  await vi.waitFor(() => expect(list.rows[0]?.specapprovestatus).toBe('2'))
  page.close()
})

// Only a real folder surely loses a product that is moved, so only there is the listener told that
// it was removed. The other lists may still contain it and get an empty change.
test.each<[string, TypeKind | undefined, JsonMap]>([
  ['a folder', 'tkCompany', { removed: true }],
  ['the latest ones', 'tkRecently', {}],
  ['a search of the user', 'tkQuery', {}],
  ['what a search has found', undefined, {}],
])('a product that is moved leaves %s', async (_, kind, change) => {
  const listener = { onRowsChanged: vi.fn(), onRecordSaved: vi.fn() }
  // The number of a search is that of no folder.
  const folder = kind && { ...makeRoot(kind, ''), productTypeId: kind === 'tkQuery' ? 9 : 0 }
  const actions = new ProductActions({ productid: 1, status: '0' }, folder, listener, !kind)
  const products = server.store.recordsOf(productData)
  // Puts the product back into folder 1 for each round, since the move of the round before may
  // have left it in 2, and the request must name 1 as the old folder.
  products.put({ ...products.find(1), typeid: 1 })
  const entries = await actions.load()
  // If the entry were missing, this would do nothing, and the wait for the listener would fail
  // instead.
  await entries.find(({ title }) => title === 'file.transfer_directory')?.action?.()
  await vi.waitFor(() => expect(listener.onRowsChanged).toHaveBeenCalledWith([1], change))
  const { body } = server.requests.findLast(({ path }) => path === 'product/trans-product') ?? {}
  expect(body).toMatchObject({ productids: '1', oldtypeid: 1, newtypeid: 2 })
})

test('lists ask anew for a product when nobody has told what became of it', async () => {
  const listener = { onRowsChanged: vi.fn(), onRecordSaved: vi.fn() }
  const row = { productid: 1, status: '0' }
  const entries = await new ProductActions(row, undefined, listener, true).load()
  // With the answer lost, the caller can't know whether the product was disabled. It therefore
  // reports the product with an empty change instead of claiming a new state.
  server.disturb('product/active', { loseAnswer: true })
  await entries.find(({ title }) => title === 'product.disable_product')?.action?.()
  await vi.waitFor(() => expect(listener.onRowsChanged).toHaveBeenCalledWith([1], {}))
  server.disturb('product/active')
})

test('a product goes into the shopping box and out of it', async () => {
  const listener = { onRowsChanged: vi.fn(), onRecordSaved: vi.fn() }
  const actionsIn = (folder: TypeKind) =>
    new ProductActions({ productid: 7, status: '0' }, makeRoot(folder, ''), listener, false)
  // Asks the server itself what the box holds, so the result doesn't depend on what the listener
  // was told.
  const listBox = async () => {
    const page = { page_size: 50, page_index: 1, date_range: ['', ''] }
    const data = { module_id: 501, device: 0, type_kind: 5, ...page }
    const rows = await currentSession().loadDataList('product/batch-get', { data })
    return rows.map(({ productid }) => productid)
  }
  const entries = await actionsIn('tkCompany').load()
  await entries.find(({ title }) => title === 'product.add_to_cart')?.action?.()
  // The product may arrive in the box only after the action has returned, so the list is asked
  // again until it does.
  await vi.waitFor(async () => expect(await listBox()).toEqual([7]))
  expect(await actionsIn('tkShop').removeFromBox()).toBe(true)
  expect(await listBox()).toEqual([])
  // Exactly one call: adding to the box changes nothing in the folder shown, while taking out
  // removes the row from the box's list.
  expect(listener.onRowsChanged).toHaveBeenCalledExactlyOnceWith([7], { removed: true })
})

test('a product is numbered as its folder says, whatever holds for the others', async () => {
  const rules = [{ id: 1, rule_type: 1, rule_str: 'K' }]
  const result = [
    { id: 1, power_id: 9999, child_no: 3, auto_create_mode: 0, rules },
    { id: 2, power_id: 501, child_no: 0, auto_create_mode: 2, rules },
  ]
  // Rules kept from an earlier page would otherwise be used, and the answer set up next would
  // never be asked for.
  currentSession().cache.forgetCachedValue('AutoNumberConfig')
  server.disturb('autonumber/list', { body: JSON.stringify({ err_code: 0, result }) })
  // The 3 here matches the child_no of the first entry, though its power_id is 9999. That entry
  // has to count, not the one for 501, which has another auto_create_mode.
  const folder = { ...makeRoot('tkCompany', ''), productTypeId: 1, autoNumPowerId: 3 }
  const fill = ({ head }: Bill) => head && fileNewProduct(head, folder)
  const page = new ProductEditPage(product, new BillEditRouteArgs(-1, undefined, { fill }), vi.fn())
  await page.start()
  server.disturb('autonumber/list')
  expect(page.head.findFormField('goodscode')?.autoNumber?.canGenerate).toBe(true)
  page.close()
})

test('nobody copies or moves a product before its folder is known', async () => {
  server.disturb('product/get-product-type', { status: 500 })
  const page = new ProductEditPage(
    product,
    new BillEditRouteArgs(1, undefined, { copy: true }),
    vi.fn(),
  )
  await page.start()
  expect(page.loadState).toBe('failed')
  const listener = { onRowsChanged: vi.fn(), onRecordSaved: vi.fn() }
  const row = { productid: 1, status: '0' }
  const entries = await new ProductActions(row, undefined, listener, true).load()
  // Emptied because earlier tests have moved products, and their requests would make the check
  // below fail.
  server.requests.length = 0
  await entries.find(({ title }) => title === 'file.transfer_directory')?.action?.()
  expect(server.requests.map(({ path }) => path)).not.toContain('product/trans-product')
  server.disturb('product/get-product-type')
  // The same page is started once more: a failed load must not be final when the folder can be
  // fetched again.
  await page.start()
  expect(page.loadState).toBe('ready')
  page.close()
})

test('a new product needs nothing that the layout leaves out', async () => {
  const form = server.store.forms.find(
    ({ moduleId, name, style }) => moduleId === 501 && name === 'product' && style === 1,
  )
  // Changes the form in the server's own store and doesn't put it back, so a test placed after
  // this one would see a single field too.
  Object.assign(form ?? {}, { layout: { card: [['goodscname']], columns: [] }, version: 2 })
  // A new session, as the one used so far may still hold the former layout.
  await startSignedInSession(await login('demo123', 'demo'))
  const page = new ProductEditPage(product, new BillEditRouteArgs(-1), vi.fn())
  await page.start()
  const shown = page.head.fields.filter(({ is_visible }) => is_visible)
  expect(shown.map(({ field_name }) => field_name)).toEqual(['goodscname'])
  page.close()
})
