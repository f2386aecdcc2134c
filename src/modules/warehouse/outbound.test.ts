/*
 * Tests outbound bills, their notices and movements against a sample server. A typical test opens
 * a bill with open or openWithGoods, enters values, waits with settle for the rules that follow,
 * and compares what each place gives. server.disturb replaces the answer of a path until it is
 * called with the path alone, and server.hold keeps an answer back until it is released. Session,
 * store and mocks are shared by the tests, so a disturbed path has to be restored before other
 * tests rely on it.
 */
import { setTimeout } from 'node:timers/promises'
import { effectScope, nextTick } from 'vue'
import { beforeEach, expect, test, vi } from 'vitest'
import { textOf, type JsonMap } from '@/core/json'
import { currentSession, login, startSignedInSession } from '@/core/session'
import { buildFollowOnMenu } from '@/bills/actions/follow-on-bills'
import { buildModuleActions } from '@/bills/actions/module-actions'
import { BillEditPage } from '@/bills/edit/bill-edit-page'
import { checkBeforeSave } from '@/bills/edit/checks'
import { RowEditRouteArgs } from '@/bills/edit/row-edit-args'
import { RowEditPage } from '@/bills/edit/row-edit-page'
import { toGuidSource } from '@/bills/import/choose-source'
import { DetailRows } from '@/bills/block-types/rows/detail-rows'
import type { BillModule } from '@/bills/model/module'
import { BillEditRouteArgs, type SourceBillSpec } from '@/bills/model/route-args'
import { QueryScheme } from '@/bills/conditions/query-scheme'
import { findEntriesOf } from '@/bills/rules/field-rules'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { showBottomSheetPanel, showConfirmDialog } from '@/ui/dialogs'
import { overlay } from '@/ui/overlay'
import { pages } from '@/ui/page-stack/pages'
import { placedIn, placesBelow, placesOf, sumOf } from '@/warehouse/places'
import { settleDifference, spread } from '@/warehouse/stock-places'
import {
  outboundNotice as noticeData,
  saleOutbound,
} from '../../../sample-server/data/modules/outbound.ts'
import { movement as movementData } from '../../../sample-server/data/modules/movement.ts'
import { storage } from '../../../sample-server/data/modules/storage.ts'
import { type } from '../../../tests/unit/edited-bill.ts'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import movement from './movement'
import { chooseContract, ContractChoicePage } from './movement/contract-choice'
import { ContractChoiceRouteArgs } from './movement/route-args'
import outboundNotice from './outbound-notice'
import { inboundBills } from './inbound'
import { outboundBills } from './outbound'

// Vitest hoists this above the imports, so the modules under test get the mocks as well. A
// confirmation is answered with 'yes' and a bottom sheet with undefined, unless a test sets
// another answer for one call.
vi.mock('@/ui/dialogs', () => ({
  showConfirmDialog: vi.fn(async () => 'yes'),
  showBottomSheetPanel: vi.fn(),
}))

/**
 * The order counts: the server has to be connected before the login can be answered, and the
 * session has to be there before the tests call currentSession.
 */
const server = await connectSampleServer()
await startSignedInSession(await login('demo123', 'boss'))
/**
 * No page is really opened. The push resolves to undefined, as for a user who brings nothing back,
 * and its recorded arguments let a test build the page itself.
 */
const openPage = vi.spyOn(pages, 'push').mockResolvedValue(undefined)
// told compares the snack bar with an empty text, so a message left by an earlier test would make
// a later one fail.
beforeEach(() => void (overlay.snackBar = ''))
const { stock } = server.store

/** What lies somewhere, the most of it first. Boxes to pack goods in have no specifications. */
const [article] = stock.entries
  .filter(({ row }) => row.specno)
  .toSorted((a, b) => b.quantity - a.quantity)
if (!article) throw new Error('there is no stock')
const { goodscode, specno } = article.row
/**
 * This and total are functions because the stock changes when tests save bills or put records.
 * They give what lies there at the moment of the comparison.
 */
const inStock = () =>
  stock.entries.filter(
    ({ row, warehouseId, quantity }) =>
      row.specno === specno && warehouseId === article.warehouseId && quantity > 0,
  )
const total = () => inStock().reduce((sum, { quantity }) => sum + quantity, 0)

/**
 * An id of -1 opens a new bill. The load error is checked here, so a bill that can't be opened
 * fails at once and not later as a puzzling value.
 */
async function open(module: BillModule, source?: SourceBillSpec, id = -1) {
  const page = new BillEditPage(module, new BillEditRouteArgs(id, undefined, { source }), vi.fn())
  await page.start()
  expect(page.loadError).toBe('')
  const goods = page.bill.goods
  if (!goods) throw new Error('no goods')
  return { page, goods }
}

/**
 * Fields are set one after another in the order of the keys, and that order can matter to the
 * rules. A missing row or field is passed over silently, so a misspelt name shows only in a later
 * expectation.
 */
const enter = (row: RecordRowModel | undefined, values: Record<string, unknown>) => {
  for (const [name, value] of Object.entries(values)) {
    row?.findFormField(name)?.setFormFieldValue(value)
  }
}

/**
 * TypeScript keeps the check of article for arrow functions after it, but not inside a hoisted
 * function declaration; hence the question mark. Both the default and a given warehouse are texts.
 */
async function openWithGoods(quantity: number, warehouse = `${article?.warehouseId}`) {
  const { page, goods } = await open(outboundBills.other)
  const row = goods.addRecord({ goodscode, specno, goodsunit: 'PCS', price: 1 })
  const places = placesBelow(goods)
  if (!row || !places) throw new Error('no row')
  await page.edited.prepareRow(goods, row)
  // The rules that these values start are still running when this function returns. Callers wait
  // with settle before they look at the places, or use the gap to change something meanwhile.
  enter(row, { goodsnum: quantity, outstorageid: warehouse })
  // Reads the places anew at each call, because rules add and remove them after the row has been
  // returned.
  const taken = () => placesOf(places, row).map(({ data }) => Number(data.stocknum))
  return { page, row, places, taken }
}

const told = () => [overlay.snackBar, overlay.content?.text]

test.each([
  [10, [4, 5, 8], [4, 5, 1]],
  [3, [4, 5], [3, 0]],
  [20, [4, 5], [4, 5]],
  [0.3, [0.1, 0.5], [0.1, 0.2]],
])('%d of what lies in places with %j is taken as %j', (quantity, limits, taken) => {
  // For 10, the limits 4 and 5 are used up and 1 is left for the third place. For 20 only 9 can be
  // given, and the rest is put nowhere. The last case needs rounding: in floating point, 0.3 - 0.1
  // is not exactly 0.2.
  expect(spread(quantity, limits)).toEqual(taken)
})

test.each([
  ['more comes first from where some is taken', 12, [0, 10], [50, 11], [1, 11]],
  ['less is given back', 4, [3, 7], [50, 50], [3, 1]],
  ['what was chosen stays, also where the stock has become smaller', 11, [10, 0], [2, 50], [10, 1]],
])('a new quantity changes as little as it can: %s', (_case, quantity, chosen, limits, taken) => {
  const places = chosen.map((number, index) => ({ chosen: number, limit: limits[index] ?? 0 }))
  // For 12 after [0, 10], 2 more are needed: the second place has room for 1, and the first gives
  // the other. For 4 after [3, 7], the 6 too many come off the last place. For 11 after [10, 0],
  // the 10 stay above their limit of 2, and only the 1 more goes elsewhere.
  expect(settleDifference(quantity, places)).toEqual(taken)
})

/** The article lies in two places of the first warehouse. */
const layOut = (path: string, amounts: readonly number[], until = Promise.resolve()) => {
  // The locations are numbered 101, 102 and so on in the order of the amounts. The answer waits
  // for `until`, which by default is resolved already.
  const result = amounts.map((amount, index) => ({
    amount,
    locationid: 101 + index,
    instorageid: 1,
  }))
  server.disturb(path, { until, body: JSON.stringify({ err_code: 0, result }) })
}

test('the chosen places stay when somebody corrects the quantity', async () => {
  layOut('otherOutstore/storage', [100, 100])
  const { page, row, places, taken } = await openWithGoods(50, '1')
  await row.settle()
  // The first place has enough for all 50. The test then splits them by hand as 10 and 40, which
  // no automatic spreading would give, so a lost choice is noticed.
  expect(taken()).toEqual([50, 0])
  const [first, second] = placesOf(places, row)
  enter(first, { stocknum: 10 })
  enter(second, { stocknum: 40 })
  // Each keystroke counts, and none of them for good.
  const quantity = row.findFormField('goodsnum')
  // On the way to 50 the field holds 5, nothing, and 506, which is more than the 200 that lie
  // there. Settling after each text lets the rules finish with every one of them, so a step that
  // overwrote 10 and 40 for good would show.
  for (const text of ['5', '', '506', '50']) {
    quantity?.enterText(text)
    await row.settle()
  }
  expect(taken()).toEqual([10, 40])
  quantity?.enterText('51')
  await row.settle()
  // The 1 more goes to the first place, which has room up to 100; the 40 chosen in the second are
  // not touched.
  expect(taken()).toEqual([11, 40])

  // Nobody has looked how much lies in a place that is put in by hand, nor does every import tell.
  for (const given of [{}, { locationid: '102', storagenum: null }]) {
    // The second place is replaced by one put in by hand, first an empty record and then one with
    // a null storagenum. Its 40 and the 11 of the first place make up the 51 wanted, so a
    // storagenum of 0 is the only thing the check could object to.
    places.removeRecords(placesOf(places, row)[1]?.recordId ?? 0)
    const added = places.addRecord(given, row)
    if (!added) throw new Error('no place')
    await page.edited.prepareRow(places, added)
    enter(added, { locationid: '102', stocknum: 40, storagenum: 0 })
    expect(await outboundBills.other.checkBeforeSave?.(page.bill)).toBe(true)
  }
  // How much may leave is for the server to say.
  enter(first, { stocknum: 101 })
  // 101 and 40 make 141, so the sum is right again. What remains is that 101 is more than the 100
  // reported for the first place, and the check lets that pass.
  enter(row, { goodsnum: 141 })
  expect(await outboundBills.other.checkBeforeSave?.(page.bill)).toBe(true)
  server.disturb('otherOutstore/storage')
})

test('two rows of the same goods share what lies in a place', async () => {
  layOut('otherOutstore/storage', [100, 100])
  const { page, row, places, taken } = await openWithGoods(80, '1')
  await row.settle()
  // openWithGoods doesn't return the block of the goods, so it is found by the row that it holds.
  const goods = page.bill.blocks.find(({ table }) => table.rows.has(row.recordId))
  const other = goods?.addRecord({ goodscode, specno, unitrate: 10 })
  if (!goods || !other) throw new Error('no goods')
  await page.edited.prepareRow(goods, other)
  enter(other, { goodsnum: 7, outstorageid: '1' })
  await other.settle()
  server.disturb('otherOutstore/storage')
  // The 80 of the first row leave 20 in the first place. The second row counts in units of 10, so
  // these are 2 of its 7, and the other 5 come from the second place.
  expect([taken(), placesOf(places, other).map(({ data }) => data.stocknum)]).toEqual([
    [80, 0],
    [2, 5],
  ])
})

test('what one row takes of a place with several batches is gone only once for the next row', async () => {
  const result = ['L6', 'L7'].map((lotno) => ({ lotno, amount: 60, locationid: 101 }))
  server.disturb('otherOutstore/storage', { body: JSON.stringify({ err_code: 0, result }) })
  const { page, row, places } = await openWithGoods(80, '1')
  await row.settle()
  const { goods } = page.bill
  const other = goods?.addRecord({ goodscode, specno })
  if (!goods || !other) throw new Error('no goods')
  await page.edited.prepareRow(goods, other)
  enter(other, { goodsnum: 30, outstorageid: '1' })
  await other.settle()
  server.disturb('otherOutstore/storage')
  // Both batches lie in location 101, 120 together. After 80 have gone, 40 are left for the 30 of
  // the second row. Were the 80 subtracted from each batch of 60, nothing would be left.
  expect([row, other].map((one) => placedIn(places, one))).toEqual([80, 30])
})

test('goods of a batch leave from where it lies', async () => {
  const amounts = { '': 100, L6: 50, L7: 30 }
  const result = Object.entries(amounts).map(([lotno, amount]) => ({
    lotno,
    amount,
    locationid: lotno === 'L7' ? 102 : 101,
  }))
  server.disturb('otherOutstore/storage', { body: JSON.stringify({ err_code: 0, result }) })
  const { row, places } = await openWithGoods(0)
  // The batch is named while the quantity is still 0, so the 20 entered next are looked for in
  // that batch from the start.
  enter(row, { lotno: 'L7' })
  enter(row, { goodsnum: 20 })
  await row.settle()
  server.disturb('otherOutstore/storage')
  // Only L7 lies in location 102. Its 30 appear as storagenum, although 101 holds more of the
  // article.
  expect(places.recordsOf(row.data)).toMatchObject([
    { locationid: '102', stocknum: 20, storagenum: 30 },
  ])
})

// A carton holds 12. From 100 pieces 8 whole ones can go, so 10 become 8 and 2. Twice 30 pieces
// give 2 whole ones each, but 5 cartons need all 60 pieces, hence 2.5 each. For 6 cartons 72
// pieces would be needed, so just the whole ones go. The 2.5 of the last case are exactly the 30
// pieces of the first place.
test.each([
  ['leave from where there are whole ones', [100, 100], 10, [8, 2]],
  ['are put together where there are enough only so', [30, 30], 5, [2.5, 2.5]],
  ['that are too few stay whole', [30, 30], 6, [2, 2]],
  ['of which only a part is wanted are opened in one place', [30, 120], 2.5, [2.5, 0]],
])('cartons %s', async (_case, amounts, goodsnum, expected) => {
  layOut('otherOutstore/storage', amounts)
  const { row, taken } = await openWithGoods(1, '1')
  // The rate goes in before the quantity, so that the quantity is counted in cartons when the
  // places are chosen.
  enter(row, { unitrate: 12 })
  enter(row, { goodsnum })
  await row.settle()
  server.disturb('otherOutstore/storage')
  expect(taken()).toEqual(expected)
})

test('goods that were too few leave once there are enough of them', async () => {
  layOut('otherOutstore/storage', [10])
  const { page, row, places, taken } = await openWithGoods(10, '1')
  await row.settle()
  const { goods } = page.bill
  // The first row has taken all 10, so the 5 of this one find nothing until more arrives.
  const other = goods?.addRecord({ goodscode, specno })
  if (!goods || !other) throw new Error('no goods')
  await page.edited.prepareRow(goods, other)
  enter(other, { goodsnum: 5, outstorageid: '1' })
  const check = async () => {
    // Nothing is entered between the first two calls of check, so the new stock can be noticed
    // only in here. The rows are finished one after another before the check judges them together.
    for (const one of page.bill.recordsToSave) await one.finish()
    return outboundBills.other.checkBeforeSave?.(page.bill)
  }
  expect(await check()).toMatchObject({ message: `${goodscode} public.stock_not_exist` })
  // A colleague has brought some more.
  layOut('otherOutstore/storage', [15])
  expect(await check()).toBe(true)
  // Of the 15 that lie there now, the first row keeps its 10 and the other gets the remaining 5.
  expect([taken(), placedIn(places, other)]).toEqual([[10], 5])
  // 12 and 5 are 17, more than the 15 in stock. With the other row gone, the 12 fit and are taken
  // without being entered again.
  enter(row, { goodsnum: 12 })
  await row.settle()
  expect(await check()).toMatchObject({ message: `${goodscode} warehouse.not_enough_in_stock` })
  goods.removeRecords(other.recordId)
  expect(await check()).toBe(true)
  expect(taken()).toEqual([12])
  server.disturb('otherOutstore/storage')
})

// Stock without a place may be reported with a location of 0 or null, and both must behave alike:
// the quantity is still taken from that one record, and the bill can be saved.
test.each([0, null])('goods that lie in no place (%s) leave from none', async (locationid) => {
  const result = [{ amount: 100, locationid, instorageid: 1 }]
  server.disturb('otherOutstore/storage', { body: JSON.stringify({ err_code: 0, result }) })
  const { page, row, taken } = await openWithGoods(5, '1')
  enter(row, { goodsnum: 6 })
  await row.settle()
  server.disturb('otherOutstore/storage')
  expect([taken(), await checkBeforeSave(page.edited)]).toEqual([[6], true])
})

/**
 * Looked up at each call, because tests change and save the bills of the shared store. Both states
 * must be '0'; without such a bill the result is NaN.
 */
const draftId = () => {
  const isDraft = ({ status, approvestatus }: JsonMap) => status === '0' && approvestatus === '0'
  return Number(server.store.recordsOf(saleOutbound).all.find(isDraft)?.id)
}

test('goods leave the places of their former warehouse, however quickly the user goes on', async () => {
  const { goods } = await open(outboundBills.sale, undefined, draftId())
  const [row] = goods.table.rows.values()
  const places = placesBelow(goods)
  if (!row || !places) throw new Error('no goods')
  // The answer about the stored places is held back, so both entries below are made while it is
  // outstanding. If the places of the former warehouse were kept when it arrives, the last
  // expectation would find them.
  const release = server.hold('saleOutstore/location')
  layOut('store/amount', [1e6])
  // Takes whichever of the two warehouses the draft doesn't have, so that this is a real change.
  enter(row, { outstorageid: Number(row.data.outstorageid) === 1 ? '2' : '1' })
  enter(row, { goodsnum: row.data.goodsnum })
  release()
  await row.settle()
  server.disturb('store/amount')
  const { outstorageid, goodsnum } = row.data
  // Just one place is left, with the new warehouse and the whole quantity. Goods and place must
  // agree in goodsnum as well.
  expect(places.recordsOf(row.data)).toMatchObject([
    { locationid: '101', instorageid: outstorageid, stocknum: goodsnum, goodsnum, unitrate: 1 },
  ])
})

test.each([0, 1e6])(
  'goods that change their warehouse leave the places that a colleague has chosen meanwhile, too: %s there',
  async (amount) => {
    const id = draftId()
    // The same draft is opened twice before anything is changed, so neither page knows what the
    // other does.
    const [mine, theirs] = [
      await open(outboundBills.sale, undefined, id),
      await open(outboundBills.sale, undefined, id),
    ]
    const [row] = mine.goods.table.rows.values()
    const same = theirs.goods.table.rows.get(row?.recordId ?? 0)
    if (!row || !same) throw new Error('no goods')
    const former = textOf(row.data.outstorageid)
    const warehouse = former === '1' ? '2' : '1'
    const result = amount ? [{ amount, locationid: `${warehouse}03` }] : []
    const disturbed = { body: JSON.stringify({ err_code: 0, result }) }
    server.disturb('store/amount', disturbed)
    enter(row, { outstorageid: warehouse })
    await row.settle()
    server.disturb('store/amount')
    // The colleague goes to the other warehouse and back. His bill ends where it began, but its
    // places have been chosen anew and need not be those that the first page has loaded.
    for (const outstorageid of [warehouse, former]) {
      enter(same, { outstorageid })
      await same.settle()
    }
    // Without this, a success message left from an earlier save could pass for the one expected
    // here.
    overlay.hide()
    await theirs.page.save()
    expect(overlay.content?.text).toBe('common.save_success')
    server.disturb('store/amount', disturbed)
    await mine.page.save()
    server.disturb('store/amount')
    const { goods } = mine.page.bill
    const lying = placesBelow(goods)?.recordsOf(goods?.table.rows.get(row.recordId)?.data)
    // With stock, only the place in the new warehouse may remain. Without it the list must be
    // empty: neither the former places nor those of the colleague may survive.
    expect(lying?.map(({ locationid }) => locationid)).toEqual(amount ? [`${warehouse}03`] : [])
    if (!amount) expect(overlay.snackBar).toBe(`${row.data.goodscode} public.stock_not_exist`)
  },
)

test('where imported goods lie can be said by hand while the stock does not answer', async () => {
  const { page, goods } = await open(outboundBills.other)
  const data = { value: specno, page_size: 1, page_index: 1 }
  const found = await currentSession().loadDataList('otherOutstore/query-store', { data })
  server.disturb('otherOutstore/storage', { status: 503 })
  // The import itself succeeds, but the request for the places gets a 503, so the row arrives with
  // none.
  await page.edited.imports.importRecords(633403, toGuidSource(found))
  const [row] = goods.table.rows.values()
  const places = placesBelow(goods)
  if (!row || !places) throw new Error('no goods')
  await row.settle()
  server.disturb('otherOutstore/storage')
  const place = places.addRecord({}, row)
  if (!place) throw new Error('no place')
  const options = { isAdded: true }
  const placePage = new RowEditPage(
    new RowEditRouteArgs(page.edited, places, place.recordId, options),
  )
  await placePage.start()
  enter(place, { locationid: '103', stocknum: 7 })
  expect(await placePage.confirmLeave()).toBe(true)
  await row.settle()
  // The quantity follows from the places here: 7 in the only one make it 7.
  expect(row.data.goodsnum).toBe(7)
  expect(places.recordsOf(row.data)).toMatchObject([{ locationid: '103', stocknum: 7 }])
})

test('a place that is put in while the stock is still to come stays beside those that come', async () => {
  const release = server.hold('otherOutstore/storage')
  const { page, row, places, taken } = await openWithGoods(10)
  // The list is created inside an effect scope, as there is no component that could own its
  // reactive effects.
  const rows = effectScope().run(() => new DetailRows(page.edited, places, row))
  // Forgets the pushes of earlier tests, since the test waits for exactly one.
  openPage.mockClear()
  void rows?.additions[0]?.action?.()
  // The answer is released only after the request has gone out. This way the addition is really
  // begun while the stock is outstanding.
  await vi.waitFor(() => expect(server.requests.at(-1)?.path).toBe('otherOutstore/storage'))
  release()
  await vi.waitFor(() => expect(openPage).toHaveBeenCalledOnce())
  const [, args] = openPage.mock.lastCall ?? []
  if (!(args instanceof RowEditRouteArgs)) throw new Error('no place')
  const placePage = new RowEditPage(args)
  await placePage.start()
  enter(placePage.row, { locationid: '999', stocknum: 7 })
  expect(await placePage.confirmLeave()).toBe(true)
  await row.settle()
  // The 10 from the stock and the 7 put in by hand are added up to 17. A late answer that replaced
  // the places would lose the 7.
  expect([row.data.goodsnum, taken()]).toEqual([17, [10, 7]])
})

/** Does what a list offers for one of its rows. */
function act(list: DetailRows | undefined, row: RecordRowModel | undefined, name: string) {
  // Looks the action up by its title among those offered for this very row. One that is not
  // offered fails by name, instead of passing as an action that did nothing.
  const actions = row && list?.list.options.rowActions?.(row.data)
  const found = actions?.find(({ title }) => title === name)
  if (!found) throw new Error(`no ${name}`)
  return found.action?.()
}

/**
 * The index counts the places of the row as they are at the call, so it can mean another place
 * after a rule has run.
 */
function actOnPlace(
  { page, row, places }: Awaited<ReturnType<typeof openWithGoods>>,
  index: number,
  name: string,
) {
  const list = effectScope().run(() => new DetailRows(page.edited, places, row))
  return act(list, placesOf(places, row)[index], name)
}

test.each(['has been', 'is still to be'])(
  'a new quantity stays when the user deletes a place that it %s taken from',
  async (state) => {
    layOut('otherOutstore/storage', [15, 15])
    const goods = await openWithGoods(20, '1')
    const { row, taken } = goods
    await row.settle()
    expect(taken()).toEqual([15, 5])
    // A promise runs its executor at once, so the empty function is replaced before anyone can
    // call release. Until then it only gives the variable a value.
    let release = () => {}
    const until = new Promise<void>((resolve) => (release = resolve))
    layOut('otherOutstore/storage', [15, 15], until)
    type(row, { goodsnum: '3' })
    // In the first case the 3 have been spread before the deletion. In the second the answer is
    // still outstanding when the deletion starts, and comes only with the release below. There,
    // releasing a second time does nothing.
    if (state === 'has been') {
      release()
      await row.settle()
    }
    const removal = actOnPlace(goods, 1, 'common.delete')
    release()
    await removal
    await row.settle()
    server.disturb('otherOutstore/storage')
    // The deleted place held 5 of the former 20. Its going must neither bring back the old
    // quantity nor reduce the 3, which the remaining place gives alone.
    expect([row.data.goodsnum, taken()]).toEqual([3, [3]])
  },
)

test('a quantity that is typed while a place is being copied stays', async () => {
  layOut('otherOutstore/storage', [100])
  const goods = await openWithGoods(20, '1')
  const { row, taken } = goods
  await row.settle()
  // The copy is not awaited yet: the quantity has to be typed while it is under way. Polling each
  // millisecond catches the moment at which the overlay stops blocking.
  const copying = actOnPlace(goods, 0, 'common.copy')
  // Nobody can type before.
  await vi.waitFor(() => expect(overlay.blocks).toBe(false), { interval: 1 })
  type(row, { goodsnum: '3' })
  await copying
  await row.settle()
  server.disturb('otherOutstore/storage')
  // Only the first place is compared; what the copy itself holds is left open.
  expect([row.data.goodsnum, taken()[0]]).toEqual([3, 3])
})

test('who gives up a change of a place keeps what has come for a new quantity meanwhile', async () => {
  const { page, row, places, taken } = await openWithGoods(10)
  await row.settle()
  const [place] = placesOf(places, row)
  if (!place) throw new Error('no place')
  await page.edited.prepareRow(places, place)
  const release = server.hold('otherOutstore/storage')
  enter(row, { goodsnum: 12 })
  const placePage = new RowEditPage(new RowEditRouteArgs(page.edited, places, place.recordId))
  const start = placePage.start()
  // The page may wait for the answer that is held back, so awaiting its start alone could hang. 50
  // ms let it begin, and then the answer comes.
  await Promise.race([start, setTimeout(50)])
  release()
  await start
  await row.settle()
  // This is no number, so leaving the page gives up what was changed on it. The 12 that were
  // entered for the goods outside the page must survive that.
  place.findFormField('stocknum')?.enterText('many')
  expect(await placePage.confirmLeave()).toBe(true)
  await row.settle()
  expect([row.data.goodsnum, taken()]).toEqual([12, [12]])
})

test('who gives up a change of goods keeps what has come for others meanwhile', async () => {
  const { page, row, places, taken } = await openWithGoods(10)
  await row.settle()
  const goods = page.bill.blocks.find(({ table }) => table.rows.has(row.recordId))
  const other = goods?.addRecord({ goodscode, specno, goodsnum: 1 })
  if (!goods || !other) throw new Error('no goods')
  const release = server.hold('otherOutstore/storage')
  enter(row, { goodsnum: 12 })
  const otherPage = new RowEditPage(new RowEditRouteArgs(page.edited, goods, other.recordId))
  const start = otherPage.start()
  await Promise.race([start, setTimeout(50)])
  release()
  await start
  await row.settle()
  other.findFormField('goodsnum')?.enterText('many')
  expect(await otherPage.confirmLeave()).toBe(true)
  // The first row keeps the 12 that came while the page of the other one was open. The other row
  // had not been given places before, and gets none from the quantity that was given up.
  expect([row.data.goodsnum, taken(), placesOf(places, other)]).toEqual([12, [12], []])
})

test('who gives up other goods or another warehouse keeps the places that he has chosen', async () => {
  const { page, goods } = await open(outboundBills.sale, undefined, draftId())
  const [row] = goods.table.rows.values()
  const places = placesBelow(goods)
  if (!row || !places) throw new Error('no goods')
  // The places of a stored row are loaded only when needed. They have to be there before the
  // change, or there would be nothing to compare with.
  await places.load(row.data)
  const chosen = placesOf(places, row)
  const otherWarehouse = Number(row.data.outstorageid) === 1 ? '2' : '1'
  for (const change of [{ goodscode, specno }, { outstorageid: otherWarehouse }]) {
    const rowPage = new RowEditPage(new RowEditRouteArgs(page.edited, goods, row.recordId))
    await rowPage.start()
    // The quantity is emptied together with the change, and leaving such a row gives all of it up.
    // nextTick lets the change start its rules first, so the test also covers what they did to the
    // places.
    enter(row, { ...change, goodsnum: undefined })
    await nextTick()
    expect(await rowPage.confirmLeave()).toBe(true)
    await row.settle()
    expect([page.isModified, placesOf(places, row)]).toEqual([false, chosen])
  }
  enter(row, { goodsnum: Number(row.data.goodsnum) - 1 })
  await row.settle()
  // The list holds the row models themselves, so their new quantities don't disturb the
  // comparison. What counts is that the same places stay when one piece less goes.
  expect(placesOf(places, row)).toEqual(chosen)
})

test('a place goes back to its warehouse with the goods when their change is given up', async () => {
  const { page, goods } = await open(outboundBills.purchaseBack)
  const places = placesBelow(goods)
  const row = goods.addRecord({ goodscode, specno, outstorageid: '1', goodsnum: 5 })
  const place = places?.addRecord({ instorageid: '1', locationid: '101', stocknum: 5 }, row)
  if (!places || !row || !place) throw new Error('no place')
  const rowPage = new RowEditPage(new RowEditRouteArgs(page.edited, goods, row.recordId))
  await rowPage.start()
  enter(row, { outstorageid: '2' })
  await row.settle()
  const placePage = new RowEditPage(new RowEditRouteArgs(page.edited, places, place.recordId))
  await placePage.start()
  // The place has followed its goods to warehouse '2'. Leaving its own page changes nothing about
  // that; only giving up the change of the goods takes it back to '1'.
  expect(place.data.instorageid).toBe('2')
  expect(await placePage.confirmLeave()).toBe(true)
  row.findFormField('goodsnum')?.enterText('many')
  expect(await rowPage.confirmLeave()).toBe(true)
  expect(place.data).toMatchObject({ instorageid: '1', locationid: '101', stocknum: 5 })
})

test('a place tells how much lies there now, or nothing', async () => {
  layOut('otherOutstore/storage', [27])
  const { row, places } = await openWithGoods(20, '1')
  await row.settle()
  const [place] = placesOf(places, row)
  // All 27 are reported, not only the 20 that are taken.
  expect(place?.data.storagenum).toBe(27)
  // Somebody else has taken the others meanwhile.
  layOut('otherOutstore/storage', [7])
  enter(row, { goodsnum: 7 })
  await row.settle()
  server.disturb('otherOutstore/storage')
  // Both values are new: the 7 wanted, and the 7 that are left in place of the former 27.
  expect(place?.data).toMatchObject({ stocknum: 7, storagenum: 7 })
  enter(place, { locationid: '102' })
  // The 7 were known for location 101. They say nothing about 102, so the number is emptied
  // instead of carried over.
  expect(place?.data.storagenum).toBeUndefined()

  const { page, goods } = await open(outboundBills.purchaseBack)
  const returned = goods.addRecord({ goodscode, specno, outstorageid: '1', goodsnum: 5 })
  const placesOfReturn = placesBelow(goods)
  const byHand = placesOfReturn?.addRecord({}, returned)
  if (!placesOfReturn || !byHand) throw new Error('no place')
  await page.edited.prepareRow(placesOfReturn, byHand)
  expect(byHand.data.storagenum).toBeUndefined()
})

test.each(['purchaseBack', 'saleBack', 'materialBack'] as const)(
  'what comes back has a quantity and an amount: %s',
  async (name) => {
    const module = { ...outboundBills, ...inboundBills }[name]
    const { page, goods } = await open(module)
    const row = goods.addRecord({ goodscode, specno })
    if (!row) throw new Error('no goods')
    await page.edited.prepareRow(goods, row)
    const check = () => module.checkBeforeSave?.(page.bill)
    expect(await check()).toMatchObject({ message: `${goodscode} warehouse.quantity_is_0` })
    // The quantity is called goodsnum when goods go back to a supplier, and num in the two other
    // bills.
    enter(row, { [name === 'purchaseBack' ? 'goodsnum' : 'num']: 10, price: 79.4 })
    expect(await check()).toBe(true)
    // The amount is calculated after the entry, so it can be compared only when that has ended: 10
    // times 79.4 is 794.
    await page.edited.engine?.finishCalculation()
    expect(row.data.amount).toBe(794)
    // Not every server knows formulas for it.
    const refusal = { err_code: 5, err_msg: 'no such form', result: null }
    server.disturb('formula/get', { body: JSON.stringify(refusal) })
    // The expectation is inside open, which demands that the bill loads without an error although
    // the formulas are refused.
    await open(module)
    server.disturb('formula/get')
  },
)

test('goods that go out are taken from where they lie, once for each choice of a warehouse', async () => {
  const { page, row, taken } = await openWithGoods(10)
  await vi.waitFor(() => expect(taken()).toHaveLength(inStock().length))
  enter(row, { outstorageid: '3' })
  // The warehouse changes twice without a wait, so two requests can overlap. If both answers were
  // added, each place would appear twice.
  enter(row, { outstorageid: `${article.warehouseId}` })
  await row.runBeforeSaveHooks()
  expect(taken()).toHaveLength(inStock().length)
  expect(taken().reduce((sum, quantity) => sum + quantity, 0)).toBe(10)

  // Other goods lie elsewhere.
  enter(row, { goodscode: 'NONE', specno: 'NONE' })
  // Rules that start with Vue's next flush are not running yet. Without this tick, settle could
  // find nothing to wait for.
  await nextTick()
  await row.settle()
  expect(taken()).toEqual([])
  enter(row, { goodscode, specno })
  await nextTick()

  // More than there is: the user is led to the goods before anything is sent.
  const sent = () => server.requests.filter(({ path }) => path === 'otherOutstore/save').length
  // One more than the stock holds, counted now, so the case stays right whatever other tests have
  // taken.
  enter(row, { goodsnum: total() + 1 })
  await page.save()
  expect(overlay.snackBar).toBe(`${textOf(goodscode)} warehouse.not_enough_in_stock`)
  enter(row, { outstorageid: '3' })
  await page.save()
  expect(overlay.snackBar).toBe(`${textOf(goodscode)} public.stock_not_exist`)
  // Without any stock in the chosen warehouse the user is led to the field of the warehouse, not
  // to that of the quantity.
  expect(openPage.mock.lastCall?.[1]).toMatchObject({ options: { fieldName: 'outstorageid' } })
  // Both refused saves ended before a request. The count starts from the whole file, so it also
  // shows that no earlier test has saved such a bill.
  expect(sent()).toBe(0)
  enter(row, { outstorageid: `${article.warehouseId}` })
  enter(row, { goodsnum: 12 })
  await page.save()
  expect(sent()).toBe(1)
  expect(overlay.content?.text).toBe('common.save_success')
})

test('the warehouse can be chosen before the goods', async () => {
  const { page, goods } = await open(outboundBills.sale)
  const row = goods.addRecord()
  if (!row) throw new Error('no row')
  await page.edited.prepareRow(goods, row)
  // Without goods there is nothing to look for in the stock. The warehouse and the quantity must
  // wait in the row until the article is named, and then all 5 are taken.
  enter(row, { outstorageid: `${article.warehouseId}`, goodsnum: 5 })
  await row.settle()
  expect(row.data.outstorageid).toBe(`${article.warehouseId}`)
  enter(row, { goodscode, specno })
  await nextTick()
  await row.settle()
  expect(sumOf(placesBelow(goods)?.recordsOf(row.data) ?? [], 'stocknum')).toBe(5)
})

test.each(['sale', 'produce', 'other'] as const)(
  'what comes into a bill later leaves from its warehouse: %s',
  async (name) => {
    const { page, goods } = await open(outboundBills[name])
    page.bill.head?.findFormField('storageid')?.setFormFieldValue(`${article.warehouseId}`)
    const row = goods.addRecord({ goodscode, specno })
    if (!row) throw new Error('no row')
    // The row is added after the warehouse was set in the head, and takes it over while it is
    // prepared.
    await page.edited.prepareRow(goods, row)
    expect(row.data.outstorageid).toBe(`${article.warehouseId}`)
  },
)

test('when somebody else has taken the last ones meanwhile, the goods are named and nothing is lost', async () => {
  // Takes all there is, so even 5 pieces taken by another bill are too many.
  const { page, row, taken } = await openWithGoods(total())
  await row.runBeforeSaveHooks()
  const before = taken()
  const records = server.store.recordsOf(saleOutbound)
  // A copy of a stored bill with a free id, in the state of one whose goods have left. Its rows
  // are put before the bill itself.
  const rival = {
    ...records.all[0],
    id: records.nextId,
    status: '0',
    approvestatus: '2',
    execstatus: '1',
  }
  const [place] = inStock()
  records.putRows('product', rival, [
    {
      ...article.row,
      id: 1,
      recguid: 'rival',
      outstorageid: article.warehouseId,
      lotno: place?.lotNo,
    },
  ])
  // Carries the same recguid as the goods above, which ties the 5 pieces to them.
  records.putRows('location', rival, [
    { recguid: 'rival', locationid: place?.placeId, stocknum: 5 },
  ])
  records.put(rival)
  await page.save()
  expect(overlay.content?.text).toContain(`${textOf(goodscode)} ${textOf(specno)} 库存不足`)
  // The refusal came from the server after the local check had passed. The bill must still count
  // as changed and keep its places, so the user can go on from there.
  expect([page.isModified, taken()]).toEqual([true, before])
  // Gives the 5 pieces back to the shared stock for the tests that follow.
  records.remove(rival.id)
})

test('without an answer about the stock no place is kept that belongs to another warehouse', async () => {
  const { page, row, taken } = await openWithGoods(10)
  await row.runBeforeSaveHooks()
  server.disturb('otherOutstore/storage', { status: 500 })
  enter(row, { outstorageid: '3' })
  await page.save()
  server.disturb('otherOutstore/storage')
  // The warehouse is to be chosen again.
  expect([taken(), told()[0]]).toEqual([[], 'common.table_field_value_required'])
  expect(page.isModified).toBe(true)
})

test('a warehouse is chosen once more if nobody could tell whether it has places', async () => {
  const { row, taken } = await openWithGoods(4)
  await row.settle()
  // The answer about warehouses has been cached by the first choice. Without forgetting it, the
  // failing request would not be made at all.
  currentSession().cache.forgetCachedValue('StoreConfig')
  server.disturb('store/parameter', { status: 500 })
  enter(row, { outstorageid: '3' })
  await row.settle()
  server.disturb('store/parameter')
  // The choice is taken back when the question fails. Choosing again then starts the rule anew,
  // and the 4 are taken.
  expect(row.data.outstorageid).toBeUndefined()
  enter(row, { outstorageid: `${article.warehouseId}` })
  await row.settle()
  expect(taken()).toEqual([4])
})

test.each([
  ['left', outboundBills.sale, saleOutbound],
  ['been moved', movement, movementData],
])(
  'goods that have %s stay in their bill, and what was only just put in can go again',
  async (...of) => {
    // The first element serves only the title of the test.
    const [, module, data] = of
    const isDone = ({ status, approvestatus, execstatus }: JsonMap) =>
      status === '0' && approvestatus === '2' && execstatus === '1'
    const bill = server.store.recordsOf(data).all.find(isDone)
    const { page, goods } = await open(module, undefined, Number(bill?.id))
    const rows = effectScope().run(() => new DetailRows(page.edited, goods))
    const offered = (row: JsonMap = {}) =>
      rows?.list.options.rowActions?.(row).map(({ title }) => title)
    // A stored row of a finished bill can't be deleted, and the list can't be cleared. A row that
    // was added since is still free to go.
    const stored = offered(goods.recordsOf()[0])
    expect([rows?.mayClear, stored?.includes('common.delete')]).toEqual([false, false])
    const added = offered(goods.addRecord()?.data)
    expect(added).toContain('common.delete')
    // They would count for the same notice twice.
    expect(added).not.toContain('common.copy')
  },
)

test('goods that were taken out of a draft stay if a colleague has sent them off meanwhile', async () => {
  const records = server.store.recordsOf(saleOutbound)
  const isDraft = ({ status, approvestatus }: JsonMap) => status === '0' && approvestatus === '0'
  // A copy, because the test changes the states in the store and puts the draft back at the end.
  const draft = { ...records.all.find(isDraft) }
  const { page, goods } = await open(outboundBills.sale, undefined, Number(draft.id))
  goods.removeRecords(...goods.table.rows.keys())
  // The colleague's change goes straight into the store, so the open page doesn't know of it when
  // it saves.
  records.put({ ...draft, approvestatus: '2', execstatus: '1' })
  const count = records.rowsOf('product', draft).length
  await page.save()
  expect(overlay.content?.text).toContain('common.not_editable_any_more')
  // The message alone would not do: the server must not have removed the goods before it refused.
  expect(records.rowsOf('product', draft)).toHaveLength(count)
  records.put(draft)
})

test('goods that an import brings without a rate keep their standard quantity when they go out', async () => {
  const { page, goods } = await open(outboundBills.sale)
  // 120 pieces for 10 cartons, but no unitrate. Counted with a rate of 1, stdnum would become 10,
  // and the test would notice.
  const imported = { goodsunit: 'CTN', goodsnum: 10, stdunit: 'PCS', stdnum: 120 }
  const row = goods.addRecord({ goodscode, ...imported })
  if (!row) throw new Error('no row')
  await page.edited.prepareRow(goods, row)
  // addRecord only puts the values in. This call makes the rules follow them, as they do for a row
  // that an import has brought.
  page.edited.rules?.followValues(row, { bill: page.bill, block: goods })
  await row.settle()
  expect(row.data).toMatchObject(imported)
})

test('single goods are declared invalid only while their movement is under way', async () => {
  const { all } = server.store.recordsOf(movementData)
  const offersIt = async (approvestatus: string, execstatus: string) => {
    const state = { status: '0', approvestatus, execstatus }
    const bill = all.find((record) =>
      Object.entries(state).every(([name, value]) => record[name] === value),
    )
    const { page, goods } = await open(movement, undefined, Number(bill?.id))
    const rows = effectScope().run(() => new DetailRows(page.edited, goods))
    const actions = rows?.list.options.rowActions?.(goods.recordsOf()[0] ?? {}) ?? []
    return actions.some(({ title }) => title === 'warehouse.product_obsolete')
  }
  // The first pair of states is a draft, where a row can simply be deleted. The second is a
  // movement under way, and there the action takes the place of deletion.
  expect([await offersIt('0', '0'), await offersIt('2', '1')]).toEqual([false, true])
})

test('goods that go back to a supplier keep the places that were chosen, whatever they are called', async () => {
  const { page, goods } = await open(outboundBills.purchaseBack)
  const row = goods.addRecord({ goodscode, specno, outstorageid: '1' })
  if (!row) throw new Error('no row')
  await page.edited.prepareRow(goods, row)
  // One of so many that the app doesn't know them all.
  const place = placesBelow(goods)?.addRecord({ instorageid: 1, locationid: '9999' }, row)
  enter(row, { goodscode: 'NONE' })
  await nextTick()
  await row.settle()
  // The unknown article would empty the places of other outbound bills. Here they were chosen by
  // hand, so the place stays although its goods have changed.
  expect(place?.data.locationid).toBe('9999')
})

test('a red return to a supplier stays approved', () => {
  const mayTakeBack = (billtype: number) =>
    outboundBills.purchaseBack.mayReview?.('aotNoPass', { billtype })
  // undefined raises no objection, while false forbids the step. Only the billtype differs between
  // the two.
  expect([mayTakeBack(0), mayTakeBack(1)]).toEqual([undefined, false])
})

test('a notice leads to its outbound bill until somebody completes it by hand', async () => {
  const notices = server.store.recordsOf(noticeData)
  // A tasktype of 0 leads to the bill for sales, so exactly one follow-on is expected. Something
  // must be left to go, as the notice is imported below.
  const notice = notices.all.find(({ leftnum, tasktype }) => Number(leftnum) > 0 && tasktype === 0)
  if (!notice) throw new Error('nothing is left to go')
  const listener = { onRowsChanged: vi.fn(), onRecordSaved: vi.fn() }
  const offered = (record: JsonMap) => ({
    bills: buildFollowOnMenu(outboundNotice, record, listener).map(({ title }) => title),
    actions: buildModuleActions(outboundNotice, record, listener),
  })
  const { bills, actions } = offered(notice)
  expect([bills, actions.map(({ title }) => title)]).toEqual([
    ['module.warehouse_outbound_sale'],
    ['warehouse.manual_complete'],
  ])
  // Whoever works in the warehouse completes the notices of all.
  const ofStranger = offered({ ...notice, opcode: 'stranger' })
  // A notice of somebody else no longer offers the bill, but completing it stays possible.
  expect([ofStranger.bills.length, ofStranger.actions.length]).toEqual([0, 1])
  const { page, goods } = await open(outboundBills.sale, {
    importKind: 633136,
    ids: [Number(notice.id)],
  })
  expect(page.head.data).toMatchObject({ custname: notice.custname, outtype: 0, billtype: 0 })
  // One row for each row of the notice: none is dropped, and none comes twice.
  expect(goods.recordsOf()).toHaveLength(notices.rowsOf('product', notice).length)

  void actions[0]?.action?.()
  await vi.waitFor(() => expect(listener.onRowsChanged).toHaveBeenCalled())
  const [, change] = listener.onRowsChanged.mock.lastCall ?? []
  // The list shows the notice with the fields that the action reports, without loading it again.
  // Both this and the stored record must therefore lead to the same offers.
  for (const completed of [{ ...notice, ...change.rows[0] }, notices.find(Number(notice.id))]) {
    const { bills, actions } = offered(completed)
    expect([bills, actions.map(({ title }) => title)]).toEqual([
      [],
      ['warehouse.undo_manual_complete'],
    ])
  }
})

test('what a completed notice has announced stays as it is, and other goods can be added', async () => {
  const { page, goods } = await open(outboundNotice, undefined, 1)
  // Entered in the head and not saved: the lock reads the head as it is now. The number 1 has to
  // count as closed just like the text.
  enter(page.head, { isfinish: 1 })
  const isLocked = async (row: RecordRowModel | undefined) => {
    if (!row) throw new Error('no goods')
    await page.edited.prepareRow(goods, row)
    return ['goodscode', 'goodsnum'].map((name) => row.findFormField(name)?.is_readonly)
  }
  const [announced] = goods.table.rows.values()
  expect(await isLocked(announced)).toEqual([true, true])
  expect(await isLocked(goods.addRecord())).toEqual([false, false])
})

test('a new notice says that its number is an automatic one, unless somebody types another', async () => {
  const { page } = await open(outboundNotice)
  const isAutomatic = () => textOf(page.head.findFormField('isautono')?.value)
  await page.head.runBeforeSaveHooks()
  expect(isAutomatic()).toBe('1')
  page.head.findFormField('scheduleno')?.enterText('A-1')
  expect(isAutomatic()).toBe('0')
})

test('goods that are moved come from their places, as far as these allow it', async () => {
  const { page, goods } = await open(movement, { importKind: 635110, ids: ['2980'] })
  const details = goods.childBlocks.find(({ name }) => name === 'detail')
  const [row] = goods.table.rows.values()
  if (!row || !details) throw new Error('no goods')
  await row.runBeforeSaveHooks()
  const moved = () => placesOf(details, row).map(({ data }) => Number(data.stocknum))
  // The places together give the quantity that was imported, however many of them there are.
  expect(moved().reduce((sum, quantity) => sum + quantity, 0)).toBe(row.data.num)
  enter(row, { num: 7 })
  await row.runBeforeSaveHooks()
  expect(moved().reduce((sum, quantity) => sum + quantity, 0)).toBe(7)
  // They have come by themselves, and the user can change them all the same.
  const [place] = placesOf(details, row)
  if (!place) throw new Error('no place')
  await page.edited.prepareRow(details, place)
  expect(place.findFormField('stocknum')?.is_readonly).toBe(false)
  for (const other of goods.table.rows.values()) enter(other, { newstorageid: '3' })
  await page.save()
  expect(told()).toEqual(['', 'common.save_success'])

  // Nobody has opened the places of the stored one, and they follow all the same.
  const records = server.store.recordsOf(movementData)
  const saved = records.all.at(-1) ?? {}
  const stored = await open(movement, undefined, Number(saved.id))
  const [first] = stored.goods.table.rows.values()
  enter(first, { num: 5 })
  await stored.page.save()
  expect(told()).toEqual(['', 'common.save_success'])
  const places = records.rowsOf('detail', saved)
  expect(places).toHaveLength(details.recordsOf().length)
  // sourceguid links a place to the recguid of its goods, and both are still the same after the
  // save.
  expect(places.find(({ sourceguid }) => sourceguid === row.data.recguid)?.stocknum).toBe(5)
})

test('goods are moved also where the server does not tell how many may leave each place', async () => {
  // The answer has no locaallownum, so allownum has to serve as the limit of the place. With
  // neither of them the limit would be 0, and nothing could go.
  const result = [{ id: 1, inlocationid: 1, allownum: 1e6 }]
  server.disturb('transfer/storage-detail', { body: JSON.stringify({ err_code: 0, result }) })
  const { goods } = await open(movement, { importKind: 635110, ids: ['2980'] })
  const [row] = goods.table.rows.values()
  await row?.runBeforeSaveHooks()
  server.disturb('transfer/storage-detail')
  const [details] = goods.childBlocks
  expect(details?.recordsOf(row?.data)).toMatchObject([{ stocknum: row?.data.num }])
})

test('goods that are moved from the stock leave the places in which they were chosen', async () => {
  const chosen = server.store.recordsOf(storage).all.slice(0, 2)
  const { goods } = await open(movement, {
    importKind: 63511,
    ids: chosen.map(({ id }) => `${id}`),
  })
  for (const row of goods.table.rows.values()) await row.settle()
  // Earlier tests have asked the same path. The last two requests are those of the two rows chosen
  // here.
  const asked = server.requests.filter(({ path }) => path === 'transfer/storage-detail').slice(-2)
  expect(asked.map(({ body }) => body)).toMatchObject(
    chosen.map(({ locationid }) => ({ location_id: locationid })),
  )
})

test.each([
  ['saleOutstore/location', outboundBills.sale],
  ['store/amount', outboundBills.sale],
  ['transfer/detail', movement],
])(
  'a new quantity is taken from its places before a save, also if %s has been lost',
  async (path, module) => {
    const records = server.store.recordsOf(module === movement ? movementData : saleOutbound)
    const draft = records.all.find(
      ({ status, approvestatus }) => status === '0' && approvestatus === '0',
    )
    const { page, goods } = await open(module, undefined, Number(draft?.id))
    const [row] = goods.table.rows.values()
    server.disturb(path, { status: 503 })
    // The answer is lost while the places are loaded, so the new quantity can't be spread yet.
    // After the path works again nothing is entered, and the save itself has to make up for it.
    enter(row, { [module === movement ? 'num' : 'goodsnum']: 2 })
    await row?.settle()
    server.disturb(path)
    await page.save()
    expect(told()).toEqual(['', 'common.save_success'])
  },
)

test('what is to go from a place stays as it was typed after a new quantity had no answer', async () => {
  const isDraft = ({ status, approvestatus }: JsonMap) => status === '0' && approvestatus === '0'
  const draft = server.store.recordsOf(movementData).all.find(isDraft)
  const { page, goods } = await open(movement, undefined, Number(draft?.id))
  const [row] = goods.table.rows.values()
  const [details] = goods.childBlocks
  if (!row || !details) throw new Error('no goods')
  server.disturb('transfer/detail', { status: 503 })
  enter(row, { num: 3 })
  await row.settle()
  server.disturb('transfer/detail')
  // Loads what the failed request did not bring, so the user has a place in which to type.
  await details.load()
  const [place] = placesOf(details, row)
  if (!place) throw new Error('no place')
  await page.edited.prepareRow(details, place)
  // 2 is less than the 3 wanted, on purpose. As the place counts as modified, finishing the row
  // must not spread the quantity again, which would make it 3.
  place.findFormField('stocknum')?.enterText('2')
  await row.finish()
  expect(place.data.stocknum).toBe(2)
})

test('places that have not come with moved goods do so before a save', async () => {
  server.disturb('transfer/storage-detail', { status: 503 })
  const { page, goods } = await open(movement, { importKind: 635110, ids: ['2980'] })
  for (const row of goods.table.rows.values()) {
    await row.settle()
    enter(row, { newstorageid: '3' })
  }
  // Shows that the places are really missing. The save then asks for them, since the rows are new
  // and have none.
  expect(goods.childBlocks[0]?.recordsOf()).toEqual([])
  server.disturb('transfer/storage-detail')
  await page.save()
  expect(told()).toEqual(['', 'common.save_success'])
})

test('goods go to another contract that has sold them, and a movement can be declared invalid', async () => {
  const records = server.store.recordsOf(movementData)
  const running = records.all.find((bill) => bill.execstatus === '1' && bill.status !== '1')
  const { page, goods } = await open(movement, undefined, Number(running?.id))
  const [row] = goods.table.rows.values()
  if (!row || !running) throw new Error('nothing is moved')
  const scheme = await QueryScheme.load(page.bill.session, { module_id: 6351, query_kind: 210133 })
  const choice = new ContractChoicePage(new ContractChoiceRouteArgs(scheme, row.data))
  await choice.start()
  // The first page is requested here. Asking for it anew, as the refresh below does, also drops
  // the choice.
  await choice.list.restart()
  expect(choice.list.error).toBe('')
  const [contract] = choice.list.rows
  if (!contract) throw new Error('no contracts')
  expect(Number(contract.leftnum)).toBeGreaterThan(0)
  choice.toggle(contract)
  expect(choice.list.openedKey).toBe(contract.id)
  // Opening the row that was toggled must leave it chosen, not turn the choice round as a second
  // toggle would.
  await choice.list.openRow(contract)
  expect(choice.selection.chosenItems).toEqual([contract])
  await choice.list.refresh()
  expect(choice.selection.chosenItems).toEqual([])

  // Without a contract as many can go as before.
  const { allownum } = row.data
  enter(row, { newcontracttype: '0' })
  // Takes the place of the user who confirms the search conditions; the push on the next line then
  // brings the contract with 3 left.
  vi.mocked(showBottomSheetPanel).mockResolvedValueOnce(scheme)
  openPage.mockResolvedValueOnce({ contractid: 1, leftnum: 3 })
  await chooseContract(row)
  expect(row.data.allownum).toBe(3)
  enter(row, { newcontracttype: '2' })
  // Type '2' brings back the limit from before the contract, not the 3 that had replaced it.
  expect(row.data.allownum).toBe(allownum)

  // What a colleague has declared invalid already is not declared so once more.
  const sentTo = (path: string) => server.requests.filter((request) => request.path === path).length
  const forgetRow = vi.fn()
  const changer = { forgetRow, changeFields: vi.fn() }
  // The second round finds the goods declared invalid already. The row is forgotten both times,
  // but only one request is sent.
  for (const times of [1, 2]) {
    await goods.kind.rowActions?.(row.data, changer, goods)[0]?.action?.()
    expect([forgetRow.mock.calls.length, sentTo('transfer/abandon-detail')]).toEqual([times, 1])
  }

  const status = () => records.find(Number(running.id))?.status
  const listener = { onRowsChanged: vi.fn(), onRecordSaved: vi.fn() }
  const abandon = () => buildModuleActions(movement, running, listener)[0]?.action?.()
  // The server answers without an error code, and still this result counts as a failure. No change
  // may be reported to the list.
  server.disturb('transfer/abandon', { body: JSON.stringify({ err_code: 0, result: { data: 1 } }) })
  abandon()
  await vi.waitFor(() => expect(overlay.content?.text).toBe('common.failed'))
  expect(listener.onRowsChanged).not.toHaveBeenCalled()

  // Without an answer the movement itself tells what has become of it.
  server.disturb('transfer/abandon', { loseAnswer: true })
  vi.mocked(showConfirmDialog).mockResolvedValueOnce('no')
  abandon()
  // Awaits the very answer that the dialog gave, so the refusal has arrived before the state is
  // compared.
  expect(await vi.mocked(showConfirmDialog).mock.results.at(-1)?.value).toBe('no')
  expect(status()).not.toBe('1')
  abandon()
  await vi.waitFor(() => expect(overlay.content?.text).toContain('common.may_be_done'))
  expect(status()).toBe('1')
  // Looking up what has become of the movement may take longer than the usual wait, so up to 5
  // seconds are allowed.
  await vi.waitFor(() => expect(listener.onRowsChanged).toHaveBeenCalledOnce(), 5000)
  expect(listener.onRowsChanged.mock.lastCall?.[1]).toMatchObject({ rows: [{ status: '1' }] })
  server.disturb('transfer/abandon')
  const sent = sentTo('transfer/abandon')
  abandon()
  await vi.waitFor(() => expect(listener.onRowsChanged).toHaveBeenCalledTimes(2))
  // `running` is still the old record, so the action starts as before. The movement turns out to
  // be invalid already: the list is told once more, but nothing is sent.
  expect(sentTo('transfer/abandon')).toBe(sent)
})

test('what a contract brings goes to a contact of its customer, and not of the former one', async () => {
  const { page } = await open(outboundNotice)
  const { head } = page
  const customers = new Set<unknown>()
  // Two imports follow each other in the same bill, so the second has to replace the contact that
  // the first one brought.
  for (const id of ['2', '3']) {
    await page.edited.imports.importRecords(633002, { ids: [id] })
    await head.settle()
    customers.add(head.data.custid)
    const [contact] = await findEntriesOf('DictCustLinkerFast', textOf(head.data.custid))
    expect([head.data.linkname, head.data.linktel]).toEqual([contact?.value, contact?.extra?.tel])
    expect(head.data._linkname).toBe(Number(contact?.key))
  }
  // Guards the test itself: if both contracts had the same customer, a contact left over from the
  // first could pass unnoticed.
  expect(customers.size).toBe(2)

  server.disturb('dictionary/fetch-data', { status: 500 })
  await page.edited.imports.importRecords(633002, { ids: ['4'] })
  await head.settle()
  server.disturb('dictionary/fetch-data')
  // The contact of the former customer must be gone even though no new one could be fetched.
  expect([head.data.linkname, head.data.linktel]).toEqual([undefined, undefined])
})

test('whoever is chosen to look after a bill is kept with his name', async () => {
  const { page } = await open(outboundBills.sale)
  enter(page.head, { opcode: 'zhaogang' })
  // Only the code was entered; the name that belongs to it is filled in by the rule.
  expect(page.head.data.opname).toBe('赵刚')
})

test('whoever writes a remark can save although a colleague has changed how much leaves', async () => {
  const openStored = () => open(outboundBills.other, undefined, 29)
  // Both users open the bill before either saves, so the second one saves from values that are out
  // of date in goodsnum.
  const users = [await openStored(), await openStored()]
  const changes: Record<string, string>[] = [{ goodsnum: '5' }, { goodsename: 'mine' }]
  for (const [index, { page, goods }] of users.entries()) {
    const [row] = goods.table.rows.values()
    if (!row) throw new Error('no row')
    await page.edited.prepareRow(goods, row)
    type(row, changes[index] ?? {})
  }
  // One after another, in the order of the changes: the save with the remark comes last and must
  // send back no old quantity.
  for (const { page } of users) await page.save()
  const { goods } = await openStored()
  // Opened once more from the server, the row holds the change of each user.
  expect(goods.recordsOf()[0]).toMatchObject({ goodsnum: 5, goodsename: 'mine' })
})
