/*
 * Follows goods and money from bill to bill on the sample server: quotation, contract, purchase or
 * production, shipment, settlement, inspection and stock. A typical test fills a page, saves it,
 * has boss approve it and opens the next bill with the saved one as its source; it then compares
 * what the server has stored. The signed-in user is shared by all helpers, so each test signs in
 * first. Amounts are compared as worked numbers, and importing the same source again shows whether
 * goods would be counted twice.
 */
import { expect, test, vi } from 'vitest'
import { currentSession, login, startSignedInSession } from '@/core/session'
import type { ModuleDefinition } from '@/bills/definition'
import { overlay } from '@/ui/overlay'
import { pages } from '@/ui/page-stack/pages'
import { inspection as inspectionData } from '../../sample-server/data/modules/inspection.ts'
import type { BillModule } from '../../sample-server/data/modules/module.ts'
import { production as productionData } from '../../sample-server/data/modules/production.ts'
import { purchase as purchaseData } from '../../sample-server/data/modules/purchase.ts'
import { quotation as quotationData } from '../../sample-server/data/modules/quotation.ts'
import { sale as saleData } from '../../sample-server/data/modules/sale.ts'
import { settlement as settlementData } from '../../sample-server/data/modules/settlement.ts'
import { shipment as shipmentData } from '../../sample-server/data/modules/shipment.ts'
import { partOf } from '../../tests/unit/bill-parts.ts'
import {
  addGoods,
  choose,
  editBill,
  fieldOf,
  firstOf,
  goodsOf,
  type,
} from '../../tests/unit/edited-bill.ts'
import { connectSampleServer } from '../../tests/unit/sample-server.ts'
import inspection, { inspectionReports } from './inspection'
import production from './production'
import purchase from './purchase'
import quotation from './quotation'
import sale from './sale'
import settlement from './settlement'
import shipment from './shipment'
import { inboundBills } from './warehouse/inbound'
import inboundNotice from './warehouse/inbound-notice'
import { outboundBills } from './warehouse/outbound'

const server = await connectSampleServer()
// Going to another page resolves at once and opens nothing, so a step that moves on cannot hold up
// a test.
vi.spyOn(pages, 'push').mockResolvedValue(undefined)

const signIn = async (user: string) => startSignedInSession(await login('demo123', user))
type Page = Awaited<ReturnType<typeof editBill>>

/** What is stored of a new bill. */
async function save(page: Page, module: BillModule) {
  // The engine has to finish first, or the bill could be stored with amounts that do not yet match
  // what was typed. The message is checked at once, so a refused save fails here and not at some
  // later comparison. The new bill is taken as the last one in the store, which suits a save that
  // creates a bill.
  await page.edited.engine?.finishCalculation()
  await page.save()
  expect(overlay.content?.text).toBe('common.save_success')
  const records = server.store.recordsOf(module)
  const bill = records.all.at(-1) ?? {}
  // rowsOf asks the store each time it is called. A test can therefore keep it and read the rows
  // again after later saves of the same bill, as those of settlements and of stored orders do.
  return { bill, rowsOf: (table: string) => records.rowsOf(table, bill) }
}

/**
 * The id -1 stands for a bill that is not stored yet; the source tells the page which stored bill
 * to take over and by which kind of import.
 */
const makeFrom = (module: ModuleDefinition, importKind: number, { id }: { id?: unknown }) =>
  editBill(module, -1, { source: { importKind, ids: [`${id}`] } })

async function approve({ approvalType }: BillModule, { id }: { id?: unknown }) {
  await signIn('boss')
  // The two results are sent in this order, each as a request of its own. Afterwards boss is still
  // signed in, so a test that goes on as somebody else has to sign in again.
  for (const result of [1, 4]) {
    const data = { audit_type: approvalType, flow_id: 1, reviewer: 'boss', bill_ids: [id], result }
    await currentSession().writeData('review/exec', { data })
  }
}

test('a deal keeps its terms from the quotation to the settlement, and nothing of it is done twice', async () => {
  await signIn('xuhan')
  const offer = await editBill(quotation)
  await choose(offer.head, 'custname', 'Istafield')
  await choose(offer.head, 'moneykindid', 'USD')
  await offer.edited.imports.runImport(160003, 'spec-11900')
  type(firstOf(offer), { goodsnum: '100', price: '6.5' })
  const quoted = await save(offer, quotationData)

  const contract = await makeFrom(sale, 170002, quoted.bill)
  type(contract.head, { remark: 'pays late' })
  const cost = partOf(contract.bill, 'cost')
  const card = cost.openCard()
  if (!card) throw new Error('no costs')
  await contract.edited.prepareRow(cost, card)
  type(card, { discountrate: '7.5', commrate: '3' })
  const sold = await save(contract, saleData)
  // 3 % of 650 are 19.50, and 7.5 % of the rest 47.29.
  const net = { productsum: 650, commamt: 19.5, discountamt: 47.29, contractamt: 583.21 }
  // What remains is 650 − 19.50 − 47.29 = 583.21. The same row is expected again in the shipment
  // and in the settlement, so the terms have to come over unchanged.
  expect(sold.rowsOf('cost')).toMatchObject([net])
  await approve(saleData, sold.bill)

  const order = await makeFrom(purchase, 210106, sold.bill)
  await choose(order.head, 'custname', '有限公司')
  const bought = await save(order, purchaseData)
  const { contractno } = sold.bill
  // What is said of the customer is no business of the supplier.
  expect(bought.bill).toMatchObject({ moneykind: '1', totalprice: 5478, remark: '' })
  // One hundred pieces at 54.78 make 5478: the order has a price of its own, not the 6.50 at which
  // the contract sells. The number of the contract stays with the row.
  expect(bought.rowsOf('product')).toMatchObject([{ price: 54.78, amount: 5478, contractno }])
  for (const [module, importKind] of [
    [purchase, 210106],
    [production, 200005],
  ] as const) {
    // The first order has taken all 100 pieces, so neither a second purchase nor a production
    // order may find goods left in this contract.
    const again = await makeFrom(module, importKind, sold.bill)
    expect(goodsOf(again).recordsOf()).toEqual([])
  }

  const shipped = await save(await makeFrom(shipment, 300101, sold.bill), shipmentData)
  expect(shipped.rowsOf('cost')).toMatchObject([net])
  await approve(shipmentData, shipped.bill)
  const settled = await save(await makeFrom(settlement, 310203, shipped.bill), settlementData)
  expect(settled.rowsOf('cost')).toMatchObject([net])
  expect(goodsOf(await makeFrom(settlement, 310203, shipped.bill)).recordsOf()).toEqual([])
})

test('what is sold by the carton is packed in as many, and bought for what all its pieces cost', async () => {
  await signIn('boss')
  const contract = await editBill(sale)
  await choose(contract.head, 'custname', 'Istafield')
  await choose(contract.head, 'moneykindid', 'USD')
  await contract.edited.imports.runImport(170003, 'spec-11900')
  type(firstOf(contract), { goodsunit: 'CTN', unitrate: '24', goodsnum: '20', price: '200' })
  const sold = await save(contract, saleData)
  // Twenty cartons of 24 hold 20 × 24 = 480 pieces. The price of 200 is that of a carton, so the
  // amount is 20 × 200 = 4000, and piecenum counts the 20 cartons, not the 480 pieces.
  const cartons = { goodsunit: 'CTN', goodsnum: 20, stdunit: 'PC', stdnum: 480, piecenum: 20 }
  expect(sold.rowsOf('product')).toMatchObject([{ ...cartons, amount: 4000 }])
  await approve(saleData, sold.bill)

  const order = await makeFrom(purchase, 210106, sold.bill)
  await choose(order.head, 'custname', '有限公司')
  const bought = await save(order, purchaseData)
  // The price to buy at is 54.78 for a piece, so a carton costs 24 × 54.78 = 1314.72.
  expect(bought.rowsOf('product')).toMatchObject([{ ...cartons, price: 24 * 54.78 }])
})

test('a proposed price is that of the unit, and a typed one stays', async () => {
  await signIn('boss')
  const offer = await editBill(quotation)
  await choose(offer.head, 'custname', 'Istafield')
  await choose(offer.head, 'moneykindid', 'USD')
  await offer.edited.imports.runImport(160003, 'spec-11900')
  const row = firstOf(offer)
  // The price is read after the row is finished and the engine has come to rest; read earlier, it
  // could still be the one for the former unit.
  const priceFor = async (values: Record<string, string>) => {
    type(row, values)
    await row.finish()
    await offer.edited.engine?.finishCalculation()
    return row.data.price
  }
  // A piece is offered at 9.79, so a carton of 24 gets 24 × 9.79 = 234.96, and going back to PC
  // gives 9.79 again. Once 200 is typed, no proposal may replace it: with 12 pieces to the carton
  // that would be 117.48, but 200 has to stay.
  expect(await priceFor({ goodsunit: 'CTN', unitrate: '24' })).toBe(234.96)
  expect(await priceFor({ goodsunit: 'PC' })).toBe(9.79)
  expect(await priceFor({ goodsunit: 'CTN', price: '200' })).toBe(200)
  expect(await priceFor({ unitrate: '12' })).toBe(200)
})

test.each([
  { name: 'bought', module: purchase, importKind: 210106, later: [1801, 2000, 2101] },
  { name: 'made', module: production, importKind: 200005, later: [1801, 2000, 2101] },
  { name: 'sent', module: outboundBills.sale, importKind: 633101, later: [6330, 6331] },
] as const)('what is $name for several contracts names all of them', async (bill) => {
  const { module, importKind, later } = bill
  await signIn('boss')
  const contracts = server.store.recordsOf(saleData)
  // leftBy makes a function that reduces rows to those with something left, as seen from the given
  // kinds of later bills. Contracts where it returns an empty list are passed over here, and one
  // of them is used further down.
  const leftOf = server.store.leftBy([...later])
  const [first = {}, ...others] = contracts.heads
    .filter((one) => one.execstatus === '1' && leftOf(contracts.rowsOf('product', one)).length)
    .slice(0, 6)
  const { custid, custname, _custname, moneykindid } = first
  const page = await makeFrom(module, importKind, first)
  for (const other of others) {
    // Each further contract gets the customer and the currency of the first before it is imported,
    // so that a difference in these cannot keep it out of the same bill.
    contracts.put({ ...other, custid, custname, _custname, moneykindid })
    await page.edited.imports.importRecords(importKind, { ids: [`${other.id}`] })
  }
  // Others have all goods of this one.
  const usedUp = contracts.heads.find((one) => !leftOf(contracts.rowsOf('product', one)).length)
  await page.edited.imports.importRecords(importKind, { ids: [`${usedUp?.id}`] })
  const numbers = [first, ...others].map(({ contractno }) => contractno)
  // join without an argument puts commas between the numbers, in the order of the imports. The
  // number of the used-up contract must be missing, since there was nothing to take from it.
  expect(page.head.data.contractno).toBe(numbers.join())
})

test.each([
  { name: 'inspected', module: inspection, importKind: 240011, later: [] },
  { name: 'announced', module: inboundNotice, importKind: 630102, later: [6301, 6312, 6321] },
] as const)('what is $name of several purchases names all of them', async (bill) => {
  const { module, importKind, later } = bill
  await signIn('boss')
  const orders = server.store.recordsOf(purchaseData)
  const leftOf = server.store.leftBy([...later])
  const [first = {}, ...others] = orders.heads
    .filter((one) => one.execstatus === '1' && leftOf(orders.rowsOf('product', one)).length)
    .slice(0, 3)
  const { custid, custname, _custname, moneykind } = first
  const page = await makeFrom(module, importKind, first)
  for (const other of others) {
    orders.put({ ...other, custid, custname, _custname, moneykind })
    await page.edited.imports.importRecords(importKind, { ids: [`${other.id}`] })
  }
  const numbers = [first, ...others].map(({ stockno }) => stockno)
  expect(page.head.data.stockno).toBe(numbers.join())
  // The keys are spread into arguments before the removal starts, so the map does not shrink while
  // it is read. With the goods gone, the numbers of their purchases have to go too: after one more
  // import the head names numbers[1] alone, which belongs to others[0].
  goodsOf(page).removeRecords(...goodsOf(page).table.rows.keys())
  await page.edited.imports.importRecords(importKind, { ids: [`${others[0]?.id}`] })
  expect(page.head.data.stockno).toBe(numbers[1])
})

test('purchases that two users add to an inspection are all named, and so is one that comes after them', async () => {
  await signIn('boss')
  const orders = server.store.recordsOf(purchaseData)
  const running = orders.heads.filter((one) => one.execstatus === '1').slice(0, 4)
  const [first = {}, ...others] = running
  // They differ in nothing that one would have to decide.
  for (const { id, stockno, recguid } of others) orders.put({ ...first, id, stockno, recguid })
  const [second, third, fourth] = others.map(({ id }) => `${id}`)
  const { bill } = await save(await makeFrom(inspection, 240011, first), inspectionData)
  const id = Number(bill.id)
  // Both pages are opened before either saves, so each knows the inspection with the first
  // purchase alone. Theirs adds the second. Mine adds the third, is refused once with err_code 1,
  // takes up the fourth and is saved again. The stored list has to read first, second, third,
  // fourth, with no gap and no repetition from the refused attempt.
  const [theirs, mine] = [await editBill(inspection, id), await editBill(inspection, id)]
  const add = (page: typeof mine, order = '') =>
    page.edited.imports.importRecords(240011, { ids: [order] })
  await add(theirs, second)
  await add(mine, third)
  await theirs.save()
  server.disturb('inspect/save', { body: '{"err_code":1}' })
  await mine.save()
  server.disturb('inspect/save')
  await add(mine, fourth)
  await mine.save()
  const stored = server.store.recordsOf(inspectionData).find(id)
  expect(stored?.stockno).toBe(running.map(({ stockno }) => stockno).join())
})

test.each([
  ['a supplier', 1],
  ['nobody else', 0],
])('an inspection of what %s has made is told so', async (_, producetype) => {
  await signIn('boss')
  const orders = server.store.recordsOf(productionData)
  const order = orders.heads.find((one) => one.producetype === producetype && one.status === '0')
  const { head } = await makeFrom(inspection, 240012, order ?? {})
  // With producetype 1 the factory of the order is the supplier, and its id is expected in both
  // fields; with 0 the name still comes over, but the ids count as 0, also where a field is not
  // set.
  const supplier = producetype ? order?.factoryid : 0
  expect(head.data.supplyername).toBe(order?.factoryname)
  expect([Number(head.data.supplyerid ?? 0), Number(head.data._supplyername ?? 0)]).toEqual([
    supplier,
    supplier,
  ])
})

test('a carton comes into stock for what its pieces cost, also by somebody who may not see costs', async () => {
  await signIn('warehouse')
  const page = await editBill(inboundBills.other)
  await page.edited.imports.runImport(631601, 'spec-11900')
  const row = firstOf(page)
  await page.edited.engine?.finishCalculation()
  expect(row.data.price).toBe(54.78)
  await choose(row, 'goodsunit', 'CTN')
  type(row, { num: '2', unitrate: '12' })
  await page.edited.engine?.finishCalculation()
  // A carton of 12 costs 12 × 54.78 = 657.36, and two of them make 1314.72. The price was 54.78
  // before the unit changed, so it has to be converted and not kept.
  expect(row.data).toMatchObject({ price: 657.36, amount: 1314.72 })
})

test('fees and agreed sums go with the first goods, also free ones, and what is agreed later with the next', async () => {
  await signIn('boss')
  const contracts = server.store.recordsOf(saleData)
  // This is a function because the shipments saved below change what is left, and each round has
  // to ask again.
  const leftOf = () => server.store.leftBy([3000, 3001])
  const isOpen = leftOf()
  const sold =
    contracts.heads.findLast((one) => {
      const goods = contracts.rowsOf('product', one)
      return one.execstatus === '1' && goods.length > 1 && isOpen(goods).length === goods.length
    }) ?? {}
  const [free, ...others] = contracts.rowsOf('product', sold)
  // The first goods get a price and an amount of 0, so a share reckoned from their value would
  // come to nothing. The agreed sums have to come along all the same.
  contracts.putRows('product', sold, [{ ...free, price: 0, amount: 0 }, ...others])
  const [cost] = contracts.rowsOf('cost', sold)
  const freight = { chargetype: '301', moneykind: sold.moneykindid }
  const ofContract = { ...freight, contractno: sold.contractno, contractid: sold.id }
  const agreed = { discountamt: 20, commamt: 12.5, commmoneyone: 8, commmoneytwo: 3 }
  const raised = { ...agreed, commamt: 112.5 }
  const none = { discountamt: 0, commamt: 0, commmoneyone: 0, commmoneytwo: 0 }
  const shipped = []
  // Each round sets what the contract has agreed by then and ships goods that are still open. The
  // first brings everything: commamt 12.5 and the fee of 150. Then commamt is raised to 112.5, so
  // the second brings 112.5 − 12.5 = 100 and the new fee of 50. In the third nothing is new, so
  // the sums are 0 and there are no fees.
  for (const { sums, fees, brought, broughtFees } of [
    { sums: agreed, fees: [150], brought: agreed, broughtFees: [150] },
    { sums: raised, fees: [150, 50], brought: { ...none, commamt: 100 }, broughtFees: [50] },
    { sums: raised, fees: [150, 50], brought: none, broughtFees: [] },
  ]) {
    contracts.putRows('cost', sold, [{ ...cost, ...sums, caldiscounttype: 3 }])
    const rows = fees.map((amount, index) => ({
      ...freight,
      amount,
      id: index + 1,
      mainid: sold.id,
    }))
    contracts.putRows('fee', sold, rows)
    const [next] = leftOf()(contracts.rowsOf('product', sold))
    const source = { importKind: 300101, ids: [`${sold.id}`], rowIds: [`${next?.id}`] }
    const page = await editBill(shipment, -1, { source })
    type(firstOf(page), { goodsnum: '1' })
    // What is written by hand can be corrected at once.
    expect(fieldOf(firstOf(page, 'cost'), 'discountamt').is_readonly).toBe(false)
    const { bill, rowsOf } = await save(page, shipmentData)
    const contractfeesum = broughtFees.reduce((sum, amount) => sum + amount, 0)
    expect(rowsOf('cost')).toMatchObject([{ ...brought, contractfeesum }])
    expect(rowsOf('fee')).toMatchObject(broughtFees.map((amount) => ({ ...ofContract, amount })))
    shipped.push(`${bill.id}`)
  }
  const [first, ...later] = shipped
  const all = await makeFrom(settlement, 310203, { id: first })
  for (const id of later) await all.edited.imports.importRecords(310203, { ids: [id] })
  const { rowsOf } = await save(all, settlementData)
  // The three shipments add up to the terms of the contract again: commamt 12.5 + 100 + 0 = 112.5
  // and discountamt 20 + 0 + 0 = 20, with each fee there once.
  expect(rowsOf('cost')).toMatchObject([raised])
  expect(rowsOf('fee')).toMatchObject([{ amount: 150 }, { amount: 50 }])
})

test.each([
  { when: 'at the same time', isLost: false },
  { when: 'after a save without an answer', isLost: true },
])('discounts by sum that two users add to a settlement count once: $when', async ({ isLost }) => {
  await signIn('boss')
  const shipments = server.store.recordsOf(shipmentData)
  const leftOf = server.store.leftBy([3102])
  const found = shipments.heads.filter((one) => {
    const goods = shipments.rowsOf('product', one)
    return one.execstatus === '1' && leftOf(goods).length === goods.length
  })
  const [first = {}, second = {}, third = {}] = found
  const { custid, custname, _custname, linker, _linker, linkemail, moneykind } = first
  const sameCustomer = { custid, custname, _custname, linker, _linker, linkemail, moneykind }
  // With 1, 20 and 300 the total tells which shipments were counted: 321 has each of them once,
  // 621 would have the third twice, and 301 would lack the second.
  for (const [shipped, discountamt] of [
    [first, 1],
    [second, 20],
    [third, 300],
  ] as const) {
    shipments.put({ ...shipped, ...sameCustomer })
    const [cost] = shipments.rowsOf('cost', shipped)
    shipments.putRows('cost', shipped, [{ ...cost, caldiscounttype: 3, discountamt }])
  }
  const { bill, rowsOf } = await save(await makeFrom(settlement, 310203, first), settlementData)
  const id = Number(bill.id)
  const mine = await editBill(settlement, id)
  await mine.edited.imports.importRecords(310203, { ids: [`${third.id}`] })
  // When the answer is lost, the server has the third shipment but the page has not learnt so, and
  // its save at the end sends it once more. In the other case the import stays unsaved while
  // theirs is opened, filled and saved.
  if (isLost) {
    server.disturb('settlement/save', { loseAnswer: true })
    await mine.save()
    server.disturb('settlement/save')
  }
  const theirs = await editBill(settlement, id)
  await theirs.edited.imports.importRecords(310203, { ids: [`${second.id}`] })
  await theirs.save()
  await mine.save()
  expect(rowsOf('cost')).toMatchObject([{ discountamt: 321 }])
})

test('goods that are added to a stored order count in its costs, also if it had none', async () => {
  await signIn('buyer')
  const begun = await editBill(purchase)
  await choose(begun.head, 'custname', '余姚市绿源厨具')
  const { bill, rowsOf } = await save(begun, purchaseData)
  const order = await editBill(purchase, Number(bill.id))
  // Opening a stored order must not make it look changed, even if it has no goods. Those added
  // next come to 3 × 2.5 = 7.5, which the costs have to show although the order was first saved
  // empty.
  expect(order.isModified).toBe(false)
  await addGoods(order, { goodscode: 'X1', goodsunit: 'PC', goodsnum: '3', price: '2.5' })
  await order.save()
  expect(rowsOf('cost')).toMatchObject([{ productsum: 7.5, contractamt: 7.5 }])
})

test('what an inspection has found is written down once the inspection is approved', async () => {
  await signIn('buyer')
  const bought = server.store.recordsOf(purchaseData).heads.find((bill) => bill.execstatus === '1')
  const { bill, rowsOf } = await save(
    await makeFrom(inspection, 240011, bought ?? {}),
    inspectionData,
  )
  await approve(inspectionData, bill)
  // approve has left boss signed in, so the buyer has to come back to write the report. It opens
  // under the id of the inspection, and the remark is then read from the rows of that same bill.
  await signIn('buyer')
  const report = await editBill(inspectionReports, Number(bill.id))
  type(firstOf(report, 'report'), { remark: 'scratched' })
  await report.save()
  expect(rowsOf('report')[0]?.remark).toBe('scratched')
})
