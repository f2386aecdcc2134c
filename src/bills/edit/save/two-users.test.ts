/*
 * Lets several edit pages of one bill save against a sample server and checks what is stored in
 * the end, also where a save is refused or its answer is lost. Each page keeps the bill as it was
 * when opened, so the order of opening, changing and saving is what makes the conflict. Server,
 * session and overlay are shared by the whole file and saved changes stay, which is why the tests
 * mostly use bills of their own. Questions to the user are answered through a spy on
 * `panels.show`: 'yes' keeps his own changes, 'no' those of the other.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { textOf, type JsonMap } from '@/core/json'
import { currentSession, login, startSignedInSession } from '@/core/session'
import product from '@/modules/product'
import sale from '@/modules/sale'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { panels } from '@/ui/dialogs/panels'
import { overlay } from '@/ui/overlay'
import { sale as contractsOfServer } from '../../../../sample-server/data/modules/sale.ts'
import {
  addGoods,
  choose,
  editBill,
  fieldOf,
  firstOf,
  goodsOf,
  storedGoods,
  type,
} from '../../../../tests/unit/edited-bill.ts'
import { partOf } from '../../../../tests/unit/bill-parts.ts'
import { connectSampleServer } from '../../../../tests/unit/sample-server.ts'
import { PicturesPart } from '../../product-images/pictures-part'
import type { BillEditPage } from '../bill-edit-page'

vi.mock('@/ui/attachments', async (load) => ({
  ...(await load<object>()),
  // Stands in for the user's choice of a file; all else in the module stays real.
  chooseFiles: async () => [new File(['x'], 'new.png', { type: 'image/png' })],
}))

/**
 * The server has to be connected before the login, which already needs it.
 */
const server = await connectSampleServer()
await startSignedInSession(await login('demo123', 'demo'))
// A message left over from one test could pass for the result of the next.
afterEach(() => overlay.hide())

/** Two users have the same contract before them. */
const openTwice = async (id: number) =>
  [await editBill(sale, id), await editBill(sale, id)] as const

test.each(['7.1.2', '7,1,2', '-', '7.12345678'])(
  'a rate typed as %s is not saved as something else because a colleague has saved',
  async (text) => {
    const id = 2999
    const [mine, theirs] = await openTwice(id)
    const { exchangerate } = mine.head.data
    const field = fieldOf(mine.head, 'exchangerate')
    field.enterText(text)
    field.finishInput()
    expect(field.message).toBeTruthy()
    // All four runs use the same bill, so the remark carries the typed text: it has to differ from
    // the one stored by the run before.
    type(theirs.head, { remark: `theirs ${text}` })
    await theirs.save()
    // Otherwise the success of the colleague's save could be taken for that of the next one.
    overlay.hide()
    await mine.save()
    expect(overlay.content?.look).not.toBe('success')
    // Read from the server again: the rate must be the one from before the typing, not some
    // reading of the typed text.
    const stored = await currentSession().loadData('sale/get', { data: { bill_id: id } })
    expect(stored).toMatchObject({ exchangerate })
  },
)

test.each([
  ['nobody else has saved', 2993, {}],
  ['a colleague has saved a remark', 2997, { remark: 'theirs' }],
])(
  'a price proposed anew for another currency is stored as it was seen: %s',
  async (_, id, changes) => {
    const [mine, theirs] = await openTwice(id)
    const row = firstOf(mine)
    await mine.edited.prepareRow(goodsOf(mine), row)
    type(row, { price: '' })
    await choose(mine.head, 'moneykindid', 'JPY')
    // The proposed price arrives only after the currency has settled and the calculation has
    // ended; read sooner, `price` could still be the old one.
    await mine.head.settle()
    await mine.edited.engine?.finishCalculation()
    const { price } = row.data
    // Makes sure that a price was proposed at all, or the comparison at the end would prove
    // little.
    expect(price).toBeGreaterThan(100)
    type(theirs.head, changes)
    // In the first case `changes` is empty, so the colleague has nothing to save.
    if (theirs.isModified) await theirs.save()
    await mine.save()
    expect((await storedGoods(id))[0]?.price).toBe(price)
  },
)

test.each([
  ['another price', 2986, (row: RecordRowModel) => type(row, { price: '4.38' })],
  ['another product', 2989, (row: RecordRowModel) => choose(row, 'goodscode', 'K1050')],
  ['another carton', 2991, (row: RecordRowModel) => type(row, { packagenum: '20' })],
])(
  'a product that is chosen for goods keeps its price and its carton if a colleague has saved %s there',
  async (_, id, change) => {
    const [mine, theirs] = await openTwice(id)
    // Changes the first goods of a page and answers price and carton as the user sees them once
    // all is worked out. These are what has to be stored later.
    const changeGoods = async (page: BillEditPage, write: typeof change) => {
      const row = firstOf(page)
      await page.edited.prepareRow(goodsOf(page), row)
      await write(row)
      await row.settle()
      await page.edited.engine?.finishCalculation()
      const { price, packagenum } = row.data
      return { price, packagenum }
    }
    await changeGoods(theirs, change)
    await theirs.save()
    // The colleague has saved by now, but this page was opened before and still works on the old
    // goods.
    const own = await changeGoods(mine, (row) => choose(row, 'goodscode', 'K1004'))
    const question = vi.spyOn(panels, 'show').mockResolvedValue('yes')
    await mine.save()
    question.mockRestore()
    expect((await storedGoods(id))[0]).toMatchObject({ goodscode: 'K1004', ...own })
  },
)

test('goods have the price of the product that was chosen after a save without an answer', async () => {
  const page = await editBill(sale, 2990)
  const row = await addGoods(page, { goodsnum: '1' })
  const chooseProduct = async (code: string) => {
    await choose(row, 'goodscode', code)
    await row.settle()
    await page.edited.engine?.finishCalculation()
  }
  await chooseProduct('K1049')
  // The goods are stored, but the page never hears of it and still takes its row for a new one.
  // The next save has to find that stored row and bring it the other product.
  server.disturb('sale/save', { loseAnswer: true })
  await page.save()
  server.disturb('sale/save')
  await chooseProduct('K1004')
  const { price } = row.data
  await page.save()
  expect((await storedGoods(2990)).at(-1)).toMatchObject({ goodscode: 'K1004', price })
})

test('a price is not saved in a currency that a colleague has chosen meanwhile before its writer knows', async () => {
  const id = 2998
  const [mine, theirs] = await openTwice(id)
  await choose(theirs.head, 'moneykindid', 'GBP')
  type(firstOf(mine), { price: '4.56' })
  for (const page of [theirs, mine]) await page.save()
  // The save stops here with a message. The page then shows the colleague's currency beside the
  // typed price, and only a second save, made in that knowledge, stores 4.56.
  expect(overlay.content?.text).toBe('common.prices_stay')
  expect((await storedGoods(id))[0]?.price).not.toBe(4.56)
  expect([mine.head.findFormField('moneykindid')?.text, firstOf(mine).data.price]).toEqual([
    'GBP',
    4.56,
  ])
  await mine.save()
  expect((await storedGoods(id))[0]?.price).toBe(4.56)
})

test('the first fee that a colleague adds counts in the currency that is chosen meanwhile', async () => {
  const id = 2996
  const contracts = server.store.recordsOf(contractsOfServer)
  const contract = contracts.find(id) ?? {}
  const [costs] = contracts.rowsOf('cost', contract)
  // Written straight into the store before the pages open, so that the colleague's fee is the
  // first one and the sum starts from 0.
  contracts.putRows('fee', contract, [])
  contracts.putRows('cost', contract, [{ ...costs, contractfeesum: 0 }])
  const [mine, theirs] = await openTwice(id)
  const fees = partOf(theirs.bill, 'fee')
  const fee = fees.addRecord()
  if (!fee) throw new Error('no fee')
  await theirs.edited.prepareRow(fees, fee)
  await choose(fee, 'chargetype', '运费')
  await choose(fee, 'moneykind', 'EUR')
  type(fee, { amount: '100' })
  await choose(mine.head, 'moneykindid', 'CNY')
  for (const page of [theirs, mine]) await page.save()
  // 100 EUR come to 823.14 in CNY, at 8.2314 for one. The fee was saved before the currency
  // changed, so the later save has to count it anew.
  expect(contracts.rowsOf('cost', contract)).toMatchObject([{ contractfeesum: 823.14 }])
})

test('a weight that was worked out stays when the size of a carton is emptied and a colleague has saved', async () => {
  const id = 2992
  const [mine, theirs] = await openTwice(id)
  const row = firstOf(mine)
  await mine.edited.prepareRow(goodsOf(mine), row)
  type(row, { goodsnum: '24' })
  await mine.edited.engine?.finishCalculation()
  // The weight has been worked out for 24 pieces by now. Emptying the carton must not clear it,
  // neither on the page nor when the save takes up the colleague's remark.
  type(row, { packagenum: '' })
  await mine.edited.engine?.finishCalculation()
  const { netweight } = row.data
  type(theirs.head, { remark: 'theirs' })
  await theirs.save()
  await mine.save()
  expect((await storedGoods(id))[0]?.netweight).toBeCloseTo(Number(netweight), 2)
})

/**
 * Opens the bill afresh, so the total is the stored one and not that of a page. The bill needs at
 * least one row of goods, because `reduce` has no start value here.
 */
async function expectRightTotal(id: number) {
  const amounts = (await storedGoods(id)).map(({ amount }) => Number(amount))
  const { contractmoney } = (await editBill(sale, id)).head.data
  expect(contractmoney).toBeCloseTo(amounts.reduce((sum, amount) => sum + amount))
}

// In the first case nothing reaches the store; in the second the save is carried out and only its
// answer is missing.
test.each([
  ['did not arrive', 2984, { status: 503 }],
  ['got no answer', 2983, { loseAnswer: true }],
])(
  'the total follows the goods of both after a save that %s and had taken up what a colleague has saved',
  async (_, id, fault) => {
    const mine = await editBill(sale, id)
    type(firstOf(mine), { goodsnum: '3' })
    const saveOther = async (change: (page: BillEditPage) => void) => {
      const theirs = await editBill(sale, id)
      change(theirs)
      await theirs.save()
    }
    // Saved first, so that the disturbed save has to take up a newer version before it fails.
    await saveOther(({ head }) => type(head, { remark: 'theirs' }))
    server.disturb('sale/save', fault)
    await mine.save()
    server.disturb('sale/save')
    // Changes other goods than the user did. The total of the last save must count both his 3
    // pieces and these 111.
    await saveOther((theirs) => {
      const [, second] = goodsOf(theirs).table.rows.values()
      if (second) type(second, { goodsnum: '111' })
    })
    await mine.save()
    await expectRightTotal(id)
  },
)

test('what a colleague has corrected in new goods stays after a save without an answer, or is asked for', async () => {
  const mine = await editBill(sale, 2982)
  const goods = { goodscode: 'X1', goodscname: '铲', goodsunit: 'PC', goodsnum: '10', price: '2' }
  const row = await addGoods(mine, goods)
  server.disturb('sale/save', { loseAnswer: true })
  await mine.save()
  server.disturb('sale/save')
  const theirs = await editBill(sale, 2982)
  // The unanswered save has stored the new goods as the last row, and there the colleague corrects
  // them.
  const [same] = [...goodsOf(theirs).table.rows.values()].slice(-1)
  if (same) type(same, { goodsnum: '20', remark: 'theirs' })
  await theirs.save()
  type(row, { price: '3', remark: 'mine' })
  const question = vi.spyOn(panels, 'show').mockClear().mockResolvedValue('yes')
  await mine.save()
  expect(question).toHaveBeenCalledOnce()
  question.mockRestore()
  const stored = (await storedGoods(2982)).at(-1)
  // Quantity 20 comes from the colleague alone and price 3 from the user alone, so the amount is
  // 20 × 3 = 60. Only the remark was written by both, and the answer 'yes' keeps the user's.
  expect(stored).toMatchObject({ goodsnum: 20, price: 3, amount: 60, remark: 'mine' })
})

test('the total counts goods that a colleague has put back after a save without an answer had deleted them', async () => {
  const [mine] = await openTwice(2988)
  const { recordId, data } = firstOf(mine)
  goodsOf(mine).removeRecords(recordId)
  server.disturb('sale/save', { loseAnswer: true })
  await mine.save()
  server.disturb('sale/save')
  const theirs = await editBill(sale, 2988)
  // The goods put back have the quantity and price of the deleted ones, so a total that still
  // leaves them out would fall short by their amount.
  const [goodsnum, price] = [`${data.goodsnum}`, `${data.price}`]
  await addGoods(theirs, { goodscode: 'X1', goodscname: '铲', goodsunit: 'PC', goodsnum, price })
  await theirs.save()
  type(mine.head, { remark: 'mine' })
  await mine.save()
  await expectRightTotal(2988)
})

test('goods that one has deleted and two others have changed are put back once', async () => {
  const id = 2981
  // All three pages are open before anyone saves, so the second and the third still hold the goods
  // that the first deletes.
  const [first, second] = await openTwice(id)
  const third = await editBill(sale, id)
  const before = await storedGoods(id)
  goodsOf(first).removeRecords(firstOf(first).recordId)
  type(firstOf(second), { price: '2' })
  type(firstOf(third), { goodsnum: '30' })
  const question = vi.spyOn(panels, 'show').mockResolvedValue('yes')
  for (const page of [first, second, third]) await page.save()
  question.mockRestore()
  const goods = await storedGoods(id)
  expect(goods).toHaveLength(before.length)
  // The second user puts the goods back with price 2. The third must find that row and add his
  // quantity of 30, which gives 60, instead of putting them back a second time.
  expect(goods).toContainEqual(expect.objectContaining({ price: 2, goodsnum: 30, amount: 60 }))
  await expectRightTotal(id)
})

test('the total counts goods that were deleted, and stay because a colleague has changed them', async () => {
  const [mine, theirs] = await openTwice(2987)
  type(firstOf(theirs), { remark: 'theirs' })
  await theirs.save()
  goodsOf(mine).removeRecords(firstOf(mine).recordId)
  // The answer 'no' gives up the deletion, as the colleague has changed the same goods. The total,
  // already lowered on the page, has to count them again.
  vi.spyOn(panels, 'show').mockResolvedValueOnce('no')
  await mine.save()
  expect(await storedGoods(2987)).toContainEqual(expect.objectContaining({ remark: 'theirs' }))
  await expectRightTotal(2987)
})

test('a commission that is written by hand is no question if that of a colleague has only followed from its rate', async () => {
  const id = 2994
  const [mine, theirs] = await openTwice(id)
  fieldOf(firstOf(mine, 'cost'), 'caldiscounttype').setFormFieldValue('1')
  type(firstOf(mine, 'cost'), { commamt: '300' })
  // 3 pieces at 9 raise the colleague's total, and his commission follows from its rate without
  // his typing it. Such a value is no rival to the 300 written by hand.
  await addGoods(theirs, {
    goodscode: 'X1',
    goodscname: '铲',
    goodsunit: 'PC',
    goodsnum: '3',
    price: '9',
  })
  await theirs.save()
  // A spy from an earlier test may still be in place, so its calls are cleared before counting.
  const question = vi.spyOn(panels, 'show').mockClear()
  await mine.save()
  expect(question).not.toHaveBeenCalled()
  const data = { bill_id: id, module_id: 1700 }
  const costs = await currentSession().loadDataList('common/cost', { data })
  expect(costs).toMatchObject([{ caldiscounttype: 1, commamt: 300 }])
})

test('who has typed a sum is asked about that of a colleague, also after a save that had to be mended', async () => {
  const id = 2984
  const [mine, first] = await openTwice(id)
  type(firstOf(mine, 'cost'), { commmoneyone: '300' })
  type(mine.head, { exchangerate: '7,1,2' })
  type(first.head, { remark: 'theirs' })
  // The first colleague saves, then the user's save takes up that version but fails on the
  // mistyped rate. His 300 must still count as typed after this.
  for (const page of [first, mine]) await page.save()
  expect(mine.isModified).toBe(true)
  type(mine.head, { exchangerate: '7' })
  // Opened only now, so the 120 is newer than all that the user's page has seen.
  const second = await editBill(sale, id)
  type(firstOf(second, 'cost'), { commmoneyone: '120' })
  await second.save()
  const question = vi.spyOn(panels, 'show').mockClear().mockResolvedValue('yes')
  await mine.save()
  // Both have typed this sum, so the user has to be asked, and just once.
  expect(question).toHaveBeenCalledOnce()
  question.mockRestore()
  const data = { bill_id: id, module_id: 1700 }
  const costs = await currentSession().loadDataList('common/cost', { data })
  expect(costs).toMatchObject([{ commmoneyone: 300 }])
})

test('the typed number of pieces in a unit stays, also after a save that had to be mended', async () => {
  const id = 2995
  const [mine, theirs] = await openTwice(id)
  const row = firstOf(mine)
  await mine.edited.prepareRow(goodsOf(mine), row)
  const goodsunit = textOf(row.data.stdunit)
  // Emptied first, so that the standard unit is entered anew and is not just left as it was.
  for (const text of ['', goodsunit]) type(row, { goodsunit: text })
  type(row, { unitrate: '12', goodsnum: '3' })
  type(mine.head, { exchangerate: '7,1,2' })
  type(theirs.head, { remark: 'theirs' })
  for (const page of [theirs, mine]) await page.save()
  type(mine.head, { exchangerate: '7' })
  await mine.save()
  // 3 units of 12 pieces make 36, although the unit itself is the standard one.
  expect((await storedGoods(id))[0]).toMatchObject({ goodsunit, unitrate: 12, stdnum: 36 })
})

test('the corrected unit of new goods is their standard, also after a save that had to be mended', async () => {
  const id = 2979
  const [mine, theirs] = await openTwice(id)
  const goods = { goodscode: 'X1', goodscname: '铲', goodsunit: 'KG', goodsnum: '3', price: '2' }
  const row = await addGoods(mine, goods)
  // Finishes the row with KG, so that PC is a correction and not the first entry. The standard
  // unit has to follow it.
  await row.finish()
  type(row, { goodsunit: 'PC' })
  type(mine.head, { exchangerate: '7,1,2' })
  type(theirs.head, { remark: 'theirs' })
  for (const page of [theirs, mine]) await page.save()
  type(mine.head, { exchangerate: '7' })
  await mine.save()
  expect((await storedGoods(id)).at(-1)).toMatchObject({ goodsunit: 'PC', stdunit: 'PC' })
})

test('of two who replace the picture of a product the last one to save does, and all others stay', async () => {
  const open = async () => {
    const page = await editBill(product, 7)
    const part = new PicturesPart(partOf(page.bill, 'image_info'))
    await part.start()
    return { page, part }
  }
  const users = [await open(), await open()]
  const before = users[0]?.part.pictures.map(({ guid }) => guid) ?? []
  const added: string[] = []
  // Both replace the first picture before either saves, so each page still knows the old one.
  for (const { part } of users) {
    const [first] = part.slots
    if (first?.place) await part.add(first.place, first.picture)
    added.push(part.slots[0]?.picture?.guid ?? '')
  }
  for (const { page } of users) await page.save()
  const { part } = await open()
  // With a, b, c before and x, then y added, the product must end with y, b, c. Both lists are
  // sorted since the order is not what counts here.
  expect(part.pictures.map(({ guid }) => guid).toSorted()).toEqual(
    [added[1], ...before.slice(1)].toSorted(),
  )
})

/**
 * The changes by the names that the table below uses. The quantity is raised by 5 from what is
 * there, so it is a change whatever the bill holds.
 */
const changesOfGoods = {
  'a quantity': (row: RecordRowModel) =>
    type(row, { goodsnum: `${Number(row.data.goodsnum) + 5}` }),
  'the unit': (row: RecordRowModel) => type(row, { goodsunit: 'CTN', unitrate: '12' }),
  'the product': (row: RecordRowModel) => choose(row, 'goodscode', 'K1050'),
  'the size': (row: RecordRowModel) => choose(row, 'specno', 'K1004-2'),
}

test.each([
  ['the unit', 'a quantity'],
  ['the product', 'a quantity'],
  ['a quantity', 'the product'],
  ['the unit', 'the product'],
  ['the size', 'the unit'],
] as const)(
  'goods are those of one user or the other where a colleague has changed %s and the user %s',
  async (their, own) => {
    const id = 2977
    const names = ['goodscode', 'goodscname', 'specno', 'goodsunit', 'unitrate', 'goodsnum']
    // The values that depend on each other, in a fixed order so that two rows can be compared as
    // lists.
    const countedIn = (data: JsonMap = {}) => [...names, 'price', 'stdnum'].map((one) => data[one])
    const contracts = server.store.recordsOf(contractsOfServer)
    const contract = contracts.find(id) ?? {}
    const before = contracts.rowsOf('product', contract)
    for (const answer of ['yes', 'no']) {
      const [mine, theirs] = await openTwice(id)
      for (const [page, change] of [
        [theirs, their],
        [mine, own],
      ] as const) {
        const row = firstOf(page)
        await page.edited.prepareRow(goodsOf(page), row)
        await changesOfGoods[change](row)
        await row.finish()
        await page.edited.engine?.finishCalculation()
      }
      // Taken from the page before anyone saves. All values must come from the same user: his
      // quantity with the other's unit or price would be goods that nobody has entered.
      const expected = countedIn(firstOf(answer === 'yes' ? mine : theirs).data)
      await theirs.save()
      const question = vi.spyOn(panels, 'show').mockClear().mockResolvedValue(answer)
      await mine.save()
      // One question settles the goods as a whole, not one for each field.
      expect(question).toHaveBeenCalledOnce()
      question.mockRestore()
      const [stored = {}] = await storedGoods(id)
      expect(countedIn(stored)).toEqual(expected)
      expect(stored.amount).toBeCloseTo(Number(stored.goodsnum) * Number(stored.price), 2)
      // Each answer and each pair of changes starts from the same stored goods, as all of them use
      // this bill.
      contracts.putRows('product', contract, before)
    }
  },
)

test.each([
  ['the same unit', 2979, (row: RecordRowModel) => type(row, { goodsunit: 'CTN', unitrate: '12' })],
  ['the same product', 2978, (row: RecordRowModel) => choose(row, 'goodscode', 'K1050')],
])('what a colleague has agreed after %s stays without a question', async (_, id, change) => {
  const [mine, theirs] = await openTwice(id)
  // Both make the same change on their own, so there is nothing to decide about it.
  for (const page of [mine, theirs]) {
    const row = firstOf(page)
    await page.edited.prepareRow(goodsOf(page), row)
    await change(row)
    await row.finish()
    await page.edited.engine?.finishCalculation()
  }
  // Typed by the colleague on top of the common change. The user's own price has only followed
  // from his choice and must give way. Were he asked all the same, 'yes' would keep his values and
  // the last check would fail as well.
  type(firstOf(theirs), { price: '100', goodsename: 'agreed' })
  await theirs.save()
  const question = vi.spyOn(panels, 'show').mockClear().mockResolvedValue('yes')
  await mine.save()
  expect(question).not.toHaveBeenCalled()
  question.mockRestore()
  expect((await storedGoods(id))[0]).toMatchObject({ price: 100, goodsename: 'agreed' })
})
