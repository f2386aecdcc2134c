/*
 * Drives row pages directly, without mounting a component, over bills from a sample server, and
 * compares the records' data before and after a visit. A page is made for one row, started, typed
 * into and left; since the mocked dialog says yes, leaving with something missing throws away what
 * was done since the page was opened. Several tests hold a request back, so that its answer
 * arrives just while a page is loading or being left. The server outlives the single test, so
 * whatever one of them disturbs or holds has to be undone before the next.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { nextTick } from 'vue'
import { login, startSignedInSession } from '@/core/session'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import product from '@/modules/product'
import sale from '@/modules/sale'
import { showConfirmDialog } from '@/ui/dialogs'
import { partOf } from '../../../tests/unit/bill-parts.ts'
import {
  addGoods,
  choose,
  editBill,
  editContract,
  fieldOf,
  firstOf,
  goodsOf,
  storedGoods,
  type,
} from '../../../tests/unit/edited-bill.ts'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import type { BillBlock } from '../model/bill-block'
import type { BillEditPage } from './bill-edit-page'
import { RowEditRouteArgs } from './row-edit-args'
import { RowEditPage } from './row-edit-page'

// With this fixed answer every question is a consent, so a test tells whether the user was asked
// by the calls of the mock, not by the outcome.
vi.mock('@/ui/dialogs', () => ({ showConfirmDialog: vi.fn(async () => 'yes') }))

const server = await connectSampleServer()
await startSignedInSession(await login('demo123', 'demo'))
// Clears the recorded calls but leaves the answer in place, so that toHaveBeenCalledOnce counts
// the questions of one test.
beforeEach(() => void vi.mocked(showConfirmDialog).mockClear())

/**
 * Makes the page without starting it, for tests that leave while it still loads. The row may be
 * undefined so that callers can pass on a lookup as it is; a missing one fails here.
 */
function pageOf({ edited }: BillEditPage, block: BillBlock, row?: RecordRowModel, isAdded = false) {
  if (!row) throw new Error('no row')
  return new RowEditPage(new RowEditRouteArgs(edited, block, row.recordId, { isAdded }))
}

async function visit(...place: Parameters<typeof pageOf>) {
  const rowPage = pageOf(...place)
  await rowPage.start()
  return rowPage
}

/**
 * Closes the page only after it has agreed to be left, in the same order for kept and discarded
 * changes.
 */
async function leave(rowPage: RowEditPage) {
  expect(await rowPage.confirmLeave()).toBe(true)
  rowPage.close()
}

/** Goods lack something then, and the user says that he discards what he has done. */
async function discard(rowPage: RowEditPage) {
  fieldOf(rowPage.row, 'goodsunit').clearInput()
  await leave(rowPage)
}

test('who discards what he has done to a row finds the contract as it was', async () => {
  const page = await editContract(server, 2981, {
    'g.goodsnum': 'g.packagenum * g.piecenum',
    'h.contractmoney': 'SUM(g.goodsnum)',
  })
  const block = goodsOf(page)
  const row = firstOf(page)
  // Copies each record's data, because typing changes them in place and a mere reference would
  // equal itself later. The head comes first, then the rows, so before[0] is the head and
  // before[1] the first row.
  const tables = () => [page.head, ...block.table.rows.values()].map(({ data }) => ({ ...data }))
  const before = tables()
  const stored = await visit(page, block, row)
  type(row, { piecenum: '1000' })
  // Makes sure that the new quantity has reached the sum in the head; otherwise finding the old
  // sum after discarding would prove nothing.
  expect(page.head.data.contractmoney).not.toBe(before[0]?.contractmoney)
  await discard(stored)
  expect(showConfirmDialog).toHaveBeenCalledOnce()
  expect([page.isModified, tables()]).toEqual([false, before])

  // The row is added and left untouched, so it has to vanish again without marking the contract as
  // changed.
  await leave(await visit(page, block, block.addRecord(), true))
  expect([page.isModified, tables()]).toEqual([false, before])

  // A row that came with all it needs stays if the user says that he is done with it.
  const { recguid: _guid, ...proposal } = before[1] ?? {}
  // An empty row goes although finishRow agrees to it, while one with the values of stored goods
  // stays. Its recguid is left out, or two rows would share one identity.
  const cases = [
    [{}, false],
    [proposal, true],
  ] as const
  for (const [values, isKept] of cases) {
    const proposed = await visit(page, block, block.addRecord(values), true)
    expect(proposed.finishRow()).toBe(true)
    await leave(proposed)
    expect(block.table.rows.has(proposed.row.recordId)).toBe(isKept)
  }
})

test('who discards what he has done to goods finds what came below them meanwhile as it came', async () => {
  const page = await editBill(sale, 2983)
  const [packing] = goodsOf(page).childBlocks
  const row = firstOf(page)
  // The page is opened before the packing is loaded, so these rows are unknown to it when it
  // starts.
  const rowPage = await visit(page, goodsOf(page), row)
  // Servers leave out what is empty.
  const result = [{ id: 77, recguid: row.data.recguid }]
  // The answer has one row without a layer. The 'inner' typed later therefore has no received
  // value to return to, and after discarding the field must not hold it.
  server.disturb('customize/data', { body: JSON.stringify({ err_code: 0, result }) })
  await packing?.load(row.data)
  server.disturb('customize/data')
  const below = packing?.table.rows.get(77)
  if (below) type(below, { layer: 'inner' })
  await discard(rowPage)
  expect([below?.data, page.isModified]).toEqual([
    expect.not.objectContaining({ layer: 'inner' }),
    false,
  ])
})

test('who discards a specification discards other products of its parts, too, whose data are still to come', async () => {
  const page = await editBill(product, 1)
  const specifications = partOf(page.bill, 'spec')
  const specification = firstOf(page, 'spec')
  const parts = partOf({ blocks: specifications.childBlocks }, 'parts')
  await parts.load(specification.data)
  const [part] = parts.table.rows.values()
  if (!part) throw new Error('no parts')
  const { partsname } = part.data
  const specificationPage = await visit(page, specifications, specification)
  const partPage = await visit(page, parts, part)
  // From here the data of product K10 are held back, so the page of the part is left before they
  // have come.
  const release = server.hold('import/data')
  await choose(part, 'goodscode', 'K10')
  await leave(partPage)
  // Text in a price is what cannot stay here, so leaving the specification discards, and with it
  // the product chosen one level below.
  type(specification, { fobprice: 'abc' })
  // Leaving begins while the data are still held, and they are released before it is awaited. The
  // late answer must not put the name of the other product into the part.
  const leaving = leave(specificationPage)
  release()
  await leaving
  await part.settle()
  expect([part.data.partsname, page.isModified]).toEqual([partsname, false])
})

// Both cases end at 60: a kept price of 5 times the other user's quantity of 12, and a kept
// quantity of 5 times his rate of 12. Had the discarded 7 survived as a quantity, the second would
// give 84.
test.each([
  ['amount', 2984, { price: '5' }, { amount: '7' }, { goodsnum: '12' }],
  ['stdnum', 2986, { goodsnum: '5' }, { goodsnum: '7' }, { unitrate: '12' }],
])(
  '%s still follows from what two users have changed after one has discarded more',
  async (name, id, kept, discarded, theirs) => {
    // Both load the bill before either saves, so the second save meets values that it has not
    // seen.
    const [mine, other] = [await editBill(sale, id), await editBill(sale, id)]
    const row = firstOf(mine)
    const first = await visit(mine, goodsOf(mine), row)
    type(row, kept)
    await leave(first)
    const second = await visit(mine, goodsOf(mine), row)
    type(row, discarded)
    await discard(second)
    type(firstOf(other), theirs)
    await other.save()
    await mine.save()
    // Looks at what the server has stored, since the page could show a right number and still send
    // another.
    const stored = (await storedGoods(id)).find((goods) => goods.id === row.recordId)
    expect(stored).toMatchObject({ [name]: 60 })
  },
)

test('a product whose data got lost has to be chosen again, in a copy, too, and also after another one was discarded', async () => {
  const page = await editBill(sale, 2987)
  const row = firstOf(page)
  const first = await visit(page, goodsOf(page), row)
  // The code is chosen but the request for its data fails, which leaves the field with a message
  // until a product is chosen again.
  server.disturb('import/data', { status: 503 })
  await choose(row, 'goodscode', 'K1001')
  await leave(first)
  await row.settle()
  server.disturb('import/data')
  expect(await page.edited.copyRow(goodsOf(page), row)).toBe(true)
  // The copy is taken to be the last row, as rows are added at the end of the map.
  const copies = [...goodsOf(page).table.rows.values()].slice(-1)
  for (const goods of [row, ...copies]) {
    const code = fieldOf(goods, 'goodscode')
    expect(code.message).toBe('common.choose_again')
    const second = await visit(page, goodsOf(page), goods)
    await choose(goods, 'goodscode', 'K1050')
    await goods.settle()
    await discard(second)
    // Discarding K1050 brings back the old code together with its message, because the data for it
    // are still lacking.
    expect([code.value, code.message]).toEqual(['K1001', 'common.choose_again'])
  }
})

/** Five cartons of twelve pieces, of which the user then says that they are five pieces. */
async function correctUnit() {
  const page = await editBill(sale)
  const row = await addGoods(page, { goodscode: 'X1', goodscname: '铲', price: '2' })
  fieldOf(row, 'stdunit').setFormFieldValue('PC')
  type(row, { goodsunit: 'CTN', unitrate: '12', goodsnum: '5' })
  await row.finish()
  const rowPage = await visit(page, goodsOf(page), row)
  // Twelve pieces to a carton made 60; in pieces the same 5 count as 5, with a rate of 1.
  type(row, { goodsunit: 'PC' })
  fieldOf(row, 'goodsunit').finishInput()
  await leave(rowPage)
  return { page, row }
}

test('a copy of goods whose unit was typed has their standard quantity', async () => {
  const { page, row } = await correctUnit()
  await page.edited.copyRow(goodsOf(page), row)
  const rows = [...goodsOf(page).table.rows.values()]
  for (const goods of rows) await goods.runBeforeSaveHooks()
  // Source and copy must both have 5. A copy that had kept the rate of the carton would come to
  // 60.
  expect(rows.map(({ data }) => data.stdnum)).toEqual([5, 5])
})

test('a typed unit counts although a later one was discarded', async () => {
  const { page, row } = await correctUnit()
  await discard(await visit(page, goodsOf(page), row))
  await row.runBeforeSaveHooks()
  expect(row.data).toMatchObject({ goodsunit: 'PC', unitrate: 1, stdnum: 5 })
})

test('the price stays when the quantity changes after another amount was discarded', async () => {
  // Each of the two formulas reads the other's result, so what the user typed last decides which
  // one runs. A discarded amount must no longer count as typed, or the quantity of 7 would change
  // the price.
  const page = await editContract(server, 2981, {
    'g.amount': 'g.goodsnum * g.price',
    'g.price': 'IIF(g.goodsnum = 0, 0, g.amount / g.goodsnum)',
  })
  const row = firstOf(page)
  const { price } = row.data
  const rowPage = await visit(page, goodsOf(page), row)
  type(row, { amount: '1000' })
  await discard(rowPage)
  type(row, { goodsnum: '7' })
  expect(row.data.price).toBe(price)
})

test.each(['g.goodscname', 'SUM(g.goodsnum)'])(
  'goods that are given up before their page has loaded leave nothing in the contract: %s',
  async (formula) => {
    // The dictionaries of the goods are still to come.
    await startSignedInSession(await login('demo123', 'demo'))
    const page = await editContract(server, 2981, { 'h.remark': formula })
    const { remark } = page.head.data
    const row = goodsOf(page).addRecord({ goodscname: 'given up' })
    const rowPage = pageOf(page, goodsOf(page), row, true)
    const release = server.hold('dictionary/list')
    // Leaving must fall into the loading itself, so the test waits until one more request has been
    // sent than before the start.
    const count = server.requests.length
    const starting = rowPage.start()
    await vi.waitFor(() => expect(server.requests.length).toBeGreaterThan(count))
    expect(rowPage.loadState).toBe('loading')
    await leave(rowPage)
    release()
    await starting
    expect([page.head.data.remark, page.isModified]).toEqual([remark, false])
  },
)

test('a new contract whose only goods were left untouched is left without a question', async () => {
  const page = await editBill(sale)
  await leave(await visit(page, goodsOf(page), goodsOf(page).addRecord(), true))
  // Gives Vue's pending watchers a turn before the state is read.
  await nextTick()
  expect(page.isModified).toBe(false)
})

test('what is being copied below new goods goes with them when they are discarded', async () => {
  const page = await editBill(sale, 2983)
  const row = goodsOf(page).addRecord()
  const rowPage = await visit(page, goodsOf(page), row, true)
  const [packing] = goodsOf(page).childBlocks
  const below = packing?.addRecord({ layer: 'inner' }, row)
  if (!packing || !below) throw new Error('no packing')
  // The executor runs at once, so release is already the real resolve when it is called; the empty
  // function only satisfies the type checker.
  let release = () => {}
  // Keeps the packing row busy, so that copyRow, which first waits for its source to finish, is
  // still under way when the goods are left.
  below.saveAfter(new Promise<void>((resolve) => (release = resolve)))
  const copying = page.edited.copyRow(packing, below, row)
  type(rowPage.row, { goodsnum: '1' })
  const leaving = leave(rowPage)
  release()
  await Promise.all([leaving, copying])
  // Neither the source nor its copy may remain, whichever of leaving and copying ends first.
  expect([packing.table.rows.size, page.isModified]).toEqual([0, false])
})

test('a customer keeps his data if goods are given up while these are still to come', async () => {
  const page = await editBill(sale)
  const release = server.hold('import/data')
  await choose(page.head, 'custname', 'Istafield')
  const rowPage = pageOf(page, goodsOf(page), goodsOf(page).addRecord(), true)
  const starting = rowPage.start()
  // Leaves without waiting for the start, while the customer's data are still held; giving up the
  // goods must not take these along.
  await leave(rowPage)
  release()
  await Promise.all([starting, page.head.settle()])
  expect(page.head.data.linkemail).toContain('@')
})

test('goods get their amount although the next ones are given up while the data of their product come', async () => {
  const page = await editBill(sale, 2983)
  const block = goodsOf(page)
  const first = await visit(page, block, firstOf(page))
  const release = server.hold('import/data')
  await choose(first.row, 'goodscode', 'K1001')
  type(first.row, { goodsnum: '7', price: '3' })
  await leave(first)
  const next = pageOf(page, block, block.addRecord(), true)
  const starting = next.start()
  await leave(next)
  release()
  await Promise.all([starting, first.row.settle()])
  // 7 times 3 is 21, worked out although other goods were given up while the product's data were
  // on their way.
  expect(first.row.data.amount).toBe(21)
  const amounts = [...block.table.rows.values()].map(({ data }) => Number(data.amount))
  // Compares loosely because sums of decimals may differ in their last digits.
  expect(page.head.data.contractmoney).toBeCloseTo(amounts.reduce((sum, amount) => sum + amount))
})

test('a total lacks deleted goods although new ones are given up while the data of a customer come', async () => {
  const page = await editContract(server, 2983, { 'h.contractmoney': 'SUM(g.goodsnum)' })
  const block = goodsOf(page)
  const release = server.hold('import/data')
  await choose(page.head, 'custname', 'Marimont')
  // Removes goods while calculation may still be waiting for the customer, so the total has to
  // catch up afterwards.
  block.removeRecords(firstOf(page).recordId)
  const next = pageOf(page, block, block.addRecord(), true)
  const starting = next.start()
  await leave(next)
  release()
  await Promise.all([starting, page.head.settle()])
  const numbers = [...block.table.rows.values()].map(({ data }) => Number(data.goodsnum))
  expect(page.head.data.contractmoney).toBe(numbers.reduce((sum, number) => sum + number))
})

test('new goods keep the pieces in their carton when another number is discarded', async () => {
  const page = await editBill(sale, 2984)
  const goods = { goodscode: 'X1', goodscname: '铲', goodsunit: 'CTN', price: '2' }
  const row = await addGoods(page, { ...goods, unitrate: '12', goodsnum: '10' })
  const again = await visit(page, goodsOf(page), row)
  type(row, { unitrate: '20' })
  await discard(again)
  await row.runBeforeSaveHooks()
  // 10 cartons of 12 make 120; the discarded 20 would have made 200.
  expect(row.data).toMatchObject({ unitrate: 12, stdnum: 120 })
})

test('goods can wait for their price until the contract has its currency', async () => {
  const page = await editBill(sale)
  const row = goodsOf(page).addRecord()
  const rowPage = await visit(page, goodsOf(page), row, true)
  await choose(rowPage.row, 'goodscode', 'K1049')
  await rowPage.row.settle()
  type(rowPage.row, { goodsnum: '12' })
  // The row counts as done although it has no price yet, and no question is asked.
  expect(rowPage.finishRow()).toBe(true)
  await leave(rowPage)
  expect(showConfirmDialog).not.toHaveBeenCalled()
  await choose(page.head, 'moneykindid', 'USD')
  await page.head.settle()
  // The price follows from the currency, so the head's data have to arrive first and the
  // calculation has to end after them.
  await page.edited.engine?.finishCalculation()
  expect(firstOf(page).data).toMatchObject({ goodsnum: 12, price: expect.any(Number) })
})

test('goods in cartons count as pieces, also if the same correction was discarded before', async () => {
  const page = await editBill(sale)
  const row = await addGoods(page)
  await choose(row, 'goodscode', 'K1001')
  await row.settle()
  type(row, { goodsunit: 'CTN', unitrate: '12', goodsnum: '5' })
  await row.finish()
  // Makes the same correction twice, from a fresh page each time: first to be discarded, then to
  // be kept.
  const correct = async () => {
    const rowPage = await visit(page, goodsOf(page), row)
    await choose(row, 'goodsunit', '个')
    return rowPage
  }
  const rowPage = await correct()
  fieldOf(row, 'price').clearInput()
  await discard(rowPage)
  // Back to 5 cartons of 12, thus 60. The second round must then still take effect and give 5
  // pieces.
  expect(row.data).toMatchObject({ goodsunit: 'CTN', unitrate: 12, stdnum: 60 })
  await leave(await correct())
  await row.runBeforeSaveHooks()
  expect(row.data).toMatchObject({ goodsunit: 'PC', unitrate: 1, stdnum: 5 })
})

test('an agreed price follows the unit although the number of the goods was taken out and that discarded', async () => {
  const page = await editBill(sale, 2984)
  const row = firstOf(page)
  const price = Number(row.data.price)
  const rowPage = await visit(page, goodsOf(page), row)
  fieldOf(row, 'goodscode').clearInput()
  await discard(rowPage)
  type(row, { goodsunit: 'CTN', unitrate: '12' })
  // A carton of twelve costs twelve times the piece; clearing and restoring the code must not cut
  // the price off from its unit.
  expect(row.data.price).toBeCloseTo(price * 12)
})
