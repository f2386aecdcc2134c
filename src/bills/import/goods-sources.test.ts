/*
 * Checks what happens to fees, discounts, files and listed numbers of a bill when the goods they
 * came with are deleted, imported again or joined by goods of another record. Each test changes
 * records on the sample server, opens a bill through the edit page and compares what is beside the
 * goods before and after. The confirm dialog is mocked, so its calls show what the user was asked,
 * and its answer decides whether leftovers go. Session, server and mocks are shared by all tests.
 * Another test checks that goods with a price of 0 keep it.
 */
import { effectScope } from 'vue'
import { beforeEach, expect, test, vi } from 'vitest'
import { textOf, type JsonMap } from '@/core/json'
import { login, startSignedInSession } from '@/core/session'
import { DetailRows } from '@/bills/block-types/rows/detail-rows'
import inspection from '@/modules/inspection'
import sale from '@/modules/sale'
import { showConfirmDialog } from '@/ui/dialogs'
import { overlay } from '@/ui/overlay'
import { pages } from '@/ui/page-stack/pages'
import { inspection as inspectionData } from '../../../sample-server/data/modules/inspection.ts'
import { purchase } from '../../../sample-server/data/modules/purchase.ts'
import { quotation } from '../../../sample-server/data/modules/quotation.ts'
import { sale as saleData } from '../../../sample-server/data/modules/sale.ts'
import { partOf } from '../../../tests/unit/bill-parts.ts'
import {
  addGoods,
  choose,
  editBill,
  firstOf,
  goodsOf,
  type,
} from '../../../tests/unit/edited-bill.ts'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import type { BillEditPage } from '../edit/bill-edit-page'

vi.mock('@/ui/dialogs', async (original) => ({
  ...(await original<object>()),
  showConfirmDialog: vi.fn(),
}))

// A page that is opened gives nothing back, unless a test sets a result for the next call.
vi.spyOn(pages, 'push').mockResolvedValue(undefined)

const server = await connectSampleServer()
await startSignedInSession(await login('demo123', 'boss'))
const asked = vi.mocked(showConfirmDialog)
const question = 'common.goods_left_over'
/** Whatever else is asked, the user means it. */
const answer = (isWanted: boolean) =>
  asked.mockImplementation(async (text) => (text === question && !isWanted ? 'no' : 'yes'))
/**
 * The details given with each question about leftovers; other questions are not counted.
 */
const told = () => asked.mock.calls.filter(([text]) => text === question).map(([, one]) => one)
// Clearing forgets the calls but not the answer, so a "no" from the test before has to be set back
// to "yes".
beforeEach(() => {
  asked.mockClear()
  answer(true)
})

/** Two quotations for one customer, each with a fee and a discount of its own. */
function makeQuotations() {
  const quotations = server.store.recordsOf(quotation)
  const [first = {}, second = {}] = [592, 593].map((id) => quotations.find(id))
  const { _custname, custname, custid, moneykindid } = first
  // Discounts add up in one currency only, so the second quotation gets the currency of the first
  // along with its customer.
  quotations.put({ ...second, _custname, custname, custid, moneykindid })
  for (const [bill, amount] of [
    [first, 460],
    [second, 480],
  ] as const) {
    const [cost] = quotations.rowsOf('cost', bill)
    // The discounts are 460 / 10 = 46 and 480 / 10 = 48, so a bill with the goods of both has 94.
    const byHand = { caldiscounttype: 3, commamt: 0, discountamt: amount / 10 }
    quotations.putRows('cost', bill, [{ ...cost, ...byHand }])
    // Rows beside goods are recognised by their guid, so each fee needs one of its own.
    const fee = { chargetype: '301', moneykind: moneykindid, amount, recguid: `fee-${amount}` }
    quotations.putRows('fee', bill, [{ ...fee, id: amount, mainid: bill.id }])
  }
}

const makeContract = () => editBill(sale, -1, { source: { importKind: 170002, ids: [592] } })
const add = (page: BillEditPage, id: number, kind = 170002) =>
  page.edited.imports.importRecords(kind, { ids: [`${id}`] })

const rowsOf = (page: BillEditPage) => {
  // The list is made within an effect scope, as there is no component here to own its effects.
  // `run` can return undefined by its type, hence the check below.
  const rows = effectScope().run(() => new DetailRows(page.edited, goodsOf(page)))
  if (!rows) throw new Error('no rows')
  return rows
}

async function deleteOneByOne(page: BillEditPage, rows: readonly JsonMap[]) {
  const { list } = rowsOf(page)
  for (const row of rows) {
    const actions = list.options.rowActions?.(row) ?? []
    await actions.find(({ title }) => title === 'common.delete')?.action?.()
  }
}

async function deleteAtOnce(page: BillEditPage, rows: readonly JsonMap[]) {
  const { list } = rowsOf(page)
  await list.refresh()
  for (const row of rows) list.selection.toggleRow(Number(row[goodsOf(page).keyField]))
  list.options.batchActions?.()[0]?.action?.()
  // The action is not awaited, so the end of the selection is taken as the sign that the rows have
  // gone.
  await vi.waitFor(() => expect(list.selection.isActive).toBe(false))
}

/** The fees, the discount and the number of files. */
const restOf = (page: BillEditPage) => [
  partOf(page.bill, 'fee')
    .recordsOf()
    .map(({ amount }) => amount),
  partOf(page.bill, 'cost').recordsOf()[0]?.discountamt,
  partOf(page.bill, 'attachment').filesOf().length,
]

test.each([
  ['one by one', deleteOneByOne],
  ['at once', deleteAtOnce],
  ['by "Clear"', (page: BillEditPage) => rowsOf(page).clearDetailRows()],
])(
  'what came with goods goes with them after one question, and comes back: %s',
  async (_, take) => {
    makeQuotations()
    const page = await makeContract()
    const before = restOf(page)
    // The fee of 460, the discount of 46 and two files have come with quotation 592.
    expect(before).toEqual([[460], 46, 2])
    await take(page, goodsOf(page).recordsOf())
    expect(goodsOf(page).recordsOf()).toEqual([])
    // The spaces and the ends of the patterns keep 46 and 460 apart. Other details may be listed
    // too, such as files.
    const details = expect.arrayContaining([
      expect.stringMatching(/ 46$/),
      expect.stringMatching(/ 460$/),
    ])
    // One entry means one question, also where rows go one by one: it is due when the last of them
    // goes.
    expect(told()).toEqual([{ details }])
    expect(restOf(page)).toEqual([[], 0, 0])

    // The remark is typed while the bill has no goods, so the import that follows could overwrite
    // it but must not.
    type(page.head, { remark: 'mine' })
    await add(page, 592)
    expect(restOf(page)).toEqual(before)
    expect(page.head.data.remark).toBe('mine')
  },
)

test('goods of one quotation leave what belongs to the other one, and what the user has changed', async () => {
  makeQuotations()
  const page = await makeContract()
  const own = goodsOf(page).recordsOf()
  await add(page, 593)
  // The sums are 46 + 48 = 94, and the second quotation adds no file to the two that are there.
  expect(restOf(page)).toEqual([[460, 480], 94, 2])
  // Goods of the second quotation stand after those of the first, so cutting off the first
  // `own.length` rows leaves just them.
  await deleteAtOnce(page, goodsOf(page).recordsOf().slice(own.length))
  expect(restOf(page)).toEqual([[460], 46, 2])
  type(firstOf(page, 'fee'), { amount: '500' })
  await deleteAtOnce(page, own)
  // The fee was changed by hand and stays, with a warning in place of its removal. The discount
  // and the files go.
  expect(restOf(page)).toEqual([[500], 0, 0])
  expect(overlay.content?.text).toBe('common.sums_to_check')
  await add(page, 592)
  // The changed fee still has its guid and counts as there, so 460 does not come beside 500. The
  // discount and the files had gone and come back.
  expect(restOf(page)).toEqual([[500], 46, 2])
})

test('goods in whose place the user has chosen others still belong to their quotation', async () => {
  makeQuotations()
  const page = await makeContract()
  await deleteAtOnce(page, goodsOf(page).recordsOf().slice(1))
  const row = firstOf(page)
  // The one row left gets another product but is still known as one of quotation 592. So the
  // discount of the second is added to 46 and does not take its place.
  await page.edited.prepareRow(goodsOf(page), row)
  await choose(row, 'goodscode', 'K1002')
  await row.settle()
  await add(page, 593)
  expect(restOf(page)).toEqual([[460, 480], 94, 2])
})

test('what the user keeps without its goods stays, also beside what another quotation brings', async () => {
  makeQuotations()
  const page = await makeContract()
  answer(false)
  await rowsOf(page).clearDetailRows()
  await addGoods(page)
  await rowsOf(page).clearDetailRows()
  // After the first "no" the quotation is settled. Clearing other goods later must not ask about
  // it again.
  expect(told()).toHaveLength(1)
  expect(restOf(page)).toEqual([[460], 46, 2])
  await add(page, 593)
  expect(restOf(page)[0]).toEqual([460, 480])
  // Whatever comes once more is there once.
  await add(page, 592)
  expect(restOf(page)[0]).toEqual([460, 480])
})

test('goods that are imported anew double nothing, and more of them bring back nothing that was deleted', async () => {
  makeQuotations()
  const page = await makeContract()
  const before = restOf(page)
  answer(false)
  // The fee, the discount and the files stay without their goods, so the import below finds them
  // there and must bring goods alone.
  await rowsOf(page).clearDetailRows()
  await add(page, 592)
  expect(restOf(page)).toEqual(before)
  // The fee is deleted while goods of the quotation are there. As some of them remain, importing
  // it again brings more goods and leaves the fee out.
  partOf(page.bill, 'fee').removeRecords(...partOf(page.bill, 'fee').table.rows.keys())
  await deleteAtOnce(page, goodsOf(page).recordsOf().slice(1))
  await add(page, 592)
  expect(restOf(page)).toEqual([[], 46, 2])
})

test('what came with goods is still known when a colleague has saved the same contract', async () => {
  makeQuotations()
  await (await makeContract()).save()
  const id = Number(server.store.recordsOf(saleData).all.at(-1)?.id)
  // Both pages open the same stored version, so the save of `theirs` makes `mine` outdated.
  const [theirs, mine] = [await editBill(sale, id), await editBill(sale, id)]
  const own = goodsOf(mine).recordsOf().length
  await add(mine, 593)
  type(theirs.head, { remark: 'theirs' })
  await theirs.save()
  // The failing save lets the test look at `mine` after it has taken over the newer version and
  // before anything of it is stored. The call without a status ends the disturbance.
  server.disturb('sale/save', { status: 500 })
  await mine.save()
  server.disturb('sale/save')
  expect(mine.head.data.remark).toBe('theirs')
  expect(restOf(mine).slice(0, 2)).toEqual([[460, 480], 94])
  // The goods of 593 are still told from the stored ones, so 94 - 48 = 46 is left.
  await deleteAtOnce(mine, goodsOf(mine).recordsOf().slice(own))
  expect(restOf(mine).slice(0, 2)).toEqual([[460], 46])
})

test('an inspection names the purchases whose goods it has, also if they come at once', async () => {
  const orders = server.store.recordsOf(purchase)
  const [first = {}, second = {}] = orders.heads.filter(({ execstatus }) => execstatus === '1')
  const { custid, custname, _custname, moneykind } = first
  // The second purchase gets the customer and the currency of the first, so that both fit into one
  // inspection.
  orders.put({ ...second, custid, custname, _custname, moneykind })
  const page = await editBill(inspection, -1, {
    source: { importKind: 240011, ids: [Number(first.id)] },
  })
  const own = goodsOf(page).recordsOf()
  await add(page, Number(second.id), 240011)
  await deleteAtOnce(page, own)
  // The number of the first purchase leaves the field with its goods, that of the second stays
  // until its own have gone.
  expect(page.head.data.stockno).toBe(second.stockno)
  await rowsOf(page).clearDetailRows()
  expect(textOf(page.head.data.stockno)).toBe('')
  // Numbers are taken out without a question, as nothing else has come beside these goods.
  expect(told()).toEqual([])
  await add(page, Number(second.id), 240011)
  expect(page.head.data.stockno).toBe(second.stockno)

  const both = await editBill(inspection)
  const idsOf = (rows: readonly JsonMap[]) => rows.map(({ id }) => textOf(id))
  const rowIds = [first, second].flatMap((one) => idsOf(orders.rowsOf('product', one)))
  // Two heads come in one import here, with the row ids of both, and their numbers are joined by a
  // comma in that order.
  await both.edited.imports.importRecords(240011, { ids: idsOf([first, second]), rowIds })
  expect(both.head.data.stockno).toBe(`${textOf(first.stockno)},${textOf(second.stockno)}`)

  // Once they are stored, nobody else knows which purchase they were from.
  await both.save()
  const stored = await editBill(
    inspection,
    Number(server.store.recordsOf(inspectionData).all.at(-1)?.id),
  )
  // One deleted row is enough for the warning, since the page opened anew cannot tell whether a
  // purchase still has goods here.
  await deleteOneByOne(stored, goodsOf(stored).recordsOf().slice(0, 1))
  expect(overlay.content?.text).toBe('common.sums_to_check')
})

/** A new contract that has only got the goods of a quotation so far. */
async function editContractWithGoods(quotationId: number) {
  const page = await editBill(sale)
  const { imports } = page.edited
  await imports.offers.load(goodsOf(page))
  // Stands for the user's choice on the page that the menu entry opens. It holds for one call,
  // after which pages give nothing back again.
  vi.mocked(pages.push).mockResolvedValueOnce({ ids: [`${quotationId}`] })
  const entries = imports.buildImportMenuItems(goodsOf(page))
  await entries.find(({ title }) => title === '仅导入报价单货品')?.action?.()
  // The value arrives in the head with the import, so waiting for it keeps the test from going on
  // too early.
  await vi.waitFor(() => expect(page.head.data.moneykindid).toBe('3'))
  return page
}

test('goods that a quotation gives away stay free, also if the customer is only chosen after them', async () => {
  const quotations = server.store.recordsOf(quotation)
  const quoted = quotations.find(595) ?? {}
  const [first, ...others] = quotations.rowsOf('product', quoted)
  // A price of 0 is a price that was agreed and must not be taken for a missing one, which a price
  // for the customer could fill.
  quotations.putRows('product', quoted, [{ ...first, price: 0, amount: 0 }, ...others])
  const page = await editContractWithGoods(595)
  // The second customer checks that a change of customer leaves the price at 0 too, not just the
  // first choice.
  for (const customer of ['Aloville', 'Istafield']) {
    await choose(page.head, 'custname', customer)
    await page.head.settle()
    // Choosing a customer can start a calculation that goes on after the head has settled. Without
    // waiting, the row might be compared too early.
    await page.edited.engine?.finishCalculation()
    expect(firstOf(page).data).toMatchObject({ price: 0, amount: 0 })
  }
})
