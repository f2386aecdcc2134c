/*
 * Runs bill pages, their models and the product rows against a sample server, and checks what they
 * hold rather than what is drawn. Most tests sign in first, because rights and forms depend on the
 * user, then open a page or build a model and load its parts. The server's store, its log of
 * requests and its disturbed answers are shared by the whole file. A test that disturbs a path
 * therefore calls disturb again without an answer to get the normal one back, and many contracts
 * are found by their state instead of a fixed id.
 */
import { beforeAll, beforeEach, describe, expect, test, vi } from 'vitest'
import type { JsonMap } from '@/core/json'
import { login, startSignedInSession } from '@/core/session'
import { makeRoot, type TypeKind } from '@/dict/product-types/product-type'
import inquiry from '@/modules/asking/inquiry'
import customer from '@/modules/customer'
import express from '@/modules/express'
import product from '@/modules/product'
import { ProductRows } from '@/modules/product/product-rows'
import purchase from '@/modules/purchase'
import sale from '@/modules/sale'
import settlement from '@/modules/settlement'
import shipmentPlan from '@/modules/shipment-plan'
import task from '@/modules/task'
import { inboundBills } from '@/modules/warehouse/inbound'
import { overlay } from '@/ui/overlay'
import { pages } from '@/ui/page-stack/pages'
import { placesBelow } from '@/warehouse/places'
import {
  longContractId,
  sale as contractsOfServer,
} from '../../../sample-server/data/modules/sale.ts'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import { Bill } from '../model/bill'
import type { BillBlock } from '../model/bill-block'
import type { BillModule } from '../model/module'
import { getOrCreateModuleModel } from '../model/module-model'
import { BillViewRouteArgs, type RecordListener } from '../model/route-args'
import { listBlockRows } from '../block-types/rows/block-rows'
import { mayEditRecord } from '../rights'
import { BillViewPage } from './bill-view-page'

const server = await connectSampleServer()

/**
 * Tests about rights call this again halfway through; pages opened afterwards are judged by the
 * user who signed in last.
 */
const signIn = async (user: string) => startSignedInSession(await login('demo123', user))

/** The newest contract that fits, as the server knows it. */
function findContract(fits: Record<string, string>) {
  const contracts = server.store.recordsOf(contractsOfServer).all
  // The status '0' is only a default, since what is asked for is spread after it: { status: '1' }
  // finds contracts with status '1'. Values are compared strictly, so they must be strings as in
  // the store.
  const found = contracts.findLast((row) =>
    Object.entries({ status: '0', ...fits }).every(([name, value]) => row[name] === value),
  )
  // Without a match this is NaN, not an exception, so the failure shows only where the id is used.
  return Number(found?.id)
}

/**
 * Waits until the first load has ended, well or badly. A failed load does not reject; it is read
 * from loadState and loadError. The spy answers true, as if the page could be left.
 */
async function open(module: BillModule, id: number, opener?: RecordListener) {
  const leave = vi.fn(() => true)
  const page = new BillViewPage(module, new BillViewRouteArgs(id, opener), leave)
  await page.start()
  return { page, leave }
}

/**
 * Gives the first part of that name, which matters for a contract, where 'attachment' stands
 * twice. Throwing names the missing part at once instead of failing later on undefined.
 */
function blockOf({ blocks }: { blocks: readonly BillBlock[] }, name: string) {
  const found = blocks.find((block) => block.name === name)
  if (found) return found
  throw new Error(`no ${name}`)
}

/**
 * Nothing in this file empties the log, so an exact count holds only while no earlier test has
 * asked for the same path.
 */
const requestsTo = (path: string) => server.requests.filter((request) => request.path === path)

describe('loading', () => {
  // Signs in once for the group. The last test changes the user, so a test added after it has to
  // sign in for itself.
  beforeAll(() => signIn('boss'))

  test('the record comes first, each part when it is first seen', async () => {
    const { page } = await open(sale, longContractId)
    expect(page.blocks.map(({ name }) => name)).toEqual([
      'product',
      'bill_sum',
      'cost',
      'fee',
      'attachment',
      'image_info',
      '验货安排',
      'attachment',
      'bank_info',
      'declare_sum',
      'links',
    ])
    // Opening the page has built all the parts above, yet none of the goods have been asked for.
    expect(requestsTo('sale/product')).toEqual([])

    const goods = blockOf(page, 'product')
    // Two loads at the same moment must share one request. The checks below would show a second
    // request, or the 200 records arriving twice.
    await Promise.all([goods.load(), goods.load()])
    expect(goods.recordsOf()).toHaveLength(200)
    expect(requestsTo('sale/product')).toHaveLength(1)

    const inspections = blockOf(page, '验货安排')
    await inspections.load()
    const labels = inspections.forms.list.definitions.map(({ field_name }) => field_name)
    expect(labels).toContain('inspectdate')
    expect(inspections.recordsOf()[0]?.place).toBe('宁波仓库')

    // What the server itself brings looks alike for everybody, what the company has added as that wants it.
    for (const { forms } of [inspections, blockOf(page, 'bank_info')]) {
      expect(forms.view.layout?.fields.length).toBeGreaterThan(1)
    }
  })

  test('a part that fails leaves the others alone, and can be asked for again', async () => {
    const { page } = await open(sale, 2300)
    server.disturb('common/fee', { status: 500, body: '' })
    const list = listBlockRows(blockOf(page, 'fee'))
    // loadMore does not reject when the server fails; the list keeps the error as text, and the
    // part beside it still loads.
    await list.loadMore()
    expect(list.error).not.toBe('')
    await blockOf(page, 'cost').load()
    expect(blockOf(page, 'cost').recordsOf()).toHaveLength(1)

    server.disturb('common/fee')
    // The same call serves as the retry: it clears the error and goes on to the end of the list.
    await list.loadMore()
    expect(list).toMatchObject({ error: '', allLoaded: true })
  })

  test('tells what is gone, and what belongs to somebody else', async () => {
    const id = findContract({ opcode: 'jiangnan' })
    expect((await open(sale, 999_999)).page.loadError).toBe('common.bill_not_exist')
    // Success with an empty result counts as a record that is gone, just like the unknown id
    // above. Here a list has opened the page, so it must also hear that the row is removed.
    server.disturb('sale/get', { body: JSON.stringify({ err_code: 0, result: [] }) })
    const list = { onRowsChanged: vi.fn(), onRecordSaved: vi.fn() }
    expect((await open(sale, id, list)).page.loadError).toBe('common.bill_not_exist')
    expect(list.onRowsChanged).toHaveBeenCalledExactlyOnceWith([id], { removed: true })
    server.disturb('sale/get')
    // The same contract is now asked for by users without the right to it. The disturbance has to
    // be lifted first, or they would be told that it is gone.
    await signIn('xuhan')
    expect((await open(sale, id)).page.loadError).toBe('没有查看这条记录的权限')
    await signIn('hejia')
    expect((await open(sale, id)).page.loadState).toBe('failed')
  })
})

// Each row holds a user, the state of the contract and the exact actions in order. For demo,
// 'delete' goes when approvestatus turns from '0' to '2', and 'edit' becomes 'browse' with
// execstatus '2' or status '1'. The buyer gets 'browse' in a state where demo may still edit.
test.each([
  ['demo', { approvestatus: '0' }, ['edit', 'delete', 'operator']],
  ['demo', { approvestatus: '2', execstatus: '1' }, ['edit', 'operator']],
  ['demo', { approvestatus: '2', execstatus: '2' }, ['browse', 'operator']],
  ['demo', { approvestatus: '0', status: '1' }, ['browse', 'delete']],
  ['buyer', { approvestatus: '2', execstatus: '1' }, ['browse', 'operator']],
])('%s is offered for %o: %j', async (user, state, titles) => {
  await signIn(user)
  const { page } = await open(sale, findContract(state))
  expect(page.buildViewActions().map(({ title }) => title)).toEqual(
    titles.map((title) => `common.${title}`),
  )
})

test('who may only buy accessories changes all purchases, but only his own kind of tasks', async () => {
  await signIn('luoying')
  const draft = { status: '0', approvestatus: '0', execstatus: '0' }
  // The kind is spread over the draft, so the checks below differ only in the module and in this
  // one field. For tasks, producttype 0 is refused and 1 is allowed.
  const mayEdit = async (module: BillModule, kind: JsonMap) =>
    mayEditRecord(await getOrCreateModuleModel(module), { ...draft, ...kind })
  expect(await mayEdit(purchase, { stocktype: 0 })).toBe(true)
  expect(await mayEdit(task, { producttype: 0 })).toBe(false)
  expect(await mayEdit(task, { producttype: 1 })).toBe(true)
})

test('a customer can be read while the server is asked who may change him', async () => {
  await signIn('accountant')
  // The delay keeps the answer back until the page has started. Until it comes the record is ready
  // to read, but mayEdit has to stay false.
  server.disturb('customer/allowed-edit', { delay: 300 })
  const { page } = await open(customer, 1)
  expect([page.loadState, page.mayEdit]).toEqual(['ready', false])
  await vi.waitFor(() => expect(requestsTo('customer/allowed-edit')).toHaveLength(1))
  server.disturb('customer/allowed-edit')
})

test('who may not see costs finds none in the goods', async () => {
  await signIn('linyue')
  const { page } = await open(sale, findContract({ opcode: 'xuhan' }))
  const goods = blockOf(page, 'product')
  await goods.load()
  const names = goods.forms.view.definitions.map(({ field_name }) => field_name)
  // Finding 'price' proves that the definitions have come, so the missing 'costprice' is not just
  // the result of an empty form.
  expect([names.includes('price'), names.includes('costprice')]).toEqual([true, false])
  expect(goods.recordsOf()[0]).not.toHaveProperty('costprice')
})

describe('changes', () => {
  const opener = { onRowsChanged: vi.fn(), onRecordSaved: vi.fn() }
  beforeAll(() => signIn('demo'))
  // The opener is shared by the group, so its calls must be forgotten before each test; several
  // tests expect exactly one.
  beforeEach(() => vi.clearAllMocks())

  test('what the server has worked out after a save shows here and in the list', async () => {
    const id = findContract({ approvestatus: '0' })
    const { page } = await open(sale, id, opener)
    const records = server.store.recordsOf(contractsOfServer)
    // Changes the store behind the page's back. The 77 can reach the page only if it asks for the
    // record again after the save.
    records.put({ ...records.find(id), contractmoney: 77 })
    await page.onRecordSaved(id, { remark: 'new' })
    expect(page.record.contractmoney).toBe(77)
    // The list hears of a save twice: at once with the fields that were saved, then with the whole
    // record as the server returned it.
    expect(opener.onRecordSaved.mock.calls).toEqual([
      [id, { remark: 'new' }],
      [id, expect.objectContaining({ contractmoney: 77 })],
    ])
  })

  test('what has been done shows also when the record does not come again', async () => {
    const id = findContract({ approvestatus: '0' })
    const { page } = await open(sale, id, opener)
    // Set only after the page has opened, so that the first load succeeds and just the refresh
    // after the save fails.
    server.disturb('sale/get', { status: 500 })
    // The page listens to row changes itself. This one and the saved remark must both be merged
    // into the record it already has, as no fresh one comes.
    page.onRowsChanged([id], { rows: [{ id, approvestatus: '1' }] })
    await page.onRecordSaved(id, { remark: 'new' })
    server.disturb('sale/get')
    expect(page.refreshFailed).toBe(true)
    expect(page.record).toMatchObject({ id, approvestatus: '1', remark: 'new' })
  })

  test('an answer that comes after a newer one changes nothing', async () => {
    const { page } = await open(sale, 2300)
    const answer = (remark: string) => JSON.stringify({ err_code: 0, result: { id: 2300, remark } })
    server.disturb('sale/get', { delay: 200, body: answer('old') })
    const asked = server.requests.length
    const late = page.refresh()
    // The first request must have reached the server before the answer is swapped, or it would get
    // 'new' as well and the test would prove nothing.
    await vi.waitFor(() => expect(server.requests.length).toBeGreaterThan(asked))
    server.disturb('sale/get', { body: answer('new') })
    await page.refresh()
    // Waits for the slow answer to arrive, so that the check below really comes after 'old' had
    // its chance to overwrite 'new'.
    await late
    server.disturb('sale/get')
    expect(page.record.remark).toBe('new')
  })

  // A refusal tells the list of a change without details, an empty result that the row is removed.
  // In both cases the page is left once.
  test.each([
    ['refused', { err_code: 1, err_msg: 'not yours' }, {}],
    ['not there', { err_code: 0, result: [] }, { removed: true }],
  ])('whoever gives a record away leaves it without an error where it is %s', async (...given) => {
    const [, answer, change] = given
    const id = findContract({ approvestatus: '0' })
    const { page, leave } = await open(sale, id, opener)
    server.disturb('sale/get', { body: JSON.stringify(answer) })
    // Clears whatever an earlier step may have shown, so that anything in the overlay afterwards
    // comes from this save.
    overlay.dismiss()
    await page.onRecordSaved(id, { opcode: 'jiangnan' })
    server.disturb('sale/get')
    expect([leave.mock.calls.length, overlay.content]).toEqual([1, undefined])
    expect(opener.onRowsChanged).toHaveBeenCalledExactlyOnceWith([id], change)
  })

  test('a deleted record leaves the screen and tells its list', async () => {
    const id = findContract({ approvestatus: '0' })
    const { page, leave } = await open(sale, id, opener)
    await page.rows.removeRow(page.record)
    expect(leave).toHaveBeenCalledOnce()
    // The list gets the row with its new status '1' and not the removed flag, so it can decide for
    // itself whether to go on showing it.
    const rows = [expect.objectContaining({ id, status: '1' })]
    expect(opener.onRowsChanged).toHaveBeenCalledExactlyOnceWith([id], { rows })
  })

  test('a record that others have deleted stays below the page where it is edited', async () => {
    const id = findContract({ approvestatus: '0' })
    const { page, leave } = await open(sale, id, opener)
    // Stands for a page that cannot be left now. The page then stays and must show the deleted
    // state, which may come a moment later, hence the polling.
    leave.mockReturnValue(false)
    await page.rows.removeRow(page.record)
    await vi.waitFor(() => expect(page.record.status).toBe('1'))
  })
})

test('what can be done with a product depends on where it lies', async () => {
  await signIn('demo')
  const model = await getOrCreateModuleModel(product)
  // Gives two lists of titles: the buttons on the row, then the entries of the sheet behind it.
  // Without a typeKind the rows have no folder set.
  const titles = async (row: JsonMap, typeKind?: TypeKind, isFound = false) => {
    const rows = new ProductRows(model, { query: async () => [] })
    rows.isFound = isFound
    if (typeKind) rows.folder = () => makeRoot(typeKind, '')
    const [buttons, sheet] = [rows.rowActions(row), await rows.buildRowMoreActions(row)]
    return [buttons, sheet].map((entries) => entries.map(({ title }) => title))
  }
  // The server's flag says no here, yet in 'tkShop' the row still has a delete button: in a list
  // the folder decides, not the flag.
  const live = { productid: 1, status: '0', ____can_delete: false }
  expect((await titles(live))[0]).toEqual(['common.operator'])
  expect((await titles(live, 'tkRecently'))[0]).toEqual(['common.operator'])
  expect((await titles(live, 'tkShop'))[0]).toEqual(['common.delete', 'common.operator'])
  const odd = { productid: 1, status: '5' }
  expect((await titles(odd, 'tkCompany'))[0]).toEqual(['common.operator'])
  expect((await titles(odd, 'tkTask'))[0]).toEqual(['common.delete', 'common.operator'])
  expect(await titles({ productid: 1, status: '1' }, 'tkGarbage')).toEqual([
    ['common.operator'],
    ['file.reduction', 'product.generate_reports'],
  ])
  // The same row without a folder offers this entry only when isFound is set.
  expect((await titles(live))[1]).not.toContain('product.disable_product')
  expect((await titles(live, undefined, true))[1]).toContain('product.disable_product')

  // On its own page only the server says whether it can be deleted.
  const listener = { onRowsChanged() {}, onRecordSaved() {} }
  // A listener makes these the rows of a single product's page. There a missing flag counts as no
  // for status '0', while status '1' can be deleted even when the flag is false.
  const single = new ProductRows(model, { query: async () => [], listener })
  const isDeletable = (flags: JsonMap) =>
    single.rowActions({ productid: 1, status: '0', ...flags }).some(({ dangerous }) => dangerous)
  expect([{ ____can_delete: true }, {}].map(isDeletable)).toEqual([true, false])
  expect(isDeletable({ status: '1', ____can_delete: false })).toBe(true)
})

test('a product is sent by mail as the list shows it', async () => {
  await signIn('boss')
  const model = await getOrCreateModuleModel(product)
  const row = { productid: 1, status: '0', productspecid: 7 }
  const opener = new ProductRows(model, { query: async () => [row] })
  // The list must have loaded its row before the page looks there. The page's own row has no
  // productspecid, so the 7 expected below can only come from the opener.
  await opener.list.loadMore()
  const listener = { onRowsChanged() {}, onRecordSaved() {} }
  const single = new ProductRows(model, { query: async () => [], listener, opener })
  const entries = await single.buildRowMoreActions({ productid: 1, status: '0' })
  pages.routes['/mail/compose'] = { page: () => Promise.reject(new Error('not needed')) }
  // Replaces the navigation, so only the path and its arguments are checked. As pages is shared,
  // the real push is put back at the end.
  const push = vi.spyOn(pages, 'push').mockResolvedValue(undefined)
  entries.find(({ title }) => title === 'customer.send_email')?.action?.()
  await vi.waitFor(() => expect(push).toHaveBeenCalledWith('/mail/compose', { spec_id: 7 }))
  push.mockRestore()
})

test('where each specification is approved, a product stands as its list shows it', async () => {
  await signIn('boss')
  const model = await getOrCreateModuleModel(product)
  model.approver = 'service'
  const row = { productid: 1, status: '0', specapprovestatus: '2' }
  const list = new ProductRows(model, { query: async () => [row] })
  await list.list.loadMore()
  const listener = { onRowsChanged() {}, onRecordSaved() {} }
  // Builds the tags of one product with and without the list that opened it. With the list its
  // specapprovestatus '2' wins and gives approved; alone, the product's own approvestatus '1'
  // gives pending.
  const tagOf = (opener?: RecordListener) =>
    new ProductRows(model, { query: async () => [], listener, opener })
      .buildStatusTags({ productid: 1, status: '0', approvestatus: '1' })
      .map(({ caption }) => caption)
  expect(tagOf(list)).toEqual(['common.bill_tag_approved'])
  expect(tagOf()).toEqual(['common.bill_tag_pending'])
  // A list knows it, and leaves out the status of a draft.
  const [draft] = list.buildStatusTags({ productid: 2, status: '0', approvestatus: '2' })
  // The row has no specapprovestatus and so counts as a draft, although its approvestatus is '2'.
  expect(draft?.caption).toBe('common.bill_tag_draft')
})

test('where nobody approves products, the page of a deleted one still says that it is', async () => {
  await signIn('boss')
  const model = await getOrCreateModuleModel(product)
  model.approver = 'nobody'
  const listener = { onRowsChanged() {}, onRecordSaved() {} }
  const single = new ProductRows(model, { query: async () => [], listener })
  // Without approval there is no approval tag to show, so status '0' gives an empty list, while
  // status '1' still gives the cancel tag.
  const tagsOf = (status: string) => single.buildStatusTags({ productid: 1, status })
  expect(tagsOf('1')).toMatchObject([{ caption: 'common.bill_tag_cancel' }])
  expect(tagsOf('0')).toEqual([])
})

test('some parts have a place of their own', async () => {
  await signIn('boss')
  const { page } = await open(settlement, 1)
  const names = ['attachment', 'product', 'shipping', 'head_info', 'bill_sum']
  // The new structure takes effect only with the refresh, which builds the parts again. Of the
  // five names just 'product' moves, from second place to the end; the others keep their order.
  page.bill.model.forms.structure = { sub: { fix_form: names.map((name) => ({ name })) } }
  await page.refresh()
  expect(page.blocks.map(({ name }) => name)).toEqual([
    'attachment',
    'shipping',
    'head_info',
    'bill_sum',
    'product',
  ])
})

test('what belongs to a row shows with that row only', async () => {
  await signIn('boss')
  const { page } = await open(product, 1)
  const specifications = blockOf(page, 'spec')
  await specifications.load()
  const [first, second] = specifications.recordsOf()
  const supply = specifications.childBlocks.find(({ name }) => name === 'supply')
  await supply?.load(first)
  expect(supply?.recordsOf(first)).not.toEqual([])
  // Records of a child part are kept for each parent row, so loading the first specification must
  // leave the second one empty.
  expect(supply?.recordsOf(second)).toEqual([])

  const { page: view } = await open(customer, 1)
  const contacts = blockOf(view, 'contact_info')
  await contacts.load()
  // Loads one contact after the other, so that the requests are logged in the order of the records
  // they are compared with. Each must carry the contact's own id as bill_id, not the customer's.
  for (const record of contacts.recordsOf()) await contacts.childBlocks[0]?.load(record)
  const asked = requestsTo('customer/get-contact-info-comment').map(({ body }) => body)
  expect(asked).toEqual(contacts.recordsOf().map(({ id }) => ({ bill_id: id, module_id: 100 })))
})

test.each([
  [
    'contracts hide what the server hides',
    sale,
    { product: 'hidden', image_info: 'hidden', fee: 'hidden' },
  ],
  [
    'shipment plans show goods, but no costs',
    shipmentPlan,
    { product: 'edit', image_info: 'edit', fee: 'hidden' },
  ],
  ['inquiries show it while they are edited', inquiry, { product: 'edit', image_info: 'edit' }],
  ['parcels show it everywhere', express, { product: 'edit view', image_info: 'edit view' }],
  ['what comes into the warehouse has no pictures', inboundBills.purchase, { product: 'hidden' }],
])('%s', async (_rule, module, expected) => {
  await signIn('boss')
  const model = await getOrCreateModuleModel(module)
  const below = { fix_form: [{ name: 'shelves' }, { name: 'Location' }] }
  const fix_form = [{ name: 'product', sub: below }, { name: 'image_info' }, { name: 'fee' }]
  // The server hides everything here. Whatever still shows in a row of the table does so because
  // the module's own rule goes before the server's flags.
  const hidden = fix_form.map((part) => ({ ...part, edit_visible: '0', detail_visible: '0' }))
  model.forms.structure = { ...model.structure, sub: { fix_form: hidden } }
  const { blocks } = new Bill(model, 1)
  // Turns the two flags into one word for the table: both give 'edit view', only the first gives
  // 'edit', and neither gives 'hidden'.
  const placeOf = ({ isShownInEdit, isShownInView }: BillBlock) =>
    [isShownInEdit && 'edit', isShownInView && 'view'].filter(Boolean).join(' ') || 'hidden'
  // Compares the names too, so a part that the module does not know must be missing altogether,
  // such as 'fee' for inquiries.
  expect(Object.fromEntries(blocks.map((block) => [block.name, placeOf(block)]))).toEqual(expected)
  const places = blocks[0]?.childBlocks.filter(({ kind }) => kind.type === 'rows')
  // Whether places are expected is read from the module itself. With them both names must come
  // through as written, and placesBelow takes the first; without them it gives undefined.
  const hasPlaces = !!module.blocks.product?.blocks?.location
  expect(places?.map(({ name }) => name)).toEqual(hasPlaces ? ['shelves', 'Location'] : [])
  expect(placesBelow(blocks[0])).toBe(places?.[0])
})

test.each([
  [undefined, true],
  [1, true],
  ['1', true],
  ['', false],
  ['0', false],
])('a part of which the server says %j shows: %j', async (flag, isShown) => {
  await signIn('boss')
  const model = await getOrCreateModuleModel(sale)
  // One flag goes into both fields, so each row of the table checks viewing and editing together.
  // A missing flag shows the part, while '0' hides it.
  const entry = { name: 'fee', edit_visible: flag, detail_visible: flag }
  model.forms.structure = { ...model.structure, sub: { fix_form: [entry] } }
  expect(new Bill(model, 1).blocks[0]).toMatchObject({
    isShownInView: isShown,
    isShownInEdit: isShown,
  })
})

test('companies add other forms to a bill than to its goods', async () => {
  await signIn('boss')
  const kinds = ['attachment', 'bank_info', 'product_parts', 'cust_spec']
  const customize_form = kinds.map((kind, id) => ({ id: id + 1, customize_form: kind }))
  const namesOf = (blocks: readonly BillBlock[] = []) =>
    blocks.filter(({ origin }) => origin === 'customForm').map(({ name }) => name)
  // Offers the same four forms to the bill and to its goods, and returns the names that each
  // accepted. The filter on origin leaves out parts that come from fix_form.
  const addTo = async (module: BillModule, name: string) => {
    const model = await getOrCreateModuleModel(module)
    const goods = { name, sub: { customize_form } }
    model.forms.structure = { sub: { fix_form: [goods], customize_form } }
    const { blocks } = new Bill(model, 1)
    return [namesOf(blocks), namesOf(blocks[0]?.childBlocks)]
  }
  const toBill = ['attachment', 'bank_info']
  expect(await addTo(sale, 'product')).toEqual([toBill, ['attachment', 'product_parts']])
  // The order is not that of the input: 'cust_spec' is offered last but stands first below a
  // specification. Below the goods of a contract it is dropped.
  const toSpecification = ['cust_spec', 'attachment', 'product_parts']
  expect(await addTo(product, 'spec')).toEqual([toBill, toSpecification])
})
