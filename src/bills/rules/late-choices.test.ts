/*
 * Plays a user's choices on bills of several modules against a sample server, with the server's
 * answers coming late, failing or crossing each other. Where timing matters, a test makes a
 * choice, catches the request it causes with `holdNext`, acts again as the user would, and then
 * calls the returned function to let the answer through. `settle` comes before the data are
 * compared, so that what follows from the answer has been written by then. The server and the
 * session are shared by all tests, so what a test sets up on the server must not outlast it.
 */
import { expect, test, vi } from 'vitest'
import { login, startSignedInSession } from '@/core/session'
import { dictionaryCache } from '@/dict/dictionary-cache'
import feedback from '@/modules/asking/inquiry-feedback'
import inspection from '@/modules/inspection'
import sale from '@/modules/sale'
import task from '@/modules/task'
import { pages } from '@/ui/page-stack/pages'
import { inquiry as inquiryData } from '../../../sample-server/data/modules/inquiry.ts'
import { purchase as purchaseData } from '../../../sample-server/data/modules/purchase.ts'
import { sale as saleData } from '../../../sample-server/data/modules/sale.ts'
import { partOf } from '../../../tests/unit/bill-parts.ts'
import {
  addGoods,
  choose,
  editBill,
  fieldOf,
  firstOf,
  goodsOf,
  type,
} from '../../../tests/unit/edited-bill.ts'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import type { BlockKind } from '../model/block-kind'
import type { FieldRule } from '../model/field-rule'

/**
 * Both steps run while the module loads, in this order: the login needs a server to answer it, and
 * the tests need the session.
 */
const server = await connectSampleServer()
await startSignedInSession(await login('demo123', 'demo'))

/** Waits until the app asks for this next, and keeps the answer until the function is called that this gives. */
async function holdNext(path: string) {
  // The same path can also be asked without a body; such requests don't count here.
  const countAsked = () => server.requests.filter((one) => one.path === path && one.body).length
  // Earlier tests have left requests of their own, so what counts is the difference. The number
  // has to be read before the app asks: a request that is already recorded would be waited for in
  // vain.
  const count = countAsked()
  const release = server.hold(path)
  // Exactly one more is expected. Two requests at once would step over the number, and the wait
  // would end in a failure.
  await vi.waitFor(() => expect(countAsked()).toBe(count + 1))
  server.disturb(path)
  return release
}

test('a contract from a quotation keeps its contact although those of the customer before come late', async () => {
  const { head, edited } = await editBill(sale)
  await choose(head, 'custname', 'Marimont')
  const tellContacts = await holdNext('dictionary/fetch-data')
  await edited.imports.offers.load(edited.bill)
  // Stands in for the page on which the user picks a quotation: the next page that is pushed
  // answers at once with the choice of 580.
  vi.spyOn(pages, 'push').mockResolvedValueOnce({ ids: ['580'], rowIds: [] })
  const [entry] = edited.imports.buildImportMenuItems(edited.bill)
  await entry?.action?.()
  // The import has to be through before the contacts of Marimont are let go; otherwise they would
  // not be the late ones.
  await vi.waitFor(() => expect(head.data.linker).toBe('Michael Parker'))
  const { custname, linker } = head.data
  tellContacts()
  await head.settle()
  expect(head.data).toMatchObject({ custname, linker })
})

test('a contact that is taken out while his data come leaves no address behind', async () => {
  const { head } = await editBill(sale)
  await choose(head, 'custname', 'Lordaco')
  const tellContacts = await holdNext('dictionary/fetch-data')
  tellContacts()
  const tellAddress = await holdNext('import/data')
  // Without a contact at this point, clearing the field would prove nothing.
  expect(head.data.linker).toBeTruthy()
  fieldOf(head, 'linker').clearInput()
  tellAddress()
  await head.settle()
  expect([head.data.linker, head.data.linkemail]).toEqual([undefined, undefined])
})

// Both bills take their contact from an order but name the phone differently, so the same steps
// run with `linktel` and with `telno`.
test.each([
  {
    name: 'an inspection',
    module: inspection,
    importKind: 240011,
    orders: purchaseData,
    phone: 'linktel',
  },
  { name: 'a task', module: task, importKind: 180104, orders: saleData, phone: 'telno' },
])('the contact that $name has from an order brings his phone when he is chosen', async (bill) => {
  const { module, importKind, orders, phone } = bill
  const order = server.store
    .recordsOf(orders)
    .heads.findLast(({ execstatus }) => execstatus === '1')
  const source = { importKind, ids: [`${order?.id}`] }
  const { head } = await editBill(module, -1, { source })
  const linker = fieldOf(head, 'linker')
  const { value, dictionary, parentFilter } = linker
  // The import writes the name alone. That the phone is still missing here shows that it comes
  // from the later choice and not from the order.
  expect([value, head.data[phone]]).toEqual([order?.linker, undefined])
  const contacts =
    dictionary &&
    (await dictionaryCache().fetchDictionaryPage(dictionary, { filterValue: parentFilter.value }))
  // Nothing found gives an empty choice, which brings no phone, so the test fails below instead of
  // passing unnoticed.
  const chosen = contacts?.filter((one) => one.value === value) ?? []
  linker.applyDictionarySelection(chosen)
  expect(head.data[phone]).toMatch(/\d{5}/)
  // Whoever only looks at him changes nothing.
  type(head, { [phone]: 'in the evening' })
  linker.applyDictionarySelection(chosen)
  expect(head.data[phone]).toBe('in the evening')
})

test('an address that comes when the same contact is chosen again goes with him', async () => {
  const { head } = await editBill(sale)
  await choose(head, 'custname', 'Istafield')
  await head.settle()
  const [linker, address] = ['linker', 'linkemail'].map((name) => fieldOf(head, name))
  const { text: known } = address ?? {}
  address?.setFieldValue(undefined)
  await choose(head, 'linker', linker?.text ?? '')
  // `known` must contain an @, since two missing addresses would be equal as well.
  expect([address?.text, known]).toEqual([known, expect.stringContaining('@')])
  // A name typed freely has no key and no data behind it, so the address of the contact before has
  // to go.
  linker?.applyDictionarySelection([{ key: '', value: 'Johnny', filter: '' }])
  expect(address?.value).toBeUndefined()
})

// K1001 is chosen first to learn its name, then K1050 so that the row holds another one. When
// K1001 returns and S-1 is typed before its data come, the row is no longer a product of the
// company, hence `productid` 0, but it still gets the name of K1001.
test('goods get the data of their product, also if the user types a specification before these come', async () => {
  const row = await addGoods(await editBill(sale))
  await choose(row, 'goodscode', 'K1001')
  await row.settle()
  const { goodscname } = row.data
  await choose(row, 'goodscode', 'K1050')
  await row.settle()
  expect(row.data.goodscname).not.toBe(goodscname)
  await choose(row, 'goodscode', 'K1001')
  const tellProduct = await holdNext('import/data')
  type(row, { specno: 'S-1' })
  tellProduct()
  await row.settle()
  expect(row.data).toMatchObject({ goodscode: 'K1001', specno: 'S-1', productid: 0, goodscname })
})

test('goods whose specification is emptied before their data come are not called like the product before', async () => {
  const row = await addGoods(await editBill(sale))
  await choose(row, 'goodscode', 'K1049')
  await row.settle()
  const { goodscname } = row.data
  await choose(row, 'goodscode', 'K1032')
  const tellProduct = await holdNext('import/data')
  const specno = fieldOf(row, 'specno')
  specno.clearInput()
  tellProduct()
  await row.settle()
  // With the product dropped there is nothing to filter specifications by, and the field names the
  // product number as its parent, although its definition names `productid`.
  expect(specno.parentFilter.value).toBe('')
  expect(specno.parentLabel).toBe(fieldOf(row, 'goodscode').label)
  expect(row.data.goodscode).toBe('K1032')
  expect(row.data.goodscname).not.toBe(goodscname)
})

test('what a module lets follow from a product comes after the data of the product', async () => {
  const names: unknown[] = []
  const goodscode: FieldRule = { run: (_change, { row }) => void names.push(row.data.goodscname) }
  // The module is copied down to the rules instead of being changed, because other tests use it
  // too. The new block object also matters for `rulesOfRows`, which keeps the joined rules by
  // block: the known one would give back rules without this one.
  const product: BlockKind = sale.blocks.product ?? { type: 'rows' }
  const rows = { ...product.rows, rules: { ...product.rows?.rules, goodscode } }
  const row = await addGoods(
    await editBill({ ...sale, blocks: { ...sale.blocks, product: { ...product, rows } } }),
  )
  await choose(row, 'goodscode', 'K1001')
  await row.settle()
  // One entry means that the rule ran once, and a string means that the name was there by then.
  expect(names).toEqual([expect.any(String)])
  expect(names).toEqual([row.data.goodscname])
})

test('goods of another product are counted in its own unit', async () => {
  const page = await editBill(sale)
  const row = await addGoods(page)
  for (const code of ['K1001', 'K1091']) {
    await choose(row, 'goodscode', code)
    await row.settle()
  }
  type(row, { goodsnum: '3' })
  await row.runBeforeSaveHooks()
  expect(row.data).toMatchObject({ goodsunit: 'SET', stdunit: 'SET', unitrate: 1, stdnum: 3 })
})

test('another product brings its price, also if its size is confirmed before its data come', async () => {
  const page = await editBill(sale, 2986)
  await choose(page.head, 'moneykindid', 'USD')
  const row = firstOf(page)
  await page.edited.prepareRow(goodsOf(page), row)
  const { goodscname } = row.data
  await choose(row, 'goodscode', 'K1006')
  const tellProduct = await holdNext('import/data')
  await choose(row, 'specno', 'K1006-1')
  const tellSize = await holdNext('import/data')
  tellProduct()
  // Both answers are under way. The size may be told only once the name shows that the data of the
  // product are written, or the order of the two would be left to chance.
  await vi.waitFor(() => expect(row.data.goodscname).not.toBe(goodscname))
  tellSize()
  await row.settle()
  await page.edited.engine?.finishCalculation()
  expect(row.data.price).toBe(row.data.fobprice)
})

// A picture stays as long as `specguid` does. The same size keeps 7 and line-9; K1006-1 has
// another guid, so the picture goes and the source becomes that guid. Back at the first size the
// picture is gone, but its guid is the one the row was loaded with, so line-9 returns.
test('goods keep their picture and their source if their size is chosen once more', async () => {
  const page = await editBill(sale, 2986)
  const row = firstOf(page)
  await page.edited.prepareRow(goodsOf(page), row)
  row.data.sourceguid = 'line-9'
  const size = `${row.data.specno}`
  const chooseSize = async (code: string) => {
    row.data._imageid = 7
    await choose(row, 'specno', code)
    await row.settle()
    return [row.data._imageid, row.data.sourceguid]
  }
  expect(await chooseSize(size)).toEqual([7, 'line-9'])
  expect(await chooseSize('K1006-1')).toEqual([undefined, row.data.specguid])
  fieldOf(row, 'specno').clearInput()
  expect(await chooseSize(size)).toEqual([undefined, 'line-9'])
})

// Three cartons of 12 make 36 pieces, and this has to survive another size as well as an emptied
// specification. K1002 is another product: it starts again with PC and a rate of 1, so the same 3
// make 3.
test.each([-1, 2986])('another size of goods in cartons is in cartons, too: %d', async (id) => {
  const page = await editBill(sale, id)
  const row = id < 0 ? await addGoods(page) : firstOf(page)
  await page.edited.prepareRow(goodsOf(page), row)
  await choose(row, 'goodscode', 'K1001')
  await row.settle()
  type(row, { goodsunit: 'CTN', unitrate: '12', goodsnum: '3' })
  for (const [name, code, specno] of [
    ['specno', 'K1001-2', 'K1001-2'],
    ['goodscode', 'K1001', 'K1001-1'],
  ] as const) {
    await choose(row, name, code)
    await row.settle()
    await row.runBeforeSaveHooks()
    expect(row.data).toMatchObject({ specno, goodsunit: 'CTN', unitrate: 12, stdnum: 36 })
    // Emptying the specification sets the keys of the product to 0. The second round thus checks
    // that the row still knows its cartons when K1001 is chosen anew.
    fieldOf(row, 'specno').clearInput()
    await row.settle()
  }
  await choose(row, 'goodscode', 'K1002')
  await row.settle()
  expect(row.data).toMatchObject({ goodsunit: 'PC', unitrate: 1, stdnum: 3 })
})

test('a product whose data come only at the second try is counted in its own unit', async () => {
  const row = await addGoods(await editBill(sale))
  await choose(row, 'goodscode', 'K1001')
  await row.settle()
  type(row, { goodsunit: 'CTN', unitrate: '12', goodsnum: '3' })
  // Lasts until the call without a status below, so the data of K1091 fail to come and the row
  // stays in cartons.
  server.disturb('import/data', { status: 500 })
  await choose(row, 'goodscode', 'K1091')
  await row.settle()
  expect(row.data.goodsunit).toBe('CTN')
  server.disturb('import/data')
  await choose(row, 'goodscode', 'K1001')
  await row.settle()
  // The failed choice in between must not cost K1001 its cartons: 3 times 12 is 36 again.
  expect(row.data).toMatchObject({ goodsunit: 'CTN', stdunit: 'PC', unitrate: 12, stdnum: 36 })
  await choose(row, 'goodscode', 'K1091')
  await row.settle()
  expect(row.data).toMatchObject({ goodsunit: 'SET', stdunit: 'SET', unitrate: 1, stdnum: 3 })
})

test('the answer of a supplier who sells by the carton stays so for another size', async () => {
  const [{ id } = {}] = server.store.recordsOf(inquiryData).all
  const page = await editBill(feedback, Number(id))
  const offers = partOf(page.bill, 'feedbackproduct')
  await offers.load()
  const row = firstOf(page, 'feedbackproduct')
  await page.edited.prepareRow(offers, row)
  type(row, { goodsunit: 'CTN', price: '400' })
  // Picks a size that the row doesn't have: one ending in -1 changes to -2, any other to -1. The
  // same size would not test the change.
  const specno = `${row.data.goodscode}-${row.data.specno === `${row.data.goodscode}-1` ? 2 : 1}`
  await choose(row, 'specno', specno)
  await row.settle()
  expect(row.data).toMatchObject({ specno, goodsunit: 'CTN', price: 400 })
})

test('what is chosen before the data of another product come leaves nothing of the former one', async () => {
  const page = await editBill(sale, 2986)
  await choose(page.head, 'moneykindid', 'USD')
  const row = firstOf(page)
  await page.edited.prepareRow(goodsOf(page), row)
  // Read before both choices, to tell at the end that the price is not left over from the goods
  // that the bill was loaded with.
  const { price } = row.data
  await choose(row, 'goodscode', 'K1091')
  const tellUnit = await holdNext('import/data')
  type(row, { goodsunit: 'CTN' })
  tellUnit()
  await row.settle()
  await row.runBeforeSaveHooks()
  // Typed while the unit of K1091 is unknown, CTN becomes the standard unit, too, instead of
  // standing beside the unit of the former product.
  expect(row.data).toMatchObject({ goodsunit: 'CTN', stdunit: 'CTN' })
  await choose(row, 'goodscode', 'K1001')
  const tellPrice = await holdNext('import/data')
  type(row, { specno: 'S-9' })
  tellPrice()
  await row.settle()
  await page.edited.engine?.finishCalculation()
  expect(row.data).toMatchObject({ specno: 'S-9', price: row.data.fobprice })
  // Equal prices alone could both be those of the former goods.
  expect(row.data.price).not.toBe(price)
})
