/*
 * Tests what shipping bills work out for themselves: contract numbers, sums, prices, addresses in
 * the documents and invoice summaries, and when a value written by hand wins over them. The tests
 * drive real edit pages against one sample server and often change its store or forms directly to
 * set up a case. Such settings are shared, so a test puts back the forms it hides and ends a
 * disturbed route by calling disturb with the path alone. Worked-out values may arrive later,
 * hence the many waits through waitFor, settle, nextTick and finishCalculation.
 */
import { nextTick } from 'vue'
import { beforeEach, expect, test, vi } from 'vitest'
import { isJsonMap, listMaps, textOf } from '@/core/json'
import { login, startSignedInSession } from '@/core/session'
import { BillEditPage } from '@/bills/edit/bill-edit-page'
import { RowEditRouteArgs } from '@/bills/edit/row-edit-args'
import { RowEditPage } from '@/bills/edit/row-edit-page'
import { chooseSourceRows } from '@/bills/import/choose-source'
import type { BillModule } from '@/bills/model/module'
import { getOrCreateModuleModel } from '@/bills/model/module-model'
import { BillEditRouteArgs, type SourceBillSpec } from '@/bills/model/route-args'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { editorKindOf } from '@/forms/fields/editor-kind'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { showConfirmDialog } from '@/ui/dialogs'
import { overlay } from '@/ui/overlay'
import { declaration as sampleDeclaration } from '../../sample-server/data/modules/declaration.ts'
import { productOf } from '../../sample-server/data/modules/goods.ts'
import { product as sampleProduct } from '../../sample-server/data/modules/product.ts'
import { sale } from '../../sample-server/data/modules/sale.ts'
import { settlement as sampleSettlement } from '../../sample-server/data/modules/settlement.ts'
import { shipment as sampleShipment } from '../../sample-server/data/modules/shipment.ts'
import { partOf } from '../../tests/unit/bill-parts.ts'
import { connectSampleServer } from '../../tests/unit/sample-server.ts'
import declaration from './declaration'
import invoice from './invoice'
import purchase from './purchase'
import settlement from './settlement'
import shipment from './shipment'

// Questions are answered with yes unless a test queues another answer by mockResolvedValueOnce,
// which then counts for a single question.
vi.mock('@/ui/dialogs', () => ({ showConfirmDialog: vi.fn(async () => 'yes') }))
// Only the choice of source rows is replaced. It resolves to nothing until a test queues the ids
// that the user is meant to have chosen.
vi.mock('@/bills/import/choose-source', async (original) => ({
  ...(await original<object>()),
  chooseSourceRows: vi.fn(),
}))
// Whoever opens the dictionary picker gets entry 12, without any dialog; the other exports stay
// real.
vi.mock('@/dict/picker', async (original) => ({
  ...(await original<object>()),
  pickDictionaryItems: async () => [{ key: '12', value: 'a customer', filter: '' }],
}))

const server = await connectSampleServer()
await startSignedInSession(await login('demo123', 'boss'))
// The calls are forgotten between tests, but the answer yes stays. The void matters: mockClear
// returns the mock, and vitest would run a function returned from beforeEach as a cleanup, which
// would count as one more call.
beforeEach(() => void vi.mocked(showConfirmDialog).mockClear())

/**
 * Opens a bill for editing: -1 stands for a new one, and a source names the records it is made
 * from. A load error fails the test here, before it can look like a wrong value later on. The
 * returned leave mock tells whether the page was closed.
 */
async function open(module: BillModule, id = -1, source?: SourceBillSpec) {
  const leave = vi.fn()
  const args = new BillEditRouteArgs(id, undefined, source && { source })
  const page = new BillEditPage(module, args, leave)
  await page.start()
  expect(page.loadError).toBe('')
  return { page, leave }
}

/**
 * Throws when the row or the field is missing, so that a test cannot go on with undefined and
 * compare nothing.
 */
function fieldOf(row: RecordRowModel | undefined, name: string) {
  const field = row?.findFormField(name)
  if (!field) throw new Error(`no field ${name}`)
  return field
}

/**
 * Adds a row as the user would and waits until it is prepared, since the tests write to its fields
 * at once. A part that refuses the row fails the test.
 */
async function addRow({ edited }: BillEditPage, part: ReturnType<typeof partOf>, values = {}) {
  const row = part.addRecord(values)
  if (!row) throw new Error('no row')
  await edited.prepareRow(part, row)
  return row
}

async function openCard({ edited }: BillEditPage, part: ReturnType<typeof partOf>) {
  const card = part.openCard()
  if (!card) throw new Error('no card')
  await edited.prepareRow(part, card)
  return card
}

/**
 * Amounts may be text, so each goes through Number. A single row without the column turns the
 * whole sum into NaN.
 */
const sum = (rows: readonly Record<string, unknown>[], name: string) =>
  rows.reduce((total, row) => total + Number(row[name]), 0)

test('a shipment gathers the contracts of its goods, and its fees belong to them', async () => {
  // Nobody has planned to ship it yet.
  const { id } =
    server.store.recordsOf(sale).all.findLast(({ execstatus }) => execstatus === '1') ?? {}
  // Makes a new shipment from the contract found above. Its number and id must then be in the head
  // and in the first goods row.
  const { page } = await open(shipment, -1, { importKind: 300101, ids: [`${id}`] })
  const { head } = page
  const goods = partOf(page.bill, 'product')
  const number = fieldOf(head, 'salecontractno').value
  expect(number).toMatch(/^SC/)
  expect(goods.recordsOf()[0]).toMatchObject({ contractno: number, salecontractid: id })

  const fee = await addRow(page, partOf(page.bill, 'fee'), { chargetype: '301' })
  // All goods come from one contract so far, so the fee may offer just that one. Choosing the
  // option has to write the contract id along with the number.
  const [contract, ...others] = fieldOf(fee, 'contractno').options ?? []
  expect([contract?.text, others]).toEqual([number, []])
  if (contract) fieldOf(fee, 'contractno').chooseOption(contract)
  expect(fee.data).toMatchObject({ contractno: number, contractid: id })

  // A second contract is added behind the first with a comma, in the order of the goods.
  await addRow(page, goods, { contractno: 'SC-2', custcontractno: 'PO-2', salecontractid: 7 })
  await vi.waitFor(() => expect(fieldOf(head, 'salecontractno').value).toBe(`${number},SC-2`))
  // These rows have a number of the customer but no contract number of ours. So the customer list
  // grows by PO-3 and PO-4 while the sales list must stay at two entries.
  for (const custcontractno of ['PO-3', 'PO-4']) await addRow(page, goods, { custcontractno })
  await vi.waitFor(() => expect(fieldOf(head, 'custcontractno').value).toMatch(/,PO-2,PO-3,PO-4$/))
  expect(fieldOf(head, 'salecontractno').value).toBe(`${number},SC-2`)
  goods.removeRecords(...goods.table.rows.keys())
  await vi.waitFor(() => expect(textOf(fieldOf(head, 'salecontractno').value)).toBe(''))
})

test('where a company has no goods in its shipments, fees name their contract as the form says', async () => {
  // The form list belongs to the module model that other tests use, too. The goods are taken out
  // of it only while the page opens, and the former list is put back right afterwards.
  const { structure } = await getOrCreateModuleModel(shipment)
  const forms = isJsonMap(structure.sub) ? structure.sub : {}
  const { fix_form } = forms
  forms.fix_form = listMaps(fix_form).filter(({ name }) => name !== 'product')
  const { page } = await open(shipment, 3)
  forms.fix_form = fix_form
  // With no goods there is nothing to choose a contract from, so the number is typed. Typing SC-7
  // must not touch the contractid 7 that the row was added with.
  const fee = await addRow(page, partOf(page.bill, 'fee'), { contractid: 7 })
  fieldOf(fee, 'contractno').enterText('SC-7')
  expect(fee.data).toMatchObject({ contractno: 'SC-7', contractid: 7 })
})

test('contracts that a colleague has written by hand stay until the goods come from others', async () => {
  // Changes one field of the first goods row, saves, and reads the head from a page opened afresh.
  // What is compared is therefore the stored number and not what the saving page still shows.
  const saveName = async (page: BillEditPage, name: string, value: string) => {
    const [row] = partOf(page.bill, 'product').table.rows.values()
    fieldOf(row, name).enterText(value)
    await page.save()
    const { page: stored } = await open(shipment, 4)
    return fieldOf(stored.head, 'salecontractno').value
  }
  // All three pages are opened before anyone saves. The second and third thus still hold the
  // number from before the colleague wrote his own, and their saves meet a record that is newer
  // than theirs.
  const pages = [await open(shipment, 4), await open(shipment, 4), await open(shipment, 4)]
  const [theirs, mine, last] = pages.map(({ page }) => page)
  if (!theirs || !mine || !last) throw new Error('no pages')
  fieldOf(theirs.head, 'salecontractno').enterText('by phone')
  await theirs.save()
  // A new name of the goods says nothing about contracts, so the words of the colleague stay. A
  // new contract number in the goods does, and SC-2 has to show up in the stored head.
  expect(await saveName(mine, 'goodscname', 'Pan')).toBe('by phone')
  expect(await saveName(last, 'contractno', 'SC-2')).toMatch(/SC-2/)

  // Goods that are all taken out name nothing in its place.
  const { page } = await open(shipment, 4)
  const goods = partOf(page.bill, 'product')
  fieldOf(page.head, 'salecontractno').enterText('by mail')
  goods.removeRecords(...goods.table.rows.keys())
  // Gives a reaction to the removal the time to happen. Checked at once, the old value would be
  // there in either case.
  await nextTick()
  expect(fieldOf(page.head, 'salecontractno').value).toBe('by mail')
})

test('what somebody writes in place of a result stays while others save, and in a copy', async () => {
  // The same rule is tried in two places: the shipment gathers numbers in its head, the invoice in
  // its ticket card. For that reason each case brings its own way to the field.
  for (const { module, id, part, from, fieldIn } of [
    {
      module: shipment,
      id: 5,
      part: 'product',
      from: 'contractno',
      fieldIn: ({ head }: BillEditPage) => fieldOf(head, 'salecontractno'),
    },
    {
      module: invoice,
      id: 4,
      part: 'detail',
      from: 'vatinvno',
      fieldIn: ({ bill }: BillEditPage) => fieldOf(partOf(bill, 'ticket').openCard(), 'vatinvno'),
    },
  ]) {
    // Both pages load the same state, then the other user saves first. The save further down
    // therefore has to bring the two versions together without losing what was typed.
    const [{ page: theirs }, { page }] = [await open(module, id), await open(module, id)]
    fieldOf(theirs.head, 'remark').enterText('theirs')
    await theirs.save()
    const [row] = partOf(page.bill, part).table.rows.values()
    fieldOf(row, from).enterText('N-1')
    // The worked-out number has to arrive before it is written over. Otherwise the test would not
    // show that typed text replaces a result, and a late result could still follow it.
    await vi.waitFor(() => expect(fieldIn(page).value).toMatch(/N-1/))
    fieldIn(page).enterText('by phone')
    await page.save()
    expect(fieldIn((await open(module, id)).page).value).toBe('by phone')
  }
  // Nor does it give way to more of the same.
  const [{ page: theirs }, { page }] = [await open(shipment, 5), await open(shipment, 5)]
  fieldOf(theirs.head, 'remark').enterText('once more')
  await theirs.save()
  const goods = partOf(page.bill, 'product')
  // SC-2 changes the set of contracts, so it may push the typed text aside for the moment. Once
  // the row is gone the goods name the same contracts as before, and the typed text must return.
  const other = await addRow(page, goods, { contractno: 'SC-2' })
  const number = fieldOf(page.head, 'salecontractno')
  await vi.waitFor(() => expect(number.value).toMatch(/SC-2/))
  goods.removeRecords(other.recordId)
  await vi.waitFor(() => expect(number.value).toBe('by phone'))
  // Adds a double of the first row, which names no new contract. Clearing id and recguid makes it
  // a row of its own; with them it would pass for the stored one, and the count of rows below
  // checks that it was saved.
  await addRow(page, goods, { ...goods.recordsOf()[0], id: undefined, recguid: undefined })
  await page.save()
  const { page: stored } = await open(shipment, 5)
  expect(partOf(stored.bill, 'product').table.rows.size).toBe(goods.table.rows.size)
  expect(stored.head.data.salecontractno).toBe('by phone')

  // A copy gathers its numbers from the same goods, yet it has to keep the text written by hand.
  const args = new BillEditRouteArgs(5, undefined, { copy: true })
  const copy = new BillEditPage(shipment, args, vi.fn())
  await copy.start()
  expect(copy.head.data.salecontractno).toBe('by phone')
})

test('a shipment sums up its goods, also where the company hides them', async () => {
  const { structure } = await getOrCreateModuleModel(shipment)
  const forms = isJsonMap(structure.sub) ? listMaps(structure.sub.fix_form) : []
  const goods = forms.find(({ name }) => name === 'product') ?? {}
  const { edit_visible } = goods
  // Hides the goods only until the page has loaded. The formula route answers with an empty list
  // for the same stretch, so the sums must come about without formulas from the server.
  goods.edit_visible = '0'
  server.disturb('formula/get', { body: JSON.stringify({ err_code: 0, result: [] }) })
  const stored = server.store.recordsOf(sampleShipment).all.find(({ id }) => id === 3) ?? {}
  const { salecontractno } = stored
  // Changes the stored record itself, so the former number is put back as soon as the page has
  // read it.
  stored.salecontractno = 'by phone'
  const { page } = await open(shipment, 3)
  stored.salecontractno = salecontractno
  server.disturb('formula/get')
  goods.edit_visible = edit_visible
  const sums = await openCard(page, partOf(page.bill, 'bill_sum'))
  expect(Number(sums.data.tqty)).toBeGreaterThan(0)
  // Opening a bill is no edit: summing up the hidden goods may neither replace the typed number
  // nor mark the page as modified.
  expect([page.head.data.salecontractno, page.isModified]).toEqual(['by phone', false])
})

test('what goods add up to and whom documents name follows where the company hides it', async () => {
  const { structure } = await getOrCreateModuleModel(shipment)
  const forms = isJsonMap(structure.sub) ? listMaps(structure.sub.fix_form) : []
  const hidden = forms.filter(({ name }) => ['bill_sum', 'head_info'].includes(textOf(name)))
  // Both parts are hidden while the page loads and shown again straight after, for the sake of the
  // other tests. The page has to go on keeping their rows up to date although it never displays
  // them.
  for (const form of hidden) form.edit_visible = '0'
  const { page } = await open(shipment, 3)
  for (const form of hidden) form.edit_visible = '1'
  const [goods, sums, documents] = ['product', 'bill_sum', 'head_info'].map(
    (name) => [...partOf(page.bill, name).table.rows.values()][0],
  )
  const before = Number(sums?.data.tqty)
  const quantity = fieldOf(goods, 'goodsnum')
  // Five more pieces in one row must raise the total by exactly five; a total of 100, for
  // instance, has to become 105.
  quantity.enterText(`${Number(quantity.value) + 5}`)
  await vi.waitFor(() => expect(sums?.data.tqty).toBe(before + 5))
  fieldOf(page.head, 'custid').setFormFieldValue(12)
  // The documents take over the customer in the same moment, so this needs no wait.
  expect(documents?.data.custid).toBe(12)
})

test('what a copied shipment costs and weighs follows its goods', async () => {
  const page = new BillEditPage(
    shipment,
    new BillEditRouteArgs(3, undefined, { copy: true }),
    vi.fn(),
  )
  await page.start()
  const goods = partOf(page.bill, 'product')
  const [row] = goods.table.rows.values()
  // Copied into a new object, because the data of the row changes with the next edit and would
  // otherwise be compared with itself.
  const before = { ...row?.data }
  fieldOf(row, 'goodsnum').enterText(`${Number(before.goodsnum) / 2}`)
  // The amounts and weights are worked out after the entry; reading them before the calculation is
  // finished would give the former ones.
  await page.edited.engine?.finishCalculation()
  for (const name of ['amount', 'netweight', 'grossweight']) {
    expect(Number(row?.data[name])).toBeCloseTo(Number(before[name]) / 2, 1)
  }
  const [cost = {}] = partOf(page.bill, 'cost').recordsOf()
  const { productsum, contractfeesum, commamt, contractamt } = cost
  const total = sum(goods.recordsOf(), 'amount')
  expect(productsum).toBeCloseTo(total, 2)
  expect(page.head.data.fctotalmoney).toBe(productsum)
  // Commission is 3% of goods and contract fees together, and the contract amount is the remaining
  // 97%. With goods for 1000 and fees of 100 the base is 1100, which gives 33 and 1067.
  const gross = total + Number(contractfeesum)
  expect(commamt).toBeCloseTo(gross * 0.03, 1)
  expect(contractamt).toBeCloseTo(gross * 0.97, 1)
})

test('goods that are chosen from the products bring their price, in the currency of the bill', async () => {
  const [product] = server.store.recordsOf(sampleProduct).all
  // Sales prices are listed in dollars, costs in the company's own currency.
  const sellingPrice = (Number(product?.fobprice) * 7.1648) / 8.2314
  // The sales price goes through two rates, the cost price through one. A fobprice of 10 becomes
  // 10 × 7.1648 / 8.2314, about 8.704, and a costprice of 10 becomes 10 / 8.2314, about 1.215.
  for (const [module, importKind, price] of [
    [shipment, 300103, sellingPrice],
    [purchase, 210103, Number(product?.costprice) / 8.2314],
  ] as const) {
    const { page } = await open(module)
    // The currency is set before the goods are brought in, since their price is expected in the
    // currency that the bill has at that time.
    fieldOf(page.head, 'moneykind').setFormFieldValue('3')
    await page.edited.imports.runImport(importKind, `spec-${product?.productspecid}`)
    const [goods = {}] = partOf(page.bill, 'product').recordsOf()
    expect(goods).toMatchObject({ goodscname: product?.goodscname, goodsunit: product?.goodsunit })
    expect(goods.price).toBeCloseTo(price, 3)
  }
})

test('the papers of a shipment take over its goods and its contracts', async () => {
  const shipments = server.store.recordsOf(sampleShipment)
  const openGoods = server.store.leftBy([3101, 3102])
  // Looks for a shipment of which neither a declaration nor a settlement has taken anything: all
  // its goods must still be left. One without goods would pass as well, which the check for at
  // least one row further down rules out.
  const isNew = (row: Record<string, unknown>) => {
    const goods = shipments.rowsOf('product', row)
    return row.execstatus === '1' && openGoods(goods).length === goods.length
  }
  const found = shipments.all.find(isNew) ?? {}
  const id = Number(found.id)
  const [sums] = shipments.rowsOf('bill_sum', found)
  // Replaces the packing totals by one row with a count of 77. The goods would hardly add up to
  // that, so finding 77 in the new bill shows that it was taken over.
  shipments.putRows('bill_sum', found, [{ ...sums, sumkind: '0', tnum: 77 }])
  for (const [module, importKind] of [
    [declaration, 310103],
    [settlement, 310203],
  ] as const) {
    // Neither bill is saved, so the declaration uses up no goods and the settlement can be made
    // from the same shipment.
    const { page } = await open(module, -1, { importKind, ids: [`${id}`] })
    const { page: source } = await open(shipment, id)
    const goods = partOf(page.bill, 'product').recordsOf()
    expect(goods.length).toBeGreaterThan(0)
    expect(sum(goods, 'amount')).toBe(sum(partOf(source.bill, 'product').recordsOf(), 'amount'))
    expect(fieldOf(page.head, 'contractno').value).toBe(source.head.data.salecontractno)
    expect(goods[0]?.salecontractno).toBe(source.head.data.salecontractno)
    // Somebody has counted the cartons himself.
    expect(partOf(page.bill, 'bill_sum').recordsOf()).toMatchObject([{ tnum: 77 }])
    // The company ships for nobody else.
    expect(fieldOf(page.head, 'wtcustname').is_visible).toBe(false)
  }
})

test.each([
  ['pieces take its unit', { goodsunit: 'PC' }, 'SET', 25],
  ['cartons stay', { goodsunit: 'CTN', unitrate: 12 }, 'CTN', 300],
  ['cartons of which nobody has said what is in them do, too', { goodsunit: 'CTN' }, 'CTN', 25],
])('where another customs code is chosen, %s', async (_, counted, goodsunit, stdnum) => {
  const extra = { hsno: '8211910000', hsname: '刀具', hsunit: 'SET' }
  for (const module of [declaration, invoice]) {
    const { page } = await open(module)
    const row = await addRow(page, partOf(page.bill, 'product'), { goodsunit: 'PC', stdunit: 'PC' })
    // The quantity goes in first, then what the case adds. So 25 pieces stay 25 in the standard
    // unit, 25 cartons of 12 make 300, and 25 cartons without a rate count as 25.
    for (const [name, value] of Object.entries({ goodsnum: 25, ...counted })) {
      fieldOf(row, name).enterText(`${value}`)
    }
    const code = fieldOf(row, 'hscode')
    // The choice brings the name and the unit of the code along in extra. The unit SET replaces
    // PC, but cartons describe the packing and must remain.
    code.applyDictionarySelection([{ key: '1', value: extra.hsno, filter: '', extra }])
    expect(row.data).toMatchObject({ billgoodsname: '刀具', goodsunit, stdnum })
    // Without a code the unit that came from it goes, too. CTN was never taken from the code and
    // therefore stays.
    code.clearInput()
    expect(row.data.goodsunit).toBe(goodsunit === 'CTN' ? 'CTN' : undefined)
  }
})

test('a second shipment of the same customer comes into a declaration without a question', async () => {
  const shipments = server.store.recordsOf(sampleShipment)
  const openGoods = server.store.leftBy([3101])
  const [first = {}, second = {}] = shipments.all.filter(
    (row) => row.execstatus === '1' && openGoods(shipments.rowsOf('product', row)).length,
  )
  const { custid, custname, _custname, moneykind } = first
  // The second shipment gets the customer and the currency of the first. With either of them
  // different, a question could be justified, and the test wants none.
  shipments.put({ ...second, custid, custname, _custname, moneykind })
  const { page } = await open(declaration, -1, { importKind: 310103, ids: [`${first.id}`] })
  const [totals] = partOf(page.bill, 'bill_sum').recordsOf()
  const before = Number(totals?.tqty)
  await page.edited.imports.importRecords(310103, { ids: [`${second.id}`] })
  await vi.waitFor(() => expect(Number(totals?.tqty)).toBeGreaterThan(before))
  expect(showConfirmDialog).not.toHaveBeenCalled()

  // It is for the contracts of both now, until the goods of one are gone again.
  const goods = partOf(page.bill, 'product')
  const rows = [...goods.table.rows.values()]
  // The set keeps each number once, in the order in which the goods first name it. The head must
  // list them in just that order, and join puts commas between them by default.
  const numbers = [...new Set(rows.map(({ data }) => data.salecontractno))]
  expect(numbers).toHaveLength(2)
  expect(page.head.data.contractno).toBe(numbers.join())
  // Takes out all rows of the first contract at once; only then may its number leave the head.
  const wrong = rows.filter(({ data }) => data.salecontractno === numbers[0])
  goods.removeRecords(...wrong.map(({ recordId }) => recordId))
  await vi.waitFor(() => expect(page.head.data.contractno).toBe(numbers[1]))
})

test.each([
  { what: 'a whole shipment', typed: 999 },
  { what: 'one with others', isSecond: true },
  { what: 'a part of one', rows: 1 },
])('packing totals written by hand hold for $what', async ({ isSecond, rows, typed }) => {
  const shipments = server.store.recordsOf(sampleShipment)
  const openGoods = server.store.leftBy([3101])
  // Asks for more than one open row, so that taking a single row really is a part of the shipment.
  const [first = {}, second = {}] = shipments.all.filter(
    (row) => row.execstatus === '1' && openGoods(shipments.rowsOf('product', row)).length > 1,
  )
  const { custid, custname, _custname, moneykind } = first
  shipments.put({ ...second, custid, custname, _custname, moneykind })
  const [sums] = shipments.rowsOf('bill_sum', second)
  // The total of 999 is written in by hand. It may go over into the declaration only where the
  // whole shipment comes in alone; in the other two cases the total has to equal the sum of the
  // goods.
  shipments.putRows('bill_sum', second, [{ ...sums, sumkind: '0', tqty: 999 }])
  // Without a number of rows the slice ends at 0 and the list is empty, which asks for the whole
  // shipment. With rows set to 1 it holds the id of the first row alone.
  const rowIds = shipments
    .rowsOf('product', second)
    .map(({ id }) => textOf(id))
    .slice(0, rows ?? 0)
  // Only the second case starts from another shipment. In the others this is undefined, and the
  // declaration opens empty.
  const others = isSecond && { importKind: 310103, ids: [`${first.id}`] }
  const { page } = await open(declaration, -1, others || undefined)
  await page.edited.imports.importRecords(310103, { ids: [`${second.id}`], rowIds })
  await nextTick()
  const goods = partOf(page.bill, 'product').recordsOf()
  const [totals] = partOf(page.bill, 'bill_sum').recordsOf()
  expect(Number(totals?.tqty)).toBe(typed ?? sum(goods, 'goodsnum'))
})

test.each([
  { name: 'with goods', id: 5, isEmpty: false },
  { name: 'without', id: 6, isEmpty: true },
])(
  'a settlement $name to which two users add shipments names the contracts of all',
  async (bill) => {
    const { id, isEmpty } = bill
    const shipments = server.store.recordsOf(sampleShipment)
    const openGoods = server.store.leftBy([3102])
    const [one, other] = shipments.all.filter(
      (row) => row.execstatus === '1' && openGoods(shipments.rowsOf('product', row)).length,
    )
    // Empties the stored goods and both contract lists, so that the two users begin with a
    // settlement that names no contract.
    if (isEmpty) {
      const settlements = server.store.recordsOf(sampleSettlement)
      const record = settlements.find(id) ?? {}
      settlements.putRows('product', record, [])
      settlements.put({ ...record, contractno: '', custcontractno: '' })
    }
    // Both open the settlement before either saves, so neither page knows of the shipment that the
    // other one adds. The second save must keep both.
    const [{ page: theirs }, { page: mine }] = [
      await open(settlement, id),
      await open(settlement, id),
    ]
    await theirs.edited.imports.importRecords(310203, { ids: [textOf(one?.id)] })
    await mine.edited.imports.importRecords(310203, { ids: [textOf(other?.id)] })
    for (const page of [theirs, mine]) await page.save()
    const { page } = await open(settlement, id)
    const goods = partOf(page.bill, 'product').recordsOf()
    const numbers = new Set(goods.map(({ salecontractno }) => salecontractno))
    // Each user brings one contract. The emptied settlement ends up with these two, the filled one
    // has three with the contract it already had.
    expect(numbers.size).toBe(isEmpty ? 2 : 3)
    expect(textOf(page.head.data.contractno).split(',')).toEqual([...numbers])
  },
)

test('contracts that have come into a stored settlement with goods go with them', async () => {
  const { page } = await open(settlement, 7)
  const goods = partOf(page.bill, 'product')
  goods.removeRecords(...goods.table.rows.keys())
  // The settlement is stored without goods first. Opened again, it gets its contract from the
  // import alone, and the number must be seen as a result of the goods, not as something written
  // by hand.
  await page.save()
  const shipments = server.store.recordsOf(sampleShipment)
  const openGoods = server.store.leftBy([3102])
  const source = shipments.all.find(
    (row) => row.execstatus === '1' && openGoods(shipments.rowsOf('product', row)).length,
  )
  const { page: stored } = await open(settlement, 7)
  await stored.edited.imports.importRecords(310203, { ids: [textOf(source?.id)] })
  await vi.waitFor(() => expect(stored.head.data.contractno).toBe(source?.salecontractno))
  const wrong = partOf(stored.bill, 'product')
  wrong.removeRecords(...wrong.table.rows.keys())
  // With the last goods of the contract its number has to leave the head as well.
  await vi.waitFor(() => expect(textOf(stored.head.data.contractno)).toBe(''))
})

test('who takes a contract out of a stored settlement is told which sums may still hold for it', async () => {
  const settlements = server.store.recordsOf(sampleSettlement)
  const bill = settlements.heads.find((one) => settlements.rowsOf('product', one).length > 2) ?? {}
  const goods = settlements.rowsOf('product', bill)
  // The first row alone belongs to SC-1, all the others to SC-2. With more than two rows, taking
  // out the second leaves SC-2 in the bill, while taking out the first removes SC-1 altogether.
  const ofTwo = goods.map((row, index) => ({ ...row, salecontractno: index ? 'SC-2' : 'SC-1' }))
  settlements.putRows('product', bill, ofTwo)
  const [cost] = settlements.rowsOf('cost', bill)
  // A discount of 30 is entered in the costs, an amount that was agreed for the goods as they were
  // and does not shrink with them.
  settlements.putRows('cost', bill, [{ ...cost, caldiscounttype: 3, discountamt: 30, commamt: 0 }])
  const { page } = await open(settlement, Number(bill.id))
  const part = partOf(page.bill, 'product')
  // Clears what earlier steps may have left on the overlay, since the test reads from it whether a
  // message has come.
  overlay.hide()
  const [first = 0, second = 0] = part.table.rows.keys()
  part.removeRecords(second)
  await nextTick()
  expect(overlay.content).toBeUndefined()
  // This was the only row of SC-1. The contract has left the bill with it, so now the user must be
  // told.
  part.removeRecords(first)
  await nextTick()
  expect(overlay.content?.text).toBe('common.sums_to_check')
})

test('what the user writes in a settlement stays while one shipment after the other comes in', async () => {
  const shipments = server.store.recordsOf(sampleShipment)
  const openGoods = server.store.leftBy([3102])
  // All shipments have the same moneykind, so that no change of currency gives a reason to set the
  // rate anew.
  const isOpen = (row: Record<string, unknown>) =>
    row.execstatus === '1' &&
    row.moneykind === '2' &&
    !!openGoods(shipments.rowsOf('product', row)).length
  const ids = shipments.all.filter(isOpen).map((row) => textOf(row.id))
  const { page } = await open(settlement)
  await page.edited.imports.offers.load(page.bill)
  const importNext = async () => {
    const count = partOf(page.bill, 'product').table.rows.size
    // Cuts the next id off the list, so each call brings in another shipment. The menu action gets
    // it from the mocked choice.
    vi.mocked(chooseSourceRows).mockResolvedValueOnce({ ids: ids.splice(0, 1) })
    page.edited.imports.buildImportMenuItems(page.bill)[0]?.action?.()
    // The menu action gives no promise to wait for here, so the growing number of goods tells that
    // the import has arrived. The calculation is awaited after it, as it might still write to the
    // head.
    await vi.waitFor(() =>
      expect(partOf(page.bill, 'product').table.rows.size).toBeGreaterThan(count),
    )
    await page.edited.engine?.finishCalculation()
  }
  // The first shipment fills the empty head. Only then does the user type his rate and remark, and
  // two more imports have to leave them alone.
  await importNext()
  const own = { exchangerate: 7, remark: 'mine' }
  fieldOf(page.head, 'exchangerate').enterText('7')
  fieldOf(page.head, 'remark').enterText('mine')
  await importNext()
  await importNext()
  expect(page.head.data).toMatchObject(own)
})

test('a stored shipment of two contracts names both when more goods of one come', async () => {
  const contracts = server.store.recordsOf(sale)
  const isOpen = (row: Record<string, unknown>) =>
    row.execstatus === '1' &&
    server.store.leftBy([3000, 3001])(contracts.rowsOf('product', row)).length > 0
  const { id, contractno } = contracts.all.findLast(isOpen) ?? {}
  const shipments = server.store.recordsOf(sampleShipment)
  const stored = shipments.find(6) ?? {}
  const [row] = shipments.rowsOf('product', stored)
  const salecontractno = `${textOf(contractno)},SC-2`
  shipments.put({ ...stored, salecontractno })
  // Splits the stored goods between two contracts. The second row needs an id and a recguid of its
  // own, or it would be the same row twice.
  shipments.putRows('product', stored, [
    { ...row, contractno },
    { ...row, id: 6999, recguid: 'other', contractno: 'SC-2' },
  ])
  const { page } = await open(shipment, 6)
  await page.edited.imports.importRecords(300101, { ids: [textOf(id)] })
  expect(partOf(page.bill, 'product').table.rows.size).toBeGreaterThan(2)
  // The import brings more goods of the first contract. Its number is in the list already, so the
  // list must neither grow nor change its order.
  expect(page.head.data.salecontractno).toBe(salecontractno)
})

/**
 * Chooses an entry as the picker would, but does not wait for the address that is looked up. This
 * lets a test make two choices in a row or choose without a connection; settle waits for the
 * answers.
 */
const pickSender = (documents: RecordRowModel, name: string, key: unknown) =>
  fieldOf(documents, name).applyDictionarySelection([
    { key: textOf(key), value: `entry ${textOf(key)}`, filter: '' },
  ])

test('shipping documents name whom one chooses', async () => {
  const { page } = await open(declaration, 4)
  const documents = await openCard(page, partOf(page.bill, 'head_info'))
  const enter = async (name: string, value: string) => {
    fieldOf(documents, name).enterValue(value)
    await documents.settle()
    return documents.data
  }
  const { custid, custname } = page.head.data
  expect(editorKindOf(fieldOf(documents, 'tidanheadpeople'))).toBe('text')
  // Kind 4 writes the consignee in three lines, with the name of the customer in the first.
  const consignee = textOf((await enter('tidanheadpeoplekind', '4')).tidanheadpeople)
  expect(consignee.split('\n')).toEqual([
    `TO ORDER OF ${textOf(custname)}`,
    expect.any(String),
    expect.any(String),
  ])
  // Kinds 5 and 7 both repeat the consignee as the notified party, and kind 6 leaves that party
  // empty.
  expect(await enter('tidannotifierkind', '5')).toMatchObject({ tidannotifier: consignee })
  expect(await enter('tidannotifierkind', '7')).toMatchObject({ tidannotifier: consignee })
  expect(textOf((await enter('tidannotifierkind', '6')).tidannotifier)).toBe('')

  const pick = (name: string, key: unknown) => pickSender(documents, name, key)
  // Of two choices the last one counts, whichever answer comes first.
  pick('custheadkind', 12)
  // Follows without waiting, so both lookups are under way together.
  pick('custheadkind', custid)
  await documents.settle()
  expect(documents.data.senderhead).toContain(custname)
  expect(fieldOf(documents, 'senderheadkind').text).toBe('')
  // Customer and company exclude each other as sender. Here the company is picked last, so the
  // customer must vanish from the text and from his own field.
  pick('custheadkind', 12)
  pick('senderheadkind', 1)
  await documents.settle()
  expect(documents.data.senderhead).toContain('Co')
  expect(documents.data.senderhead).not.toContain(custname)
  expect(fieldOf(documents, 'custheadkind').text).toBe('')
  const company = fieldOf(documents, 'senderheadkind')
  expect(company.text).not.toBe('')
  // Other programs write that for none.
  company.setFieldValue('-1')
  expect(company.text).toBe('')
})

test('the user waits for the address of whoever gets the documents', async () => {
  const { page } = await open(declaration, 4)
  const documents = await openCard(page, partOf(page.bill, 'head_info'))
  const receiver = fieldOf(documents, 'factgeterhead')
  overlay.hide()
  // Holds the answer back for 300 ms. A quick answer could take the loading message away before
  // the test has seen it.
  server.disturb('customer/child', { delay: 300 })
  // Not awaited yet, because the message must be seen while the address is still on its way.
  const writing = receiver.sideAction?.run()
  await vi.waitFor(() => expect(overlay.content?.text).toBe('common.loading'))
  await writing
  server.disturb('customer/child')
  expect(receiver.text.split('\n')).toHaveLength(3)
  expect(overlay.content).toBeUndefined()
})

test('shipping documents follow the customer of the bill, but for what is typed by hand', async () => {
  const { page } = await open(declaration)
  const documents = await openCard(page, partOf(page.bill, 'head_info'))
  const [final, address] = ['finalcustid', 'finalcustaddr'].map((name) => fieldOf(documents, name))
  // Changes the customer in the head and waits for the documents. The customer must then be
  // offered as the first option for the final customer, without being chosen.
  const chooseCustomer = async (id: number) => {
    fieldOf(page.head, 'custid').setFormFieldValue(id)
    await documents.settle()
    expect(documents.data.custid).toBe(id)
    expect(final?.options?.[0]?.key).toBe(`${id}`)
  }
  expect([final?.text, address?.text]).toEqual(['', ''])
  await chooseCustomer(12)
  const first = address?.text
  expect(first).not.toBe('')
  await chooseCustomer(13)
  expect(address?.text).not.toBe(first)
  // From here on the address counts as typed. Going back to customer 12 would otherwise bring his
  // address back.
  address?.enterText('Rotterdam')
  await chooseCustomer(12)
  expect([final?.text, address?.text]).toEqual(['', 'Rotterdam'])
  fieldOf(documents, 'tidanheadpeoplekind').enterValue(6)
  await documents.settle()
  // The consignee of kind 6 names the customer who is offered at that moment, so the same check
  // holds for 12 and for 13.
  const expectConsignee = () =>
    expect(documents.data.tidanheadpeople).toContain(`TO ${textOf(final?.options?.[0]?.text)}`)
  expectConsignee()
  await chooseCustomer(13)
  expectConsignee()
  // Once the consignee is typed over, the kind no longer decides what it says, and the next
  // customer changes nothing in it.
  fieldOf(documents, 'tidanheadpeople').enterText('TO THE PORT')
  await chooseCustomer(12)
  expect(documents.data.tidanheadpeople).toBe('TO THE PORT')
})

test('shipping documents are not saved for the former customer after a moment without a connection', async () => {
  const { page } = await open(declaration, 4)
  const documents = await openCard(page, partOf(page.bill, 'head_info'))
  fieldOf(documents, 'tidanheadpeoplekind').enterValue(6)
  await documents.settle()
  const former = textOf(documents.data.tidanheadpeople)
  pickSender(documents, 'senderheadkind', 1)
  await documents.settle()
  expect(documents.data.senderhead).not.toBe('')
  // From here the address of the new customer cannot be fetched. The text for the former one stays
  // for now, but it must not end up in the stored record.
  server.disturb('customer/child', { status: 503 })
  fieldOf(page.head, 'custid').setFormFieldValue(12)
  await documents.settle()
  expect(documents.data.tidanheadpeople).toBe(former)
  // Both choices are made while the connection is down. They can only be remembered, and the
  // sender is emptied so that the former one does not stand beside the new choice.
  fieldOf(documents, 'tidanheadpeoplekind').enterValue(4)
  pickSender(documents, 'custheadkind', 12)
  await documents.settle()
  server.disturb('customer/child')
  expect(fieldOf(documents, 'senderhead').text).toBe('')
  // The connection is back, so saving has to make up for the failed lookups first. The stored
  // consignee must then name the same customer as the sender.
  await page.save()
  const { page: stored } = await open(declaration, 4)
  const [papers] = partOf(stored.bill, 'head_info').recordsOf()
  const customer = textOf(papers?.senderhead)
  expect(customer).not.toBe('')
  expect(papers).toMatchObject({ custid: 12, tidanheadpeople: `TO ORDER OF ${customer}` })
})

test('shipping documents are copied and edited also by those who may not ask for the customer', async () => {
  const refusal = JSON.stringify({ err_code: 3, err_msg: '没有权限', result: null })
  // The server answers, but with a refusal in place of the addresses. Neither the copy nor its
  // card may fail because of that, and the customer must be the one of the head.
  server.disturb('customer/child', { body: refusal })
  const args = new BillEditRouteArgs(4, undefined, { copy: true })
  const copy = new BillEditPage(declaration, args, vi.fn())
  await copy.start()
  const documents = await openCard(copy, partOf(copy.bill, 'head_info'))
  server.disturb('customer/child')
  expect(documents.data.custid).toBe(copy.head.data.custid)
})

test('a final address that was left out stays out of a copy', async () => {
  const args = new BillEditRouteArgs(5, undefined, { copy: true })
  const copy = new BillEditPage(declaration, args, vi.fn())
  // Opening a copy looks up what the documents say of the customer. An address that is empty in
  // the stored bill must not be filled in by that.
  await copy.start()
  const documents = await openCard(copy, partOf(copy.bill, 'head_info'))
  expect(textOf(documents.data.finalcustaddr)).toBe('')
})

test('what is typed into shipping documents without a connection stays when there is one again', async () => {
  const { page } = await open(declaration, 4)
  const documents = await openCard(page, partOf(page.bill, 'head_info'))
  const typed = {
    senderhead: 'OUR OFFICE',
    tidanheadpeople: 'TO THE PORT',
    finalcustaddr: 'Rotterdam',
  }
  // All four choices below start a lookup that fails, and so leave something to be made up for
  // later.
  server.disturb('customer/child', { status: 503 })
  fieldOf(page.head, 'custid').setFormFieldValue(13)
  pickSender(documents, 'custheadkind', 14)
  fieldOf(documents, 'tidanheadpeoplekind').enterValue(6)
  fieldOf(documents, 'finalcustid').enterValue(13)
  await documents.settle()
  for (const [name, text] of Object.entries(typed)) fieldOf(documents, name).enterText(text)
  server.disturb('customer/child')
  // Finishing tries the lookups again now that they can succeed. The new customer is kept, but the
  // three typed texts must win over the answers that come late.
  await documents.finish()
  expect(documents.data).toMatchObject({ custid: 13, ...typed })
})

test('shipping documents follow their customer also after a save that was refused', async () => {
  const [{ page }, { page: theirs }] = [await open(declaration, 4), await open(declaration, 4)]
  const openDocuments = () => openCard(page, partOf(page.bill, 'head_info'))
  const documents = await openDocuments()
  fieldOf(documents, 'tidanheadpeoplekind').enterValue(6)
  fieldOf(page.head, 'custid').setFormFieldValue(13)
  // The other user saves first, so the save of this page has to take in his change. The server
  // then refuses it, which leaves the page open with the two versions already brought together.
  fieldOf(theirs.head, 'remark').enterText('theirs')
  await theirs.save()
  server.disturb('declaration/save', { status: 500 })
  await page.save()
  server.disturb('declaration/save')
  // The card is fetched again, as the page may hold new rows after that save. It must have kept
  // its former text and still follow the next customer.
  const newer = await openDocuments()
  const former = textOf(newer.data.tidanheadpeople)
  fieldOf(page.head, 'custid').setFormFieldValue(14)
  await newer.settle()
  expect([page.head.data.remark, former]).toEqual(['theirs', documents.data.tidanheadpeople])
  expect(newer.data.tidanheadpeople).toMatch(/^TO ./)
  expect(newer.data.tidanheadpeople).not.toBe(former)
})

test('goods that are added and left as they are change no document', async () => {
  const { page } = await open(shipment)
  fieldOf(page.head, 'custid').setFormFieldValue(12)
  const documents = await openCard(page, partOf(page.bill, 'head_info'))
  await documents.settle()
  fieldOf(documents, 'finalcustid').setFieldValue(13)
  const goods = partOf(page.bill, 'product')
  // The new row is opened on a page of its own and left untouched. Leaving must succeed and drop
  // the row, so that no goods remain.
  const added = goods.addRecord()
  const rowId = added?.recordId ?? 0
  const rowPage = new RowEditPage(
    new RowEditRouteArgs(page.edited, goods, rowId, { isAdded: true }),
  )
  await rowPage.start()
  // A copy of the values, since the data would otherwise change along with what it is compared
  // with.
  const before = { ...documents.data }
  expect(await rowPage.confirmLeave()).toBe(true)
  await documents.settle()
  expect([documents.data, goods.table.rows.size]).toEqual([before, 0])
})

test('what an import brings into shipping documents that are open already stays', async () => {
  const { page } = await open(declaration)
  const documents = await openCard(page, partOf(page.bill, 'head_info'))
  // Everything written inside this callback counts as imported. Outside it, the customer and the
  // kinds would each set off a lookup and write over the texts that the import has brought.
  page.edited.rules?.takeUpImport(() => {
    fieldOf(page.head, 'custid').setFormFieldValue(12)
    fieldOf(documents, 'tidanheadpeople').setFormFieldValue('TO ORDER OF SOMEBODY')
    fieldOf(documents, 'tidanheadpeoplekind').setFormFieldValue(3)
    fieldOf(documents, 'senderheadkind').setFormFieldValue(1)
    fieldOf(documents, 'custheadkind').setFormFieldValue('')
    fieldOf(documents, 'senderhead').setFormFieldValue('Sender')
  })
  await documents.settle()
  expect(documents.data).toMatchObject({
    tidanheadpeople: 'TO ORDER OF SOMEBODY',
    senderhead: 'Sender',
    senderheadkind: '1',
  })
})

test('one card sums up which invoices have come in for a notice', async () => {
  // It waits for two, and both are there.
  const { page, leave } = await open(invoice, 4)
  const [arrivals, ticket] = [partOf(page.bill, 'detail'), partOf(page.bill, 'ticket')]
  const [first, second] = [...arrivals.table.rows.values()]
  if (!first || !second) throw new Error('no arrivals')
  expect(page.isModified).toBe(false)

  // One arrival is left, so the card must name its invoice number alone.
  arrivals.removeRecords(second.recordId)
  const summary = () => ticket.openCard()?.data
  await vi.waitFor(() => expect(summary()?.vatinvno).toBe(first.data.vatinvno))
  const added = await addRow(page, arrivals)
  // The new arrival is offered the money that is still missing. If a notice of 1000 has 600 and
  // 400 and the 400 is removed, the new row starts with 400 again.
  expect(added.data.vatmoney).toBe(second.data.vatmoney)
  fieldOf(added, 'vatinvno').enterText('X9')
  fieldOf(added, 'receivedate').enterValue('2030-01-02')
  // The card joins the numbers with a slash, adds the money up to the whole notice again and takes
  // the date of the new arrival.
  await vi.waitFor(() =>
    expect(summary()).toMatchObject({
      vatinvno: `${textOf(first.data.vatinvno)}/X9`,
      vatmoney: page.head.data.noticemoney,
      receivedate: '2030-01-02',
    }),
  )
  await page.save()
  expect([overlay.snackBar, leave.mock.calls.length]).toEqual(['', 1])
  const body = server.requests.findLast(({ path }) => path === 'invoice/save')?.body
  // The removed arrival is sent with edit_mode 3 and its ids, the added one with edit_mode 1. The
  // ticket carries a log entry of the change.
  expect(isJsonMap(body) && body.data).toMatchObject({
    detail: {
      data: [
        { edit_mode: 3, fields: { detailid: second.recordId, NoticeID: 4 } },
        { edit_mode: 1 },
      ],
    },
    ticket: { data: [{ log_info: expect.stringMatching(/^APP编辑module\.invoice /) }] },
  })
})

test('of many numbers a bill keeps those that it has room for', async () => {
  // Each number has 208 characters: 8 in front and 200 letters. Two with a comma make 417 and fit,
  // a third would make it 626, so it is left out as a whole and not cut.
  const numbers = ['A', 'B', 'C'].map((letter) => `PO-2026-${letter.repeat(200)}`)
  const fitting = numbers.slice(0, 2).join(',')
  const shipments = server.store.recordsOf(sampleShipment)
  const [shipped] = shipments.all.filter(({ execstatus }) => execstatus === '1')
  const { page } = await open(shipment, Number(shipped?.id))
  const goods = partOf(page.bill, 'product')
  goods.removeRecords(...goods.table.rows.keys())
  for (const number of numbers) {
    await addRow(page, goods, { contractno: number, custcontractno: number })
  }
  for (const name of ['custcontractno', 'salecontractno']) {
    await vi.waitFor(() => expect(fieldOf(page.head, name).value).toBe(fitting))
  }

  // Here the overlong list comes from the stored shipment itself. The settlement must shorten it
  // in the same way when it takes it over.
  shipments.put({ ...shipped, salecontractno: numbers.join(',') })
  const settled = await open(settlement, -1, { importKind: 310203, ids: [`${shipped?.id}`] })
  expect(fieldOf(settled.page.head, 'contractno').value).toBe(fitting)

  const { page: notice } = await open(invoice, 4)
  // Each number has 20 digits, so with its slash it takes 21 characters. Eight of the new ones
  // need 168 of the 200, and what was there before takes up part of the rest.
  for (let index = 0; index < 10; index += 1) {
    await addRow(notice, partOf(notice.bill, 'detail'), { vatinvno: `2633000000000000000${index}` })
  }
  const summary = () => textOf(partOf(notice.bill, 'ticket').openCard()?.data.vatinvno)
  await vi.waitFor(() => expect(summary()).toMatch(/(\/2633\d{16}){8}$/))
  expect(summary().length).toBeLessThanOrEqual(200)
})

test('a notice asks before somebody else than the contracted factory invoices', async () => {
  const { page, leave } = await open(invoice, 5)
  fieldOf(page.head, 'signfactoryname').enterText('Other Works')
  // The refusal counts for the first save only, which must leave the page open. The second save
  // asks again, gets the usual yes and closes the page.
  vi.mocked(showConfirmDialog).mockResolvedValueOnce('no')
  await page.save()
  expect(leave).not.toHaveBeenCalled()
  await page.save()
  expect(showConfirmDialog).toHaveBeenCalledTimes(2)
  expect(leave).toHaveBeenCalledOnce()

  const { page: other } = await open(invoice, 5)
  // An empty name stands for no other factory, so no third question may come.
  fieldOf(other.head, 'signfactoryname').enterText('')
  await other.save()
  expect(showConfirmDialog).toHaveBeenCalledTimes(2)
})

test('a notice takes goods of another factory only after a question, and at their price whatever rate was typed', async () => {
  const declarations = server.store.recordsOf(sampleDeclaration)
  const leftOf = server.store.leftBy([3103])
  // Collects declarations whose remaining goods all come from a single factory. The set drops
  // repeated factories, so any entry in others means a mixed bill, which is passed over.
  const found = declarations.heads.flatMap((bill) => {
    const goods = leftOf(declarations.rowsOf('product', bill))
    const [factory, ...others] = new Set(goods.map((row) => productOf(row)?.supplierId))
    return bill.execstatus === '1' && factory && !others.length
      ? [{ id: `${bill.id}`, factory }]
      : []
  })
  const [first] = found
  const other = found.find(({ factory }) => factory !== first?.factory)
  const { page } = await open(invoice)
  // Typed before any goods are there; their prices must still come out above zero.
  fieldOf(page.head, 'exchangerate').enterText('1.05')
  const bring = (id = '') => page.edited.imports.importRecords(310301, { ids: [id] })
  await bring(first?.id)
  const goods = partOf(page.bill, 'product').recordsOf()
  expect(goods.map(({ price }) => Number(price) > 0)).toEqual(goods.map(() => true))
  expect(showConfirmDialog).not.toHaveBeenCalled()
  // The second declaration is of another factory. The user declines this once, and the number of
  // goods must stay as it was.
  vi.mocked(showConfirmDialog).mockResolvedValueOnce('no')
  await bring(other?.id)
  expect(showConfirmDialog).toHaveBeenCalledOnce()
  expect(partOf(page.bill, 'product').recordsOf()).toHaveLength(goods.length)
})

test('an invoice is made out to one of the companies, with a bank of its', async () => {
  const { page } = await open(invoice, 5)
  const companies = await dictionaryCache().loadDictionary('DictCompanyEx')
  // Marks the companies as not fully loaded, so that opening the card has to fetch them again. The
  // test goes on only when they are complete.
  if (companies) companies.isFull = false
  const issuer = await openCard(page, partOf(page.bill, 'head_info'))
  await vi.waitFor(() => expect(companies?.isFull).toBe(true))
  // The connection can be gone when one chooses.
  server.disturb('dictionary/get-full', { status: 503 })
  fieldOf(issuer, 'companyid').setFormFieldValue('1')
  await vi.waitFor(() => expect(issuer.data.taxcode).toMatch(/^9133/))
  server.disturb('dictionary/get-full')
  fieldOf(issuer, 'bankid').setFormFieldValue('2')
  await vi.waitFor(() => expect(issuer.data.bankacco).toBe('5740 0000 2002'))
  const banks = await dictionaryCache().loadDictionary('DictBankAcco')
  // Both dictionaries have to be fetched again, but the server has no result for them. The account
  // of the chosen bank is then unknown and must be undefined, not that of the bank chosen before.
  for (const dictionary of [companies, banks]) if (dictionary) dictionary.isFull = false
  server.disturb('dictionary/get-full', { body: '{"err_code":0,"result":null}' })
  fieldOf(issuer, 'bankid').setFormFieldValue('1')
  await issuer.settle()
  expect(issuer.data.bankacco).toBeUndefined()
  // The same choice without a connection: the account stays unknown, while the tax code of the
  // unchanged company remains.
  server.disturb('dictionary/get-full', { status: 503 })
  fieldOf(issuer, 'bankid').setFormFieldValue('1')
  await issuer.settle()
  expect([issuer.data.taxcode, issuer.data.bankacco]).toEqual([
    expect.stringMatching(/^9133/),
    undefined,
  ])
  // Company 2 cannot be looked up. Its tax code has to be empty, since that of company 1 would be
  // wrong on the invoice.
  fieldOf(issuer, 'companyid').setFormFieldValue('2')
  await issuer.settle()
  server.disturb('dictionary/get-full')
  expect(issuer.data.taxcode).toBeUndefined()
  fieldOf(issuer, 'companyid').setFormFieldValue('1')
  await vi.waitFor(() => expect(issuer.data.taxcode).toMatch(/^9133/))
  // The key -1 stands for no company, so neither a tax code nor a bank account may be left.
  fieldOf(issuer, 'companyid').setFormFieldValue('-1')
  await vi.waitFor(() => expect(textOf(issuer.data.taxcode)).toBe(''))
  expect(textOf(issuer.data.bankacco)).toBe('')
})

test('a fee of a notice says what it is called and where it comes from', async () => {
  const { page } = await open(invoice, 5)
  const fee = await addRow(page, partOf(page.bill, 'fee'), {
    chargetype: '301',
    typenamereg: '运费',
  })
  expect(fieldOf(fee, 'chargetype').is_readonly).toBe(true)
  // Spreading the string gives seven keys of one digit each, from 0 to 6, in the order in which
  // they must be offered.
  expect(fieldOf(fee, 'srctype').options?.map(({ key }) => key)).toEqual([...'0123456'])
  expect(fieldOf(fee, 'contractno').options).toHaveLength(1)
})
