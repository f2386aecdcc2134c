/*
 * Edits bills against a sample server and checks what the goods cost after a change of currency,
 * customer, product, size or unit. Proposed prices have to be proposed anew, while typed, stored
 * or copied ones have to stay, including a price of 0. The server connection and the signed-in
 * session are set up once and shared, and what a test saves goes to that server. Choices are
 * asynchronous, so the helpers below wait for the form and the formulas before a price is read.
 * Expected prices mostly come from a second, untouched bill rather than from fixed numbers.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { textOf } from '@/core/json'
import { login, startSignedInSession } from '@/core/session'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import inquiry from '@/modules/asking/inquiry'
import express from '@/modules/express'
import sale from '@/modules/sale'
import task from '@/modules/task'
import outboundNotice from '@/modules/warehouse/outbound-notice'
import { showConfirmDialog } from '@/ui/dialogs'
import { overlay } from '@/ui/overlay'
import { sale as contractsOfServer } from '../../../sample-server/data/modules/sale.ts'
import {
  addGoods,
  choose,
  editBill,
  fieldOf,
  firstOf,
  goodsOf,
  storedGoods,
  type,
} from '../../../tests/unit/edited-bill.ts'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import type { BillEditPage } from '../edit/bill-edit-page'

// Vitest hoists this above the imports, so the rules get the mock as well. Its usual answer keeps
// an agreed price; a test that wants another one sets it for a single call.
vi.mock('@/ui/dialogs', () => ({ showConfirmDialog: vi.fn(async () => 'yes') }))

const server = await connectSampleServer()
await startSignedInSession(await login('demo123', 'demo'))
// `mockClear` forgets the calls but keeps the usual answer. It returns the mock, itself a
// function, which Vitest would run as a cleanup after the test; `void` prevents that.
beforeEach(() => void vi.mocked(showConfirmDialog).mockClear())

/**
 * The order matters: first the head takes over what comes with the currency, then the engine
 * finishes. Reading a price earlier could give the one of the former currency.
 */
async function chooseCurrency({ head, edited }: BillEditPage, code: string) {
  await choose(head, 'moneykindid', code)
  await head.settle()
  await edited.engine?.finishCalculation()
}

async function chooseProduct({ edited }: BillEditPage, row: RecordRowModel, code: string) {
  await choose(row, 'goodscode', code)
  await row.settle()
  await edited.engine?.finishCalculation()
}

async function chooseSize(row: RecordRowModel, code: string) {
  await choose(row, 'specno', code)
  await row.settle()
}

/** What goods cost that nobody has given another price. */
async function listPrice(currency: string, code: string) {
  // A bill of its own keeps the rows and typed prices of the calling test out of the result. The
  // currency comes before the product because a price isn't proposed until the bill has one.
  const page = await editBill(sale)
  await chooseCurrency(page, currency)
  const row = await addGoods(page)
  await chooseProduct(page, row, code)
  // Without this, a price of 0 on both sides would let the comparisons of the callers pass.
  expect(row.data.price).toBeGreaterThan(0)
  return row.data.price
}

test('a proposed price follows the currency each time, also in a copy, and a typed one stays', async () => {
  const page = await editBill(sale)
  await chooseCurrency(page, 'JPY')
  const [proposed, typed] = [await addGoods(page), await addGoods(page)]
  for (const row of [proposed, typed]) await chooseProduct(page, row, 'K1049')
  type(typed, { price: '300' })
  // Copies are added at the end, so the rows are proposed, typed, copy of proposed, copy of typed,
  // which is the order of the prices expected below.
  for (const row of [proposed, typed]) await page.edited.copyRow(goodsOf(page), row)
  // The second currency shows that a price which was proposed anew still counts as proposed and
  // not as agreed.
  for (const currency of ['USD', 'EUR']) {
    await chooseCurrency(page, currency)
    const listed = await listPrice(currency, 'K1049')
    const prices = goodsOf(page)
      .recordsOf()
      .map(({ price }) => price)
    expect(prices).toEqual([listed, 300, listed, 300])
  }
})

test('goods that are given away stay free in another currency, also if a colleague saves meanwhile', async () => {
  const id = 2989
  const page = await editBill(sale, id)
  type(firstOf(page), { price: '0' })
  await chooseCurrency(page, 'JPY')
  await page.save()
  // Both pages load the bill before either is saved. The 0 is now a stored value and no longer one
  // typed in this page, so it has to count as given away for that reason.
  const [mine, theirs] = [await editBill(sale, id), await editBill(sale, id)]
  expect(firstOf(mine).data.price).toBe(0)
  type(theirs.head, { remark: 'theirs' })
  await chooseCurrency(mine, 'GBP')
  // The colleague goes first, so that the second save meets a bill that was changed since it was
  // loaded.
  for (const one of [theirs, mine]) await one.save()
  expect((await storedGoods(id))[0]).toMatchObject({ price: 0, amount: 0 })
})

test('copies of goods that are given away are free as well, also if the currency is chosen after them', async () => {
  const page = await editBill(sale)
  const row = await addGoods(page)
  await chooseProduct(page, row, 'K1049')
  type(row, { price: '0' })
  await page.edited.copyRow(goodsOf(page), row)
  // A new row with a price of 0 in a bill without a currency normally just has no price yet. The
  // typed 0 is exempt as the user's own change, and its copy because it is a copy.
  await chooseCurrency(page, 'EUR')
  expect(goodsOf(page).recordsOf()).toMatchObject([{ price: 0 }, { price: 0 }])
})

test('agreed prices and amounts that come into the currency of another customer are told, and proposed ones follow it', async () => {
  const page = await editBill(sale)
  const chooseCustomer = async (name: string) => {
    // Takes away the message of the previous choice, so that the returned text can only come from
    // this one, or is undefined if nothing was told.
    overlay.hide()
    await choose(page.head, 'custname', name)
    await page.head.settle()
    await page.edited.engine?.finishCalculation()
    return overlay.content?.text
  }
  await chooseCustomer('Istafield')
  const row = await addGoods(page)
  await chooseProduct(page, row, 'K1049')
  const costs = firstOf(page, 'cost')
  // A rate holds in whatever currency, and the price of the row is only proposed, so nothing is
  // told. The amount of 80 typed next does count in the bill's currency, until it is set to 0.
  type(costs, { commrate: '5' })
  expect(await chooseCustomer('Aloville')).toBeUndefined()
  type(costs, { commmoneyone: '80' })
  expect(await chooseCustomer('Istafield')).toBe('common.prices_stay')
  type(costs, { commmoneyone: '0' })
  expect(await chooseCustomer('Aloville')).toBeUndefined()
  type(row, { price: '3' })
  expect(await chooseCustomer('Istafield')).toBe('common.prices_stay')
  expect(row.data.price).toBe(3)
})

test.each(['a new row', 'a stored row', 'a row whose former number was taken out'])(
  'another product gets its own price: %s',
  async (kind) => {
    const page = await editBill(sale, kind === 'a stored row' ? 2987 : -1)
    await chooseCurrency(page, 'USD')
    const row = kind === 'a stored row' ? firstOf(page) : await addGoods(page)
    await page.edited.prepareRow(goodsOf(page), row)
    // A new row needs a former product, or K1004 would be its first one and not another. The
    // stored row brings its own.
    if (row.isNew) await chooseProduct(page, row, 'K1050')
    type(row, { price: '3.1' })
    // The row remembers the goods whose number is taken out. Thus the next choice is still
    // recognised as another product, and 3.1 isn't carried over to it.
    if (kind.endsWith('taken out')) fieldOf(row, 'goodscode').clearInput()
    await chooseProduct(page, row, 'K1004')
    expect(row.data.price).toBe(await listPrice('USD', 'K1004'))
  },
)

test.each([
  { from: 'the product', module: task, answer: 'yes' },
  { from: 'the product', module: task, answer: 'no' },
  { from: 'the product', module: task, answer: undefined },
  { from: 'a formula that keeps what it finds', module: sale, answer: 'yes' },
  { from: 'a formula that keeps what it finds', module: sale, answer: 'no' },
] as const)(
  'another size, with a price from $from, leaves a typed one unless the user gives it up: $answer',
  async ({ module, answer }) => {
    const page = await editBill(module)
    if (module === sale) await chooseCurrency(page, 'USD')
    const row = await addGoods(page)
    await chooseProduct(page, row, 'G1299')
    await chooseSize(row, 'G1299-2')
    // Kept for the answer "no": going to the other size and back has to end at this price again.
    // Up to here the price is only proposed, so nobody is asked.
    const listed = row.data.price
    await chooseSize(row, 'G1299-1')
    expect(showConfirmDialog).not.toHaveBeenCalled()
    type(row, { price: '20' })
    vi.mocked(showConfirmDialog).mockResolvedValueOnce(answer)
    await chooseSize(row, 'G1299-2')
    expect(showConfirmDialog).toHaveBeenCalledExactlyOnceWith('common.keep_price')
    // Only "no" gives up the typed 20. Undefined stands for a question that was closed without an
    // answer, which keeps it like "yes".
    expect(row.data).toMatchObject({ specno: 'G1299-2', price: answer === 'no' ? listed : 20 })
  },
)

test('an agreed price is asked about each time, also after a size that costs the same', async () => {
  const page = await editBill(sale)
  await chooseCurrency(page, 'USD')
  const row = await addGoods(page)
  await chooseProduct(page, row, 'G1299')
  await chooseSize(row, 'G1299-2')
  const price = `${row.data.price}`
  await chooseSize(row, 'G1299-1')
  type(row, { price })
  // The first size costs just what was agreed, so there is nothing to ask, but the price must
  // still count as agreed afterwards. The second size costs something else, which makes the single
  // question.
  for (const size of ['G1299-2', 'G1299-1']) await chooseSize(row, size)
  expect(showConfirmDialog).toHaveBeenCalledOnce()
  expect(row.data.price).toBe(Number(price))
})

test.each([inquiry, express, outboundNotice])(
  'goods whose price nobody proposes can be saved without one, also when their product is corrected',
  async (module) => {
    const page = await editBill(module)
    const row = await addGoods(page)
    const prices = []
    for (const code of ['K1049', 'K1050']) {
      await chooseProduct(page, row, code)
      prices.push(row.data.price)
    }
    expect(prices).toEqual([0, 0])
    type(row, { price: '7' })
    // The 7 was meant for K1050. With another product and no formula to propose a price, the field
    // goes back to what a new row starts with.
    await chooseProduct(page, row, 'K1049')
    expect(row.data.price).toBe(0)
  },
)

test('what a piece of another size costs is no question for goods that are sold in cartons', async () => {
  const page = await editBill(task)
  const row = await addGoods(page)
  await chooseProduct(page, row, 'G1299')
  // The unit now differs from the standard unit of the product, so the price of a piece can't be
  // compared with 210, which is kept without asking.
  type(row, { goodsunit: 'CTN', price: '210' })
  await chooseSize(row, 'G1299-2')
  expect(showConfirmDialog).not.toHaveBeenCalled()
  expect(row.data).toMatchObject({ specno: 'G1299-2', goodsunit: 'CTN', price: 210 })
})

async function openFirstGoods(page: BillEditPage) {
  const row = page.head.isNew ? await addGoods(page) : firstOf(page)
  await page.edited.prepareRow(goodsOf(page), row)
  return row
}

test.each([
  { kind: 'new', id: -1 },
  { kind: 'stored', id: 2988 },
])('$kind goods that are given away stay free in another size', async ({ id }) => {
  let page = await editBill(sale, id)
  await chooseCurrency(page, 'USD')
  let row = await openFirstGoods(page)
  await chooseProduct(page, row, 'G1299')
  type(row, { price: '0' })
  // Saving and loading again turns the typed 0 into a stored one, which has to be kept without any
  // change by the user in this page.
  if (id > 0) {
    await page.save()
    page = await editBill(sale, id)
    row = await openFirstGoods(page)
  }
  await chooseSize(row, 'G1299-2')
  expect(row.data).toMatchObject({ specno: 'G1299-2', price: 0, amount: 0 })
  // Being free of charge belongs to the goods, not to the row: another product ends it.
  await chooseProduct(page, row, 'K1049')
  expect(row.data.price).toBe(await listPrice('USD', 'K1049'))
})

test('stored goods without a product and a price get that of the first one', async () => {
  const id = 2986
  const contracts = server.store.recordsOf(contractsOfServer)
  const contract = contracts.find(id) ?? {}
  const [goods] = contracts.rowsOf('product', contract)
  const unnamed = { ...goods, productid: 0, goodscode: '', specno: '', price: 0, amount: 0 }
  // Written straight into the store before the bill is opened, so the page loads the row as
  // stored. Its 0 can't mean given away, as there was no product to give.
  contracts.putRows('product', contract, [unnamed])
  const page = await editBill(sale, id)
  await chooseCurrency(page, 'USD')
  const row = await openFirstGoods(page)
  await chooseProduct(page, row, 'K1049')
  expect(row.data.price).toBe(await listPrice('USD', 'K1049'))
})

test('a price that was proposed before a colleague has changed the currency is so anew', async () => {
  const [mine, theirs] = [await editBill(sale, 2987), await editBill(sale, 2987)]
  const row = await addGoods(mine, { goodsnum: '1' })
  await chooseProduct(mine, row, 'K1049')
  const { moneykindid } = mine.head.data
  // The colleague's currency depends on the one that was loaded, as only a change gives the
  // proposed price a reason to move. The other page never chooses a currency itself and learns of
  // it when saving.
  const currency = textOf(moneykindid) === '2' ? 'EUR' : 'USD'
  await chooseCurrency(theirs, currency)
  await theirs.save()
  await mine.save()
  const stored = await storedGoods(2987)
  expect(stored.at(-1)?.price).toBe(await listPrice(currency, 'K1049'))
})

test('an agreed price counts for the unit in which the goods are sold now', async () => {
  const id = 2980
  const open = async () => {
    const page = await editBill(sale, id)
    return { page, row: await openFirstGoods(page) }
  }
  const first = await open()
  type(first.row, { price: '1.25' })
  await first.page.save()
  const { page, row } = await open()
  // Reads the price without waiting, so the conversion has to happen while the values are typed.
  const priceIn = (values: Record<string, string>) => {
    type(row, values)
    return row.data.price
  }
  // Always reckoned from the loaded price: 1.25 × 12 = 15 for a carton, and 1.25 itself once the
  // loaded unit is back. Repeated changes therefore don't add up.
  expect(priceIn({ unitrate: '12', goodsunit: 'CTN' })).toBe(15)
  expect(priceIn({ goodsunit: 'PC' })).toBe(1.25)
  expect(priceIn({ goodsunit: 'CTN' })).toBe(15)
  await page.save()
  const again = await open()
  // Correcting only the rate leaves the price of the carton alone, since its unit is still the
  // loaded one.
  type(again.row, { unitrate: '10' })
  expect(again.row.data).toMatchObject({ goodsunit: 'CTN', price: 15 })
  await choose(again.row, 'goodsunit', '个')
  // Loaded are now 15 and a rate of 12, so a piece costs 15 × 1 / 12 = 1.25. The 10 typed in
  // between doesn't count; it would give 1.5.
  expect(again.row.data).toMatchObject({ unitrate: 1, price: 1.25 })
  // A price typed together with its unit is meant for that unit, so 14 is not multiplied.
  type(again.row, { price: '14', goodsunit: 'CTN' })
  await again.row.finish()
  expect(again.row.data.price).toBe(14)
  await again.row.finish()
  await chooseProduct(again.page, again.row, 'K1004')
  expect(again.row.data.price).toBe(again.row.data.fobprice)
})
