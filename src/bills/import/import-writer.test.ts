/*
 * Runs ImportWriter on edited bills backed by a sample server and checks what the records hold
 * once formulas have answered. Most cases go through `take`, which writes one handmade row into
 * the head or a goods row, so that each case decides which fields come and in which order. The
 * last two run a whole import instead, one from a source given on opening, one from the menu. All
 * share one server and session, set up before the first page opens.
 */
import { expect, test, vi } from 'vitest'
import type { JsonMap } from '@/core/json'
import { login, startSignedInSession } from '@/core/session'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import sale from '@/modules/sale'
import { pages } from '@/ui/page-stack/pages'
import { longQuotationId, quotation } from '../../../sample-server/data/modules/quotation.ts'
import {
  addGoods,
  editBill,
  editContract,
  firstOf,
  goodsOf,
  type,
} from '../../../tests/unit/edited-bill.ts'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import type { BillEditPage } from '../edit/bill-edit-page'
import { loadImportInterface } from './definitions'
import { ImportWriter } from './import-writer'

const server = await connectSampleServer()
await startSignedInSession(await login('demo123', 'demo'))

/** Fills the head or goods with what has come for them, in this order. */
async function take(page: BillEditPage, row: RecordRowModel, values: JsonMap) {
  const { bill, engine, rules } = page.edited
  const isHead = row === page.head
  const scheme = await loadImportInterface(170002)
  const detail = isHead ? scheme : scheme?.below[0]
  if (!detail) throw new Error('no import')
  // The writer fills fields in the order of these mappings, so the key order of `values` is what a
  // case really varies. Only targets with a single leading underscore would be moved to the front.
  const mappings = Object.keys(values).map((name) => ({
    source: name,
    target: name,
    fixed: undefined,
    exists_check: false,
    same_check: false,
  }))
  const table = isHead ? bill : goodsOf(page)
  const writer = new ImportWriter(row)
  await engine?.calculateAfterImport(async (written) => {
    const write = () => writer.write({ detail, table, mappings, rows: [values], below: [] })
    rules?.takeUpImport(write, writer.keptFields)
    // The writer lists its fields while it writes, so they can be handed to the formulas only
    // after that.
    written.push(...writer.values)
  })
  await row.settle()
  await engine?.finishCalculation()
}

// Each order must end with 5 * 12 = 60 pieces.
test.each([
  { goodsunit: 'CTN', stdunit: 'PCS', unitrate: 12, goodsnum: 5 },
  { unitrate: 12, goodsunit: 'CTN', stdunit: 'PCS', goodsnum: 5 },
  { goodsnum: 5, unitrate: 12, goodsunit: 'CTN', stdunit: 'PCS' },
])('goods keep the rate between their units, whatever comes first: %j', async (values) => {
  const page = await editBill(sale)
  const row = await addGoods(page)
  await take(page, row, values)
  expect(row.data).toMatchObject({ ...values, stdnum: 60 })
})

test('an amount that comes without a value is worked out', async () => {
  const page = await editBill(sale)
  const row = await addGoods(page)
  await take(page, row, { goodsnum: 10, price: 7, amount: null })
  expect([row.data.amount, page.head.data.contractmoney]).toEqual([70, 70])
})

// Expected are price and amount: 70 / 10 = 7 in the third case, 10 * 7 = 70 in the fourth. With
// neither given, both drop to 0.
test.each([
  [{ price: null }, [0, 0]],
  [{ goodsnum: 10, price: null }, [0, 0]],
  [{ goodsnum: 10, price: null, amount: 70 }, [7, 70]],
  [{ goodsnum: 10, price: 7, amount: null }, [7, 70]],
])('another product does not take the price of the one before: %j', async (values, expected) => {
  // Each formula feeds the other, so a leftover price or amount would bring the other back.
  const page = await editContract(server, 2981, {
    'g.amount': 'g.goodsnum * g.price',
    'g.price': 'IIF(g.goodsnum = 0, 0, g.amount / g.goodsnum)',
  })
  const row = firstOf(page)
  await page.edited.prepareRow(goodsOf(page), row)
  await take(page, row, values)
  expect([row.data.price || 0, row.data.amount]).toEqual(expected)
})

test.each([
  { moneykindid: 2, exchangerate: null, usdrate: null },
  { exchangerate: null, usdrate: null, moneykindid: 2 },
])('a currency that comes without its rates gets them: %j', async (values) => {
  const page = await editBill(sale)
  await take(page, page.head, values)
  expect(page.head.data).toMatchObject({ moneykindid: '2', exchangerate: 7.1648, usdrate: 1 })
})

test.each([null, 0])(
  'a contract from a quotation with the rate %s has that of its currency',
  async (rate) => {
    const quoted = server.store.recordsOf(quotation).find(longQuotationId)
    // This alters the shared store, so it has to happen before the bill opens and imports from it.
    if (quoted) quoted.exchangerate = rate
    const source = { importKind: 170002, ids: [longQuotationId] }
    const { head } = await editBill(sale, -1, { source })
    expect(head.data).toMatchObject({ moneykindid: '3', exchangerate: 8.2314 })
  },
)

test('goods follow what was typed in the head before they came', async () => {
  const page = await editContract(server, -1, { 'g.remark': 'h.custcontractno' })
  const { edited, head } = page
  type(head, { custcontractno: 'MY-1' })
  // Until the offers are loaded the menu has no import, and the optional calls below would
  // silently do nothing.
  await edited.imports.offers.load(edited.bill)
  // Stands in for the user's choice; empty `rowIds` mean that all rows of the record come.
  vi.spyOn(pages, 'push').mockResolvedValueOnce({ ids: ['580'], rowIds: [] })
  edited.imports.buildImportMenuItems(edited.bill)[0]?.action?.()
  await vi.waitFor(() => expect(firstOf(page).data.remark).toBe('MY-1'))
})
