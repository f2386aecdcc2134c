/*
 * Opens copies of records from the sample server and checks what they take over, what they leave
 * out and what begins anew. Most tests go through `copy`, which first puts a suitable original
 * into the server's store and then starts an edit page on it. The results are read from the rows
 * of the new bill or from the body that a save would send. Store and session are shared by the
 * tests, so what one of them changes there stays for those that follow.
 */
import { afterEach, describe, expect, test, vi } from 'vitest'
import { isJsonMap, listMaps, type JsonMap } from '@/core/json'
import { login, startSignedInSession } from '@/core/session'
import { uploadFileBytes } from '@/core/transfers/uploads'
import invoice from '@/modules/invoice'
import product from '@/modules/product'
import production from '@/modules/production'
import purchase from '@/modules/purchase'
import sale from '@/modules/sale'
import shipmentPlan from '@/modules/shipment-plan'
import { pages } from '@/ui/page-stack/pages'
import { moduleOf } from '../../../sample-server/data/modules/module.ts'
import { partOf } from '../../../tests/unit/bill-parts.ts'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import type { ModuleDefinition } from '../definition'
import type { Bill } from '../model/bill'
import { getOrCreateModuleModel } from '../model/module-model'
import { BillEditRouteArgs } from '../model/route-args'
import { BillEditPage } from './bill-edit-page'
import { buildSaveBody } from './save/save-body'

const server = await connectSampleServer()
await startSignedInSession(await login('demo123', 'boss'))
vi.spyOn(pages, 'push').mockResolvedValue(undefined)
const opened: BillEditPage[] = []
// `splice(0)` empties the list as well, so no page is closed twice.
afterEach(() => opened.splice(0).forEach((page) => page.close()))

/** Copies the newest record, with rows of one of its parts that hold these values besides. */
async function copy(module: ModuleDefinition, part = '', values: JsonMap = {}, head: JsonMap = {}) {
  const data = moduleOf(module.module_id)
  if (!data) throw new Error(`no ${module.module_name}`)
  const records = server.store.recordsOf(data)
  // `head` comes last and so wins over what the newest record holds.
  const record = { ...records.all.at(-1), ...head }
  records.put(record)
  const [row = {}] = part ? records.rowsOf(part, record) : []
  // The id 77 serves only if the part has no row to start from: a row's own id replaces it, and
  // `values` replace both.
  if (part) records.putRows(part, record, [{ id: 77, ...row, ...values }])
  const args = new BillEditRouteArgs(records.idOf(record), undefined, { copy: true })
  const page = new (module.editPage ?? BillEditPage)(module, args, vi.fn())
  opened.push(page)
  await page.start()
  // A page that couldn't load stops the test here, before missing rows lead to less telling
  // errors.
  expect(page.loadError).toBe('')
  return page
}

function rowOf(bill: Bill, part: string) {
  const [row] = partOf(bill, part).table.rows.values()
  if (!row) throw new Error(`no ${part}`)
  return row
}

/** What a save would send of a part. */
function sentOf({ bill }: BillEditPage, name: string) {
  // The body is built without being sent, so the store stays as it was. A part that is absent from
  // it gives an empty list.
  const { data } = buildSaveBody(bill)
  const part = isJsonMap(data) ? data[name] : undefined
  return isJsonMap(part) ? listMaps(part.data).map(({ fields }) => fields) : []
}

/** What numbers begin with, by the module and the rule that they follow. */
const numbering = [
  [501, 2, 'S-'],
  [2101, 0, 'PO-'],
  [2101, 1, 'PP-'],
] as const
/**
 * Each rule joins a fixed start and a running number of four places, which shows as asterisks
 * until the server gives the real one: "S-" becomes "S-****".
 */
const configs = numbering.map(([power_id, child_no, start], id) => ({
  id,
  power_id,
  child_no,
  auto_create_mode: 2,
  rules: [
    { id: 1, rule_type: 1, rule_str: start },
    { id: 2, rule_type: 4, rule_len: 4 },
  ],
}))
// This must stand before the first copy is opened, and it holds for all tests below.
server.disturb('autonumber/list', { body: JSON.stringify({ err_code: 0, result: configs }) })

test('specifications are numbered and approved anew, also those that nobody opens', async () => {
  const values = { specno: 'K1001-01', barcode: '6901', goodsspec: 'M', specapprovestatus: '2' }
  const page = await copy(product, 'spec', values)
  const spec = rowOf(page.bill, 'spec')
  // The copy has lost its number, and the hooks that run before a save put in the new one. Nobody
  // has opened the row until then.
  expect(await spec.runBeforeSaveHooks()).toBe(true)
  const draft = { status: '0', specapprovestatus: '0' }
  expect(spec.data).toMatchObject({ specno: 'S-****', goodsspec: 'M', ...draft })
  // Both belong to the original specification: the barcode and the address of its picture.
  expect([spec.data.barcode, spec.data.__product_image_url]).toEqual([undefined, undefined])
})

test('a product lies in the folder of the original, with the fields and the default specification', async () => {
  const path = 'product/get-product-type'
  const result = { producttypeid: 1, schemeid: 2 }
  server.disturb(path, { body: JSON.stringify({ err_code: 0, result }) })
  // Product 1 is opened directly, because the test counts on its own three specifications.
  const args = new BillEditRouteArgs(1, undefined, { copy: true })
  const page = new BillEditPage(product, args, vi.fn())
  opened.push(page)
  await page.start()
  // Takes the prepared answer away again, so that later tests get the server's own.
  server.disturb(path)
  expect(page.head.findFormField('fabric')?.is_visible).toBe(true)
  const specifications = partOf(page.bill, 'spec').recordsOf()
  expect(specifications.map(({ isdefault }) => isdefault)).toEqual(['1', '0', '0'])
})

test('what is bought is numbered by its kind, which no form need show', async () => {
  const { head } = await copy(purchase, '', {}, { stocktype: 1 })
  expect(await head.runBeforeSaveHooks()).toBe(true)
  // `stocktype` 1 picks the rule whose `child_no` is 1, hence "PP-"; with 0 it would be "PO-".
  expect(head.data).toMatchObject({ stocktype: 1, stockno: 'PP-****' })

  // Takes the field out of every form in the store. It isn't put back, so the tests below run
  // without it too.
  for (const form of server.store.forms) {
    form.fields = form.fields.filter(({ name }) => name !== 'stocktype')
  }
  // A new session is started after the forms have changed, before the next copy is opened.
  await startSignedInSession(await login('demo123', 'boss'))
  const { head: other } = await copy(purchase, '', {}, { stocktype: 1 })
  // The value is kept in the record's data although no field stands for it.
  expect([other.findFormField('stocktype'), other.data.stocktype]).toEqual([undefined, 1])
})

test('goods still name the contract that they are bought for, but count for it only once', async () => {
  const contract = { contractid: 31, contractno: 'SC1' }
  const links = { sourceguid: 'line-31', contractproductid: 7 }
  const page = await copy(purchase, 'product', { ...contract, ...links })
  // The contract's id and number stay, since `keysOfOwners` drops them only where they name the
  // copied bill itself.
  expect(sentOf(page, 'product')).toMatchObject([contract])
  const { sourceguid, contractproductid } = rowOf(page.bill, 'product').data
  // These two are in `linksToSources`, which rows directly in the bill lose. With them the
  // contract would count the same goods twice.
  expect([sourceguid, contractproductid]).toEqual([undefined, undefined])
})

test('the totals of a shipment no longer name the plan that they come from', async () => {
  const page = await copy(shipmentPlan, 'bill_sum', { billid: 5, carrydetailid: 5, memo: 'x' })
  const { billid, carrydetailid, memo } = rowOf(page.bill, 'bill_sum').data
  // The memo shows that the row itself was copied and only its links were left out.
  expect([billid, carrydetailid, memo]).toEqual([undefined, undefined, 'x'])
})

test('what has become of the original stays there', async () => {
  const notice = await copy(invoice, 'detail', { vatinvno: 'V1', vatmoney: 9 })
  // Neither part has anything to send, although the original had a row with an invoice number and
  // an amount.
  expect([sentOf(notice, 'detail'), sentOf(notice, 'ticket')]).toEqual([[], []])
  const order = await copy(production, '', {}, { finishdate: '2024-05-06', companyid: '' })
  expect([order.head.data.finishdate, order.head.data.companyid]).toEqual([undefined, undefined])
})

describe('a copied contract', () => {
  // The amount is deliberately not 3 * 2 = 6, so working it out again would show.
  const agreed = { goodsnum: 3, price: 2, amount: 5 }
  const goodsOf = ({ bill }: BillEditPage) => {
    const [block, row] = [partOf(bill, 'product'), rowOf(bill, 'product')]
    return { block, row }
  }

  test('keeps what was agreed, also in rows that somebody opens', async () => {
    const page = await copy(sale, 'product', agreed, { contractmoney: 4 })
    const { block, row } = goodsOf(page)
    // Preparing a row is what happens when somebody opens it, and it must leave the agreed amount
    // alone.
    await page.edited.prepareRow(block, row)
    expect([row.data.amount, page.head.data.contractmoney]).toEqual([5, 4])
    await page.edited.copyRow(block, row)
    expect(block.recordsOf().map(({ amount }) => amount)).toEqual([5, 5])
    // A further row is a real change, so now the total follows the goods: 5 + 5 = 10 in place of
    // the 4 that was copied.
    expect(page.head.data.contractmoney).toBe(10)
  })

  test('begins without the totals for the customs, which belong to the goods of the original', async () => {
    // The guid in `product_rec_guid` names goods of the original, while the copied goods get guids
    // of their own.
    const page = await copy(sale, 'declare_sum', { hscode: '7323', product_rec_guid: ['old'] })
    expect(partOf(page.bill, 'declare_sum').recordsOf()).toEqual([])
  })

  test('has the parts that the company hides', async () => {
    const { structure } = await getOrCreateModuleModel(sale)
    const forms = isJsonMap(structure.sub) ? listMaps(structure.sub.fix_form) : []
    const fees = forms.find(({ name }) => name === 'fee') ?? {}
    // The structure belongs to a model that other tests use too, so the old value is kept to be
    // put back.
    const { edit_visible } = fees
    fees.edit_visible = '0'
    const page = await copy(sale, 'fee', { chargetype: '301', amount: 8 })
    // Put back before the check, so that a failing one doesn't leave the part hidden.
    fees.edit_visible = edit_visible
    expect(sentOf(page, 'fee')).toMatchObject([{ amount: 8 }])
  })

  // `goods` goes into the row of the contract and `place` into the stored picture; together they
  // decide how the picture is found.
  test.each([
    ['goods that are no product', { productid: 0, specid: 0, specguid: 'free' }, { imagetype: 1 }],
    [
      'a product that has one in this contract only',
      { productid: 1, specid: 10, specguid: 'spec-10', _imageid: 77 },
      { imagetype: -1, productid: 1, _imageid: 77 },
    ],
  ])('has pictures of its own for %s', async (_, goods, place) => {
    // The picture is really uploaded, so that there are bytes to copy.
    const picture = await uploadFileBytes('a.png', new Uint8Array([1]), 501)
    const stored = { recguid: goods.specguid, imagename: 'a.png', imageguid: picture?.guid }
    server.store.goodsPictures.push({ ...stored, ...place })
    const page = await copy(sale, 'product', goods)
    const { block, row } = goodsOf(page)
    const copies = block.pictures?.filesOf(row.data) ?? []
    // The new file hangs on the `specguid` of the copied row, whatever that is, and waits as
    // 'added' for the save.
    expect(copies).toMatchObject([{ editState: 'added', recguid: row.data.specguid }])
    // With the same guid, both contracts would share one picture.
    expect(copies[0]?.guid).not.toBe(picture?.guid)
    // Goods with `productid` 0 get a new `specguid`, since nothing else tells them from the
    // original's. A real product keeps its own.
    expect(row.data.specguid === goods.specguid).toBe(goods.productid > 0)
    expect(row.data._imageid).toBeUndefined()
  })
})
