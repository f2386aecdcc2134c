/*
 * Starts one sample server for all tests and looks at it from two sides: over HTTP, with the token
 * of one of three users, and straight through its store, where tests put records that the answers
 * then have to reflect. Nothing is reset in between, so what one test buys, renames or disables is
 * still so for those after it. Tests therefore often make records of their own under the next free
 * id, or read what is there first and compare with that.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { followUpKinds } from './data/follow-ups.ts'
import { billModules } from './data/modules/index.ts'
import { customer } from './data/modules/customer.ts'
import { moduleOf, type Row } from './data/modules/module.ts'
import { sale } from './data/modules/sale.ts'
import { supplierPartner } from './data/partners.ts'
import { products } from './data/products.ts'
import { startSampleServer, type SampleServer } from './server.ts'

let server: SampleServer
/**
 * Filled by beforeAll and read by post(). A user who is not in it sends an empty token, as the
 * login itself does; whoever a test acts for must therefore be among the names logged in below.
 */
const tokens: Record<string, string> = {}

beforeAll(async () => {
  server = await startSampleServer()
  for (const user_name of ['boss', 'luoying', 'xuhan']) {
    const credentials = { app_id: 'app', user_name, password: 'demo123' }
    tokens[user_name] = `${(await post('', 'login', credentials)).result.token}`
  }
})
afterAll(() => server.close())

/**
 * Gives the records that the server itself works with, so that a test can bring about a state
 * without saving through the API. An unknown id fails here, with its number, and not later at some
 * missing field.
 */
function recordsOf(id: number) {
  const module = moduleOf(id)
  if (!module) throw new Error(`no module ${id}`)
  return server.store.recordsOf(module)
}

/**
 * Gives back the parsed answer whatever the HTTP status is; tests look at its err_code and
 * err_msg. The language is fixed because some of them compare the English wording of a refusal.
 */
async function post(user: string, path: string, body: object) {
  const response = await fetch(`http://127.0.0.1:${server.port}/app/v1/${path}`, {
    method: 'POST',
    headers: { 'content-type': 'application/json', language: 'en', token: tokens[user] ?? '' },
    body: JSON.stringify(body),
  })
  return response.json()
}

const page = { page_size: 5, page_index: 1, device: 0, op_codes: [], date_range: ['', ''] }
const bills = billModules.filter(({ moduleId, boxes }) => boxes.length && moduleId !== 900)

// The name in each pair goes into the title of the test, the module into its body. `as const`
// keeps the pairs tuples, so that both parameters have their own types.
test.each(bills.map((module) => [module.module, module] as const))(
  'the bills of %s are listed, found and shown with all that stands below them',
  async (name, { moduleId, idField, numberField, listPath, formulaKind, main }) => {
    const ask = async (path: string, body: object) => {
      const { err_msg, result } = await post('boss', path, body)
      // The path is compared along with the message, so that a failure tells which of the many
      // requests has gone wrong.
      expect([path, err_msg]).toEqual([path, ''])
      return result
    }
    const rows: Row[] = await ask(`${name}/${listPath}`, { module_id: moduleId, ...page })
    const [row = {}] = rows
    const query = { module_id: moduleId, query_kind: moduleId * 100 + 1 }
    // The number of the first bill in the list has to lead the quick search back to the same bill,
    // and the bill fetched by its id has to bear that number again.
    const value = row[numberField]
    const quick = { ...query, value, page_size: 5, page_index: 0 }
    expect((await ask(`${name}/quick-query`, quick))[0]?.[idField]).toBe(row[idField])
    const bill_id = row[idField]
    expect((await ask(`${name}/get`, { bill_id }))[numberField]).toBe(value)
    const goods = main.sub.find((group) => group.name === 'product')
    // Goods that have a path of their own are not to be had under "product", so they are not asked
    // for here.
    if (goods?.path === undefined && goods) {
      expect((await ask(`${name}/product`, { bill_id })).length).toBeGreaterThan(0)
    }
    // Inspections have two structures, one for each style, where the other modules have a single
    // one. Both cases become a list, so that the checks below are the same.
    const structures =
      name === 'inspect'
        ? [
            await ask('inspect/structure-ex', { style: 0 }),
            await ask('inspect/structure-ex', { style: 1 }),
          ]
        : [await ask(`${name}/structure`, {})]
    expect(structures.map((structure) => structure.name)).toContain(main.name)
    // Taken together, the structures must have as many fixed forms as the module has groups; for
    // inspections the two styles share them out.
    expect(structures.flatMap(({ sub }) => sub.fix_form)).toHaveLength(main.sub.length)
    // The answer itself is not looked at, as ask() already checks that there was no error. A
    // module without a formula kind of its own uses its number times 100 plus 1: 1700 gives
    // 170001.
    await ask('formula/get', { module_id: moduleId, kind_id: formulaKind ?? moduleId * 100 + 1 })
  },
)

test.each(['sale', 'invoice'])(
  'the goods of a %s are summed up by fields they have',
  async (name) => {
    const module = billModules.find((one) => one.module === name)
    const goods = module?.main.sub.find((group) => group.name === 'product')
    // The field names of the first form of the goods, against which the schemes are held.
    const known = goods?.forms[0]?.fields.map((field) => field.name)
    const { result } = await post('boss', 'common/sum-condition', { module_id: module?.moduleId })
    // A scheme has its fields in one string, joined by commas. The form may well have more fields
    // than a scheme sums up, but must not lack one of them.
    for (const { fields } of result.scheme)
      expect(known).toEqual(expect.arrayContaining(fields.split(',')))
  },
)

test('who may only buy accessories makes nothing else, but changes what others have made', async () => {
  // The four asterisks in stockno are places that the server has to fill: the saved number must
  // begin in the same way and end in four digits.
  const fields = {
    stockno: 'PO1-2403****',
    __stockno: '2101\\1',
    signdate: '2024-03-05 00:00:00',
    custid: 30_001,
    custname: '永康市锐锋厨具有限公司',
    opcode: 'luoying',
    moneykind: '1',
  }
  // An id of -1 makes a new bill, and the edit mode has to go with it: 1 for a new one, 2 for a
  // change. The stock type is what the test varies, 1 for accessories and 0 for goods.
  const save = (stocktype: number, bill_id = -1, user = 'luoying') =>
    post(user, 'purchase/save', {
      bill_id,
      data: { edit_mode: bill_id > 0 ? 2 : 1, fields: { ...fields, stocktype }, custom_fields: [] },
    })
  const { result } = await save(1)
  // The answer has the id of the bill first and its number second. The id is needed below to
  // change the same bill.
  expect(result[1].value).toMatch(/^PO1-2403\d{4}$/)
  expect((await save(0)).err_code).toBe(403)
  // Turning one's own purchase of accessories into one of goods is refused as well; otherwise the
  // rule could be got round in two steps.
  expect((await save(0, result[0].value)).err_code).toBe(403)
  // A purchase of goods made by another user is a different matter: it has its type already, so
  // luoying may save a change to it.
  const { result: others } = await save(0, -1, 'boss')
  expect((await save(0, others[0].value)).err_code).toBe(0)
})

test('what has been bought of a contract is not offered again', async () => {
  const list = { fix: 0, task_id: 7 }
  // The contracts for which something is still to be bought. It is asked at the start to pick one,
  // and at the end to see that this one has gone.
  const waiting = async (): Promise<Row[]> => {
    const range = { date_field: 'createtime', date_range: ['', ''], page_size: 100, page_index: 1 }
    const { err_msg, result } = await post('boss', 'purchase/task-batch', { ...list, ...range })
    expect(err_msg).toBe('')
    return result
  }
  const [contract] = await waiting()
  const bill_id = `${contract?.id}`
  // Asks the server anew at each call, so that two calls with a purchase in between show what the
  // purchase has taken.
  const left = async (): Promise<Row[]> =>
    (await post('boss', 'purchase/task-product', { ...list, bill_id })).result
  // What ties a purchase to the contract is sourceguid, which repeats the recguid of the
  // contract's row. Without it the server could not tell what the goods were bought for, and the
  // rest would stay as it was.
  const buy = async (row: Row | undefined, goodsnum: unknown) => {
    const head = { stockno: `PO-${goodsnum}`, signdate: '2024-03-05 00:00:00', custid: 30_001 }
    const fields = { ...head, custname: 'x', opcode: 'boss', moneykind: '1', stocktype: 0 }
    const line = { sourceguid: row?.recguid, recguid: `bought-${goodsnum}`, goodscode: 'x' }
    const goods = { ...line, goodsunit: 'PC', price: 1, goodsnum }
    const product = [{ edit_mode: 1, fields: goods, custom_fields: [] }]
    const data = { edit_mode: 1, fields, custom_fields: [], product }
    expect((await post('boss', 'purchase/save', { bill_id: -1, data })).err_msg).toBe('')
  }
  const rows = await left()
  await buy(rows[0], 5)
  // A row that had 100 pieces must offer 95 now.
  expect((await left())[0]?.goodsnum).toBe(Number(rows[0]?.goodsnum) - 5)
  const condition = { field_name: 'ID', data: [bill_id] }
  const asked = {
    import_detail_id: 21010602,
    condition: { ...condition, field_name: 'contractid' },
  }
  // The import finds the goods by another way, the id of the contract, and has to come to the same
  // rest as the list of tasks.
  const { result: imported } = await post('boss', 'import/data', asked)
  expect(imported[0].goodsnum).toBe(Number(rows[0]?.goodsnum) - 5)

  // The rows are read once, before the first of these purchases. Each is then bought with all that
  // it has left, after which the contract has nothing to offer and must be gone from the list.
  for (const row of await left()) await buy(row, row.goodsnum)
  expect((await waiting()).map(({ id }) => id)).not.toContain(contract?.id)
})

test('an invoice notice names the factory that has supplied all of the declared goods', async () => {
  const declarations = recordsOf(3101)
  // Takes the last declaration that has the execution status '1' and uses its first row of goods
  // as the pattern for those made below.
  const declared = declarations.all.findLast(({ execstatus }) => execstatus === '1') ?? {}
  const [row = {}] = declarations.rowsOf('product', declared)
  const condition = { field_name: 'ID', data: [`${declared.id}`] }
  // Replaces the goods of the declaration by one row for each product given, with an id of its
  // own, and then imports the declaration into an invoice notice to see which factory comes with
  // it.
  const factoryOf = async (...supplied: typeof products) => {
    const rows = supplied.map(({ id }) => ({ ...row, productid: id, recguid: `new-${id}` }))
    declarations.putRows('product', declared, rows)
    const { result } = await post('boss', 'import/data', { import_detail_id: 31030101, condition })
    return result[0].signfactoryname
  }
  const [first, second] = products
  if (!first || !second) throw new Error('no products')
  // With one supplier for both products the last check could not tell anything, so this is made
  // sure of first.
  expect(first.supplierId).not.toBe(second.supplierId)
  expect(await factoryOf(first)).toBe(supplierPartner(first.supplierId)?.name)
  // Goods from two suppliers have no single factory, and the name stays empty instead of being
  // that of the first.
  expect(await factoryOf(first, second)).toBe('')
})

test('what was checked comes in once, the accepted goods apart from the rejected', async () => {
  const [checks, inbound] = [recordsOf(6321), recordsOf(6315)]
  // The id is taken before the record is put, as the goods have to carry it in examineid, by which
  // the import looks for them.
  const head = { id: checks.nextId, status: '0', execstatus: '1' }
  const goods = { examineid: head.id, recguid: 'checked', goodsnum: 50, price: 2, grossweight: 10 }
  checks.put(head)
  checks.putRows('product', head, [{ ...goods, eligiblenum: 45, uneligiblenum: 5 }])
  // The kind 631502 offers what was accepted and 631501 what was rejected. The number of the
  // import detail is the kind times 100 plus 2, so 631502 gives 63150202.
  const offered = async (kind: number): Promise<Row[]> => {
    const condition = { field_name: 'examineid', data: [`${head.id}`] }
    return (await post('boss', 'import/data', { import_detail_id: kind * 100 + 2, condition }))
      .result
  }
  const [accepted] = await offered(631502)
  // Of 50 checked pieces 45 were accepted: at a price of 2 they come to 90, and of the weight of
  // 10 they get 45/50, which is 9. The 5 rejected ones get the rest, 10 and 1.
  expect(accepted).toMatchObject({ goodsnum: 45, amount: 90, grossweight: 9 })
  expect(await offered(631501)).toMatchObject([{ goodsnum: 5, amount: 10, grossweight: 1 }])
  const bill = { id: inbound.nextId, status: '0', execstatus: '0' }
  inbound.put(bill)
  // Receives all of the accepted goods under the recguid with which they were offered. The
  // rejected ones come from the same checked row but must still be there, so the two are counted
  // apart.
  inbound.putRows('product', bill, [{ sourceguid: accepted?.recguid, num: 45 }])
  expect(await offered(631502)).toEqual([])
  expect(await offered(631501)).toMatchObject([{ goodsnum: 5 }])
})

// With no warehouse in the head, the goods decide: two of the three rows name 3, and 3 is stored,
// as a number. A head that already names 2 keeps it, even though the goods name 3.
test.each([
  ['has it in its head, too', '', ['1', '3', '3'], 3],
  ['keeps another one that its head names', '2', ['3'], '2'],
])('a bill whose goods name their warehouse %s', async (_, storageid, warehouses, stored) => {
  // The number is RK-3 in one case and RK-1 in the other, so the last check can tell that the
  // newest record is the bill just saved.
  const instoreno = `RK-${warehouses.length}`
  const fields = { instoreno, instoredate: '2024-03-05 00:00:00', opcode: 'boss', storageid }
  const goods = { goodscode: 'x', goodsunit: 'PC', num: 1, price: 1 }
  const product = warehouses.map((instorageid) => ({
    edit_mode: 1,
    fields: { ...goods, instorageid },
    custom_fields: [],
  }))
  const data = { edit_mode: 1, fields, custom_fields: [], product }
  expect((await post('boss', 'purchaseInstore/save', { bill_id: -1, data })).err_msg).toBe('')
  expect(recordsOf(6312).all.at(-1)).toMatchObject({ instoreno, storageid: stored })
})

test('what is approved together takes no more than there is, or none of it is approved', async () => {
  const outbound = recordsOf(6331)
  // More than 100 in one place is enough for each of the two bills below when it is taken alone.
  const [entry] = server.store.stock.entries.filter(({ quantity }) => quantity > 100)
  if (!entry) throw new Error('there is no stock')
  const { placeId: locationid, warehouseId: instorageid, lotNo: lotno } = entry
  // Puts a bill that is still to be approved. Its goods name the warehouse and the lot, and a row
  // of "location" names the place; the two belong together by their recguid. A unit rate of 1
  // makes the number of goods and the number in stock the same.
  const ship = (goodsnum: number) => {
    const id = outbound.nextId
    const recguid = `shipped ${id}`
    const bill = { id, opcode: 'boss', status: '0', approvestatus: '1', execstatus: '0' }
    outbound.put(bill)
    const row = { ...entry.row, recguid, goodsnum, unitrate: 1, instorageid, lotno }
    outbound.putRows('product', bill, [row])
    outbound.putRows('location', bill, [{ recguid, locationid, stocknum: goodsnum }])
    return id
  }
  const approve = (bill_ids: number[]) =>
    post('boss', 'review/exec', { audit_type: 633101, reviewer: 'boss', bill_ids, result: 4 })
  // With 150 in stock, the bills take 140 and 11. Each would fit alone, but together they need
  // 151, one more than there is.
  const bills = [ship(entry.quantity - 10), ship(11)]
  // The first bill would leave 10, too few for the 11 of the second. The first must not be
  // approved either, which the stored statuses show.
  expect((await approve(bills)).err_msg).toContain('only 10 in stock')
  expect(bills.map((id) => outbound.find(id)?.approvestatus)).toEqual(['1', '1'])
  // On its own the second bill passes, so it was refused merely because of the other one.
  expect((await approve(bills.slice(1))).err_code).toBe(0)
})

test('a bill that is broken off keeps no more than what others have made of it', () => {
  const [tasks, orders] = [recordsOf(1801), recordsOf(2101)]
  // Asks what tasks have left of a sold row of 10 pieces, with 6 to a carton and therefore 2
  // cartons. Rows of which nothing is left do not come back at all.
  const left = () =>
    server.store
      .leftBy([1801])([{ recguid: 'sold', goodsnum: 10, packagenum: 6, piecenum: 2 }])
      .map(({ goodsnum, piecenum }) => [goodsnum, piecenum])
  const task = { id: tasks.nextId, status: '0', execstatus: '1' }
  tasks.put(task)
  tasks.putRows('product', task, [{ recguid: 'planned', sourceguid: 'sold', goodsnum: 10 }])
  const order = { id: orders.nextId, status: '0', execstatus: '1' }
  orders.put(order)
  // The order hangs on the task's row and not on the sold one, so what it takes has to be followed
  // over two steps: from "sold" to "planned" and on to the order. One unit of it stands for 4
  // pieces.
  orders.putRows('product', order, [{ sourceguid: 'planned', goodsnum: 1, unitrate: 4 }])
  // The task is in force and has planned all 10 pieces, so nothing is left.
  expect(left()).toEqual([])
  // Broken off, the task counts with no more than the order has made of it: 1 unit of 4 pieces,
  // which leaves 10 - 4 = 6.
  tasks.put({ ...task, execstatus: '3' })
  // They fill one carton, and not the greater part of two.
  expect(left()).toEqual([[6, 1]])
})

test('accessories are bought once, for the contract or for its tasks', async () => {
  const [contracts, tasks, orders] = [recordsOf(1700), recordsOf(1801), recordsOf(2101)]
  const contract = { id: contracts.nextId, status: '0', execstatus: '1' }
  const task = { id: tasks.nextId, status: '0', execstatus: '1' }
  // Sold by the dozen: with a unit rate of 12, the 10 of the contract are offered as 120 pieces
  // and the 5 of the task as 60.
  const goods = { contractid: contract.id, goodscode: 'A1', goodsunit: 'DOZ', unitrate: 12 }
  contracts.put(contract)
  contracts.putRows('product', contract, [{ ...goods, recguid: 'dozens', goodsnum: 10 }])
  tasks.put(task)
  // The row names its task, by which the import finds it, and in sourceguid the row of the
  // contract, by which its purchases count there, too.
  const planned = { ...goods, taskid: task.id, recguid: 'planned dozens', sourceguid: 'dozens' }
  tasks.putRows('product', task, [{ ...planned, goodsnum: 5 }])
  const offered = async (kind: number, field_name: string, { id }: Row): Promise<Row[]> => {
    const condition = { field_name, data: [`${id}`] }
    return (await post('boss', 'import/data', { import_detail_id: kind * 100 + 2, condition }))
      .result
  }
  const left = async () => {
    const ofContract = await offered(210117, 'contractid', contract)
    const ofTask = await offered(210112, 'taskid', task)
    return [ofContract, ofTask].map((rows) => rows.map(({ goodsnum }) => goodsnum))
  }
  // The order has the execution status '0', and yet what it takes is already missing from the next
  // offer.
  const buy = (sourceguid: unknown, goodsnum: number) => {
    const order = { id: orders.nextId, status: '0', execstatus: '0' }
    orders.put(order)
    orders.putRows('product', order, [{ sourceguid, goodsnum }])
  }
  expect(await left()).toEqual([[120], [60]])
  const [ofTask] = await offered(210112, 'taskid', task)
  // These 20 pieces are bought for the task and count for the contract as well: 120 - 20 = 100 and
  // 60 - 20 = 40.
  buy(ofTask?.recguid, 20)
  expect(await left()).toEqual([[100], [40]])
  const [ofContract] = await offered(210117, 'contractid', contract)
  buy(ofContract?.recguid, 70)
  // The contract has 100 - 70 = 30 left. Of the task's own number 40 would remain, but it can't
  // offer more than its contract still has.
  expect(await left()).toEqual([[30], [30]])
})

test('accessories are the parts of the size that was sold, each bought once', async () => {
  const [contracts, tasks, orders] = [recordsOf(1700), recordsOf(1801), recordsOf(2101)]
  const products = recordsOf(501)
  // Product 5 is the one that is sold and product 6 serves as its lid, so the lid is a part that
  // has a product record of its own.
  const [owner = {}, lid = {}] = [5, 6].map((id) => products.find(id))
  const [size = {}] = products.rowsOf('spec', owner)
  const part = { partsspecid: lid.productspecid, partsname: lid.goodscname, partsunit: 'PC' }
  // putRows replaces the whole group, so the parts that are there already are handed over again. A
  // part belongs to the size whose recguid it bears; the one with id 8 bears another and must not
  // turn up in any offer.
  products.putRows('parts', owner, [
    ...products.rowsOf('parts', owner),
    { ...part, id: 7, recguid: size.recguid, partsratio: 2 },
    { ...part, id: 8, recguid: 'of another size', partsratio: 1 },
  ])
  const sizeOfGoods = { productid: 5, specid: size.productspecid, specguid: size.recguid }
  const { goodscode: ownCode, hscode: ownCustoms } = owner
  const numbers = { id: 77, goodscode: ownCode, hscode: ownCustoms }
  const goods = { ...sizeOfGoods, ...numbers, goodsunit: 'PC', goodsnum: 10 }
  // Each row gets the id of its own bill as contract and as task. The given row comes last, so
  // that a task can name the contract it was made for instead.
  const make = (records: typeof tasks, row: Row) => {
    const bill = { id: records.nextId, status: '0', execstatus: '1' }
    records.put(bill)
    const ids = { contractid: bill.id, taskid: bill.id }
    records.putRows('product', bill, [{ ...goods, ...ids, ...row }])
    return bill
  }
  const contract = make(contracts, { recguid: 'pans' })
  const task = make(tasks, { contractid: contract.id, recguid: 'planned pans', sourceguid: 'pans' })
  const offered = async (detail: number, field_name: string, { id }: Row): Promise<Row[]> => {
    const condition = { field_name, data: [`${id}`] }
    return (await post('boss', 'import/data', { import_detail_id: detail, condition })).result
  }
  const ofTask = () => offered(21011202, 'taskid', task)
  // Exactly the box and the lid are expected, in this order. For 10 pans there are 10 boxes, and
  // 20 lids because the ratio is 2.
  const [boxes, lids] = await ofTask()
  expect(boxes).toMatchObject({ goodscode: `${owner.goodscode}-BOX`, goodsnum: 10 })
  const { goodscode, costprice, hscode } = lid
  // The lid comes with the code, the cost and the customs number of its own product, not with
  // those of the pan.
  expect(lids).toMatchObject({ productid: 6, goodscode, costprice, hscode, goodsnum: 20 })
  // Of 20 lids 15 are bought from the task's offer. The 5 that remain must show in the offer of
  // the contract, too, while the boxes stay at 10.
  make(orders, { sourceguid: lids?.recguid, goodsnum: 15 })
  const ofContract = () => offered(21011702, 'contractid', contract)
  for (const left of [await ofTask(), await ofContract()]) {
    expect(left.map(({ goodsnum }) => goodsnum)).toEqual([10, 5])
  }

  // A part that was merely typed in: it has a name and a unit, but no product behind it.
  const typed = { recguid: size.recguid, partsname: 'Knob', partsunit: 'PC', partsratio: 1 }
  // Replaces the parts as if the product had been edited: the box is gone, and the lid is back
  // under another id. Its 15 purchases must still be known, so 5 are left of it, beside 10 new
  // knobs.
  products.putRows('parts', owner, [
    { ...part, id: 9, recguid: size.recguid, partsratio: 2 },
    { ...typed, id: 10 },
  ])
  const [, knobs] = await ofContract()
  expect((await ofContract()).map(({ goodsnum }) => goodsnum)).toEqual([5, 10])
  // With no product of its own, the knob gets its code from that of the pan and its name, and an
  // empty customs number. The 77 is the id of the contract's row of goods.
  const told = { goodscode: `${ownCode}-Knob`, hscode: '', contractproductid: 77 }
  expect(knobs).toMatchObject(told)
  make(orders, { sourceguid: knobs?.recguid, goodsnum: 4 })
  // The knob gets a new id once more, and the lid is dropped. The 4 knobs bought still count,
  // which leaves 6.
  products.putRows('parts', owner, [{ ...typed, id: 11 }])
  expect((await ofContract()).map(({ goodsnum }) => goodsnum)).toEqual([6])
})

test.each([
  ['a contract', 1700, 21011702],
  ['a task', 1801, 21011202],
])('each part for the goods of %s can be chosen', async (_what, moduleId, import_detail_id) => {
  const [products, records] = [recordsOf(501), recordsOf(moduleId)]
  const owner = products.find(9) ?? {}
  const [size = {}] = products.rowsOf('spec', owner)
  // Both parts bear the recguid of the size, which the goods below name as specguid, so they are
  // parts of what is sold there.
  const parts = ['Lid', 'Knob'].map((partsname) => ({ recguid: size.recguid, partsname }))
  products.putRows('parts', owner, parts)
  const bill = { id: records.nextId, status: '0', execstatus: '1' }
  // The goods have an id of their own here because the last check chooses by it.
  const goods = {
    id: 7_000_001,
    recguid: 'pots',
    productid: 9,
    specguid: size.recguid,
    goodsnum: 3,
  }
  records.put(bill)
  records.putRows('product', bill, [goods])
  const asked = { select_kind: 0, query_kind: 0, level: 1, bill_id: `${bill.id}` }
  const listed = await post('boss', 'import/query-detail-data', { ...asked, import_detail_id })
  const ids = listed.result.map(({ id }: Row) => `${id}`)
  // Imports what is chosen by the given ids and shows for each row its id and its name, which
  // tells the parts apart even where they share an id.
  const find = async (...data: string[]) => {
    const condition = { field_name: 'ID', data }
    const { result } = await post('boss', 'import/data', { import_detail_id, condition })
    return result.map(({ id, goodscname }: Row) => [`${id}`, goodscname])
  }
  // The ids come from the detail list shown for choosing. The second one must bring the knob
  // alone, although the lid belongs to the same goods.
  expect(await find(ids[1])).toEqual([[ids[1], 'Knob']])
  // Lists of tasks know nothing but the goods.
  const id = `${goods.id}`
  // Chosen by the id of the goods, both parts come, and both bear that id.
  expect(await find(id)).toEqual([
    [id, 'Lid'],
    [id, 'Knob'],
  ])
})

test('an inquiry asks for goods that were added once somebody has answered', () => {
  const inquiries = recordsOf(4100)
  const inquiry = { id: inquiries.nextId, status: '0' }
  const goods = ['first', 'second'].map((recguid, index) => ({ recguid, productid: index + 1 }))
  inquiries.put(inquiry)
  inquiries.putRows('product', inquiry, goods.slice(0, 1))
  const offers = () => inquiries.rowsOf('feedbackproduct', inquiry)
  // Answers what is asked so far: the rows are read, given a price and stored. At this point the
  // inquiry has the first product alone.
  const answered = offers().map((row) => ({ ...row, price: 7 }))
  inquiries.putRows('feedbackproduct', inquiry, answered)
  inquiries.putRows('product', inquiry, goods)
  // The answered rows must stay as they are, and in front, when the second product comes in; a row
  // for that one follows them.
  expect(offers().slice(0, answered.length)).toEqual(answered)
  expect(offers().at(-1)).toMatchObject({ productid: 2 })
  // Stored rows and those asked anew stand side by side, so their ids must not clash.
  expect(new Set(offers().map(({ id }) => id)).size).toBe(offers().length)
})

test('a notice is offered as long as something of it is to come, also what a reversal has taken back', async () => {
  const [notices, inbound] = [recordsOf(6301), recordsOf(6312)]
  const notice = { id: notices.nextId, status: '0', approvestatus: '0', execstatus: '0' }
  notices.put(notice)
  notices.putRows('product', notice, [{ recguid: 'announced', goodsnum: 100 }])
  // Puts a receipt with one row. The given head comes last and can therefore turn the receipt into
  // another type of bill, as the reversal below does.
  const receive = (row: Row, head: Row = {}) => {
    const bill = { id: inbound.nextId, status: '0', approvestatus: '2', execstatus: '1', ...head }
    inbound.put(bill)
    inbound.putRows('product', bill, [row])
  }
  // Asks for the first page of five, so the notice has to be among the first five offered.
  const isOffered = async () => {
    const asked = { select_kind: 631222, query_kind: 630101, import_detail_id: 63122201 }
    const conditions = { fields: [], sub_detail: [], page_size: 5, page_index: 1 }
    const { result } = await post('boss', 'import/query-data', { ...asked, ...conditions })
    return result.some(({ id }: Row) => id === notice.id)
  }
  expect(await isOffered()).toBe(true)
  receive({ recguid: 'received', sourceguid: 'announced', num: 100 })
  expect(await isOffered()).toBe(false)
  // A reversal names the row of the receipt and not that of the notice, and has a negative number.
  // Of the 100 received it takes back 30, so the notice is waiting for 30 again.
  receive({ sourceguid: 'received', num: -30 }, { billtype: 1 })
  expect(notices.find(notice.id)?.leftnum).toBe(30)
  expect(await isOffered()).toBe(true)
  const leftOf = server.store.leftBy([6312])
  // Seen from the receipt, 70 of its 100 are left after the reversal.
  expect(leftOf([{ recguid: 'received', num: 100 }])).toMatchObject([{ num: 70 }])
  // A notice that is marked as completed is not offered any more, although 30 are still to come.
  notices.put({ ...notice, isCompleted: true })
  expect(await isOffered()).toBe(false)
})

test('a notice stays as long as something has left with it', async () => {
  const [notices, outbound] = [recordsOf(6330), recordsOf(6331)]
  const notice = { id: notices.nextId, scheduleno: 'CT1', status: '0' }
  notices.put(notice)
  notices.putRows('product', notice, [{ recguid: 'to go', goodsnum: 100 }])
  const bill = { id: outbound.nextId, outstoreno: 'CK1', status: '0' }
  // The outbound bill takes 40 of the 100. Even a part is enough to hold the notice.
  outbound.putRows('product', bill, [{ sourceguid: 'to go', goodsnum: 40 }])
  outbound.put(bill)
  const remove = () => post('boss', 'outNotify/batch-delete', { data: [notice.id], status: '1' })
  // The refusal names both bills by the numbers people know, scheduleno and outstoreno, and not by
  // their ids.
  expect((await remove()).err_msg).toBe('CT1 is used by CK1 and cannot be deleted')
  // With the status '1' the outbound bill counts as deleted. Its row is still there, but does not
  // hold the notice any longer, so the same request now succeeds.
  outbound.put({ ...bill, status: '1' })
  expect((await remove()).err_code).toBe(0)
})

test('what was received of a notice is not proposed again when its code is scanned', async () => {
  const [notices, inbound] = [recordsOf(6301), recordsOf(6312)]
  const notice = { id: notices.nextId, status: '0', execstatus: '1' }
  // Two rows with the same code, so that the scan alone does not say which of them is meant.
  const rows = ['first', 'second'].map((recguid) => ({ recguid, goodscode: 'S1', goodsnum: 9 }))
  notices.put(notice)
  notices.putRows('product', notice, rows)
  const bill = { id: inbound.nextId, status: '0', execstatus: '1' }
  inbound.put(bill)
  inbound.putRows('product', bill, [{ sourceguid: 'first', num: 9 }])
  const { result } = await post('boss', 'purchaseInstore/code', { value: 'S1', id: notice.id })
  // The row that still has something to come is put first, although it is the second of the
  // notice. The one received in full stays in the answer, with 0 proposed.
  expect(result).toMatchObject([
    { source_guid: 'second', field_name_num: 9 },
    { source_guid: 'first', field_name_num: 0 },
  ])
})

test('a product is found by the number of each of its specifications, also a new one', async () => {
  const products = recordsOf(501)
  const own = { productid: products.nextId, status: '0', goodscode: 'NEW', goodsunit: 'SET' }
  products.put(own)
  // The specification has an empty unit. The answer below must show SET, which is the unit of the
  // product.
  products.putRows('spec', own, [{ productid: own.productid, specno: 'NEW-7', goodsunit: '' }])
  const find = async (filter: string) => {
    const body = { dict_name: 'DictInputProduct', filter, page_size: 9, page_index: 1 }
    return (await post('boss', 'dictionary/fetch-data', body)).result
  }
  // The full number of a size brings that size, whereas the code of the product brings its first
  // one. In both cases there is one hit, not one for each size.
  expect(await find('G1299-2')).toMatchObject([{ id: 299, specno: 'G1299-2' }])
  expect(await find('G1299')).toMatchObject([{ id: 299, specno: 'G1299-1' }])
  expect(await find('NEW')).toMatchObject([{ id: own.productid, specno: 'NEW-7', unit: 'SET' }])
})

test('a new size is found by its number, scanned by its bar code, and mailed with its price', async () => {
  const record = (fields: object) => ({ edit_mode: 1, fields, custom_fields: [] })
  const head = { goodscode: 'JUG', goodscname: '壶', goodsename: 'Jug', goodsunit: 'PC' }
  const size = { specno: 'JUG-XL', barcode: '4711', fobprice: 7.5 }
  // The product is new and so are its two sizes, which travel inside it and are records of the
  // same form.
  const data = { ...record(head), spec: [record({ specno: 'JUG-S' }), record(size)] }
  expect((await post('boss', 'product/save', { bill_id: -1, data })).err_msg).toBe('')

  const search = { condition: 'jug-xl', page_size: 5, page_index: 1 }
  // Written in small letters on purpose: the search has to find JUG-XL all the same.
  const [{ productid }] = (await post('boss', 'product/one-query', search)).result
  const products = recordsOf(501)
  const spec = products.rowsOf('spec', products.find(productid) ?? {})[1]
  const asked = { product_spec_id: spec?.productspecid }
  // The mail gets the English name of the product, but the number and the price of the size.
  const told = { name: 'Jug', code: 'JUG-XL', price: 7.5, picture: '' }
  expect((await post('boss', 'mail/get-product-data', asked)).result).toEqual(told)

  const inbound = recordsOf(6311)
  const bill = { id: inbound.nextId, status: '0', approvestatus: '2', execstatus: '1' }
  // The received goods have no bar code. To find the 50 pieces by scanning 4711, the server has to
  // go from the code to the size, and from there to the stock by product code and size number.
  inbound.putRows('product', bill, [{ goodscode: 'JUG', specno: 'JUG-XL', num: 50 }])
  inbound.put(bill)
  const scanned = await post('boss', 'transfer/code', { value: '4711', module_id: 6351 })
  expect(scanned.result.data).toMatchObject([{ barcode: '4711', amount: 50 }])
})

test('products that number their sizes alike are told apart by their bar codes', async () => {
  const [products, notices, inbound] = [recordsOf(501), recordsOf(6301), recordsOf(6311)]
  // Both products call their size 22, and only the bar codes differ. The quantities, 1 for PAN and
  // 2 for POT, show at once if one is taken for the other.
  const goods = ['PAN', 'POT'].map((goodscode, index) => {
    const own = { productid: products.nextId, status: '0', goodscode, goodscname: goodscode }
    products.put(own)
    products.putRows('spec', own, [{ specno: '22', barcode: `bar ${goodscode}` }])
    return { recguid: goodscode, goodscode, specno: '22', goodsnum: index + 1 }
  })
  const bill = { id: inbound.nextId, status: '0', approvestatus: '2', execstatus: '1' }
  inbound.putRows('product', bill, goods)
  inbound.put(bill)
  const notice = { id: notices.nextId, status: '0' }
  notices.put(notice)
  notices.putRows('product', notice, goods)
  for (const { goodscode, goodsnum } of goods) {
    const value = `bar ${goodscode}`
    // The scanned value is part of each request; the tests of stock, of products and of the notice
    // differ in the path and in what else they send.
    const ask = async (path: string, body: object) =>
      (await post('boss', path, { value, ...body })).result
    const place = { goodscode, amount: goodsnum }
    expect((await ask('transfer/code', { module_id: 6351 })).data).toMatchObject([place])
    expect((await ask('product/code', { module_id: 6334 })).data).toMatchObject([place])
    // The notice has both rows with the same size number. The scan must pick the right row and
    // must also list just the stock of that product.
    expect(await ask('purchaseInstore/code', { id: notice.id })).toMatchObject([
      { source_guid: goodscode, locations: [place] },
    ])
  }
})

test('a new price of a product is that of its sizes, but for those that have their own', async () => {
  const products = recordsOf(501)
  const sizes = () => products.rowsOf('spec', products.find(1) ?? {})
  // The sizes as they are before any change; the price of the second one is what it is expected to
  // keep.
  const [first, second] = sizes()
  const save = async (fields: Row, spec: object[] = []) => {
    const data = { edit_mode: 2, fields, custom_fields: [], spec }
    expect((await post('boss', 'product/save', { bill_id: 1, data })).err_msg).toBe('')
    const [one, other] = sizes()
    return [one?.fobprice, other?.fobprice, one?.hscode, other?.hscode]
  }
  const { fobprice, hscode } = second ?? {}
  // The first size follows the product to 99, as it has no price of its own. The second has one
  // and keeps it. No customs number was sent, so both stay as they were.
  expect(await save({ fobprice: 99 })).toEqual([99, fobprice, hscode, hscode])
  const edit = (edit_mode: number, fields: Row, id?: unknown) => ({
    edit_mode,
    id,
    fields,
    custom_fields: [],
  })
  // Four edits in one save: a price for each of the two sizes there are, and two new sizes, which
  // have no id yet.
  const own = [
    edit(2, { fobprice: 98 }, first?.productspecid),
    // What the product has cost so far.
    edit(2, { fobprice: 99 }, second?.productspecid),
    edit(1, { fobprice: 99 }),
    edit(1, { fobprice: 0 }),
  ]
  // The product goes to 97 at the same time. The prices given to the sizes, 98 and 99, win over
  // it, while the new customs number reaches both.
  expect(await save({ fobprice: 97, hscode: '8211' }, own)).toEqual([98, 99, '8211', '8211'])
  // The two new sizes come last. One keeps the 99 it was given; a price of 0 counts as none, so
  // the other takes the 97 of the product.
  const added = sizes().slice(-2)
  expect(added.map((size) => [size.fobprice, size.hscode])).toEqual([
    [99, '8211'],
    [97, '8211'],
  ])
})

test('a printed product names its sizes and their prices, and not what it costs the company', async () => {
  const print = { module_id: 501, catalog_id: 501, guid: 'report-501-1', bill_ids: '299' }
  const { result } = await post('boss', 'report/print', print)
  const fetchReport = () => fetch(`http://127.0.0.1:${server.port}/file/report/${result.file_guid}`)
  // The print request answers with a name for the file, which may not be there yet, so it is asked
  // for until it is, for ten seconds at most.
  await expect.poll(async () => (await fetchReport()).status, { timeout: 10_000 }).toBe(200)
  const text = await (await fetchReport()).text()
  // The cost and the supplier of the second size, read from the store so as to look for the very
  // values that must not be printed. The key of the product is enough for rowsOf here.
  const { costprice, supplyername } = recordsOf(501).rowsOf('spec', { productid: 299 })[1] ?? {}
  for (const shown of ['G1299-2', '14.3']) expect(text).toContain(`<td>${shown}</td>`)
  for (const hidden of [costprice, supplyername]) expect(text).not.toContain(`${hidden}`)
})

test('what lies in the warehouse is there under a corrected number, too', async () => {
  const products = recordsOf(501)
  const head = products.find(280) ?? {}
  const [spec = {}] = products.rowsOf('spec', head)
  const asked = { storage_id: 0, lot_no: '', sku_no: '', contract_id: 0 }
  // Turns the names that records use into those that the request wants, so that former and present
  // numbers can be passed in the same way.
  const stockOf = async ({ goodscode: goods_code, specno: spec_no }: Row): Promise<Row[]> => {
    const numbers = { goods_code, spec_no }
    return (await post('boss', 'otherOutstore/storage', { ...asked, ...numbers })).result
  }
  // Notes down the numbers before the save below changes them.
  const former = { goodscode: head.goodscode, specno: spec.specno }
  const [place = {}] = await stockOf(former)
  expect(place.amount).toBeGreaterThan(0)

  // Changes the number of the size, while the save that contains it changes the code of the
  // product. The stock was entered under neither of the new ones.
  const size = {
    id: spec.productspecid,
    fields: { specno: 'G-B' },
    edit_mode: 2,
    custom_fields: [],
  }
  const fields = { goodscode: 'G1280N' }
  const data = { edit_mode: 2, fields, custom_fields: [], spec: [size] }
  expect((await post('boss', 'product/save', { bill_id: 280, data })).err_msg).toBe('')
  const present = { goodscode: 'G1280N', specno: 'G-B' }
  // Asked with either pair, the server must give the same place with the same amount, and show it
  // under the present numbers.
  for (const numbers of [former, present]) {
    expect((await stockOf(numbers))[0]).toEqual({ ...place, ...present })
  }

  const outbound = recordsOf(6334)
  // One row names the size by its id along with the new numbers, the other knows nothing but the
  // old ones, as a bill from before the change would.
  for (const numbers of [{ ...present, specid: spec.productspecid }, former]) {
    const row = { ...numbers, recguid: 'leaves', outstorageid: place.instorageid, goodsnum: 1 }
    const location = { recguid: 'leaves', locationid: place.locationid, stocknum: 1 }
    const rowsOf = (table: string) => (table === 'product' ? [row] : [location])
    // A bill made up by hand, of which nothing is stored. With no state before it, it counts as
    // new, and the check must find enough stock for one piece.
    const after = { head: { id: outbound.nextId }, rowsOf }
    expect(() => server.store.stock.check(outbound, { before: undefined, after })).not.toThrow()
  }
})

// The folders differ in their kind and their owner, which the list further down has to be asked
// with; 111 lies below another folder.
test.each([
  ['in his own', 31, 2, ''],
  ['in a shared one', 41, 2, 'linyue'],
  ['below another one', 111, 1, ''],
])(
  'a product that somebody moves into a folder lies there: %s',
  async (_, newtypeid, type_kind, op_code) => {
    const moved = { productids: '3', oldtypeid: 1, newtypeid, opcode: 'boss', opname: 'Boss' }
    expect((await post('boss', 'product/trans-product', moved)).err_msg).toBe('')
    // A page of 999 holds the whole folder, and the product must be the one thing in it.
    const list = { module_id: 501, device: 0, page_size: 999, page_index: 1, type_kind, op_code }
    const { result } = await post('boss', 'product/batch-get', { ...list, product_type: newtypeid })
    expect(result.map(({ productid }: Row) => productid)).toEqual([3])
    // Asks from the other side, too: the product itself has to name the folder as its own.
    const filed = await post('boss', 'product/get-product-type', { product_id: 3 })
    expect(filed.result.producttypeid).toBe(newtypeid)
  },
)

test('products are found by a folder above theirs', async () => {
  // The head is copied because put replaces it as a whole. Product 4 now lies in folder 111, which
  // is below 11, and that below 1.
  recordsOf(501).put({ ...recordsOf(501).find(4), typeid: '111' })
  const asked = { module_id: 501, query_kind: 50101, scheme_id: 0 }
  const scheme = (await post('boss', 'query/fields', { ...asked, track_id: 0 })).result
  // A query names its conditions by id, so the id of the one for folders is looked up in the
  // scheme first.
  const condition = scheme.fields.find(({ field_name }: Row) => field_name === 'typeid')
  const search = { ...asked, id: scheme.id, sub_detail: [], page_size: 999, page_index: 1 }
  const found = async (value: string) => {
    const fields = [{ id: condition.id, value }]
    const { result } = await post('boss', 'product/query', { ...search, fields })
    return result.map(({ productid }: Row) => productid)
  }
  // Folders above count as well as the folder itself. Several are joined by ";", and one that fits
  // is enough: 2 does not hold the product, but 111 does.
  for (const folder of ['1', '11', '2;111']) expect(await found(folder)).toContain(4)
  expect(await found('12')).not.toContain(4)
})

test('what was found out about goods goes with them', () => {
  const inspections = recordsOf(2400)
  const inspection = { id: inspections.nextId, status: '0' }
  const goods = ['A', 'B'].map((recguid) => ({ recguid, goodscode: recguid, num: 5 }))
  // Reads the findings anew at each call, as they depend on the goods that the inspection has at
  // that time.
  const found = () => inspections.rowsOf('report', inspection)
  inspections.put(inspection)
  inspections.putRows('product', inspection, goods)
  // Gives a remark to the findings that stand for goods, and adds one whose recguid belongs to
  // none of them.
  inspections.putRows('report', inspection, [
    ...found().map((row) => ({ ...row, remark: 'scratched' })),
    { id: 9, recguid: 'own', remark: 'wet cartons' },
  ])
  // Takes A out of the goods. Its finding has to go with it, while that of B keeps its remark, and
  // the one without goods stays, with no code.
  inspections.putRows('product', inspection, goods.slice(1))
  expect(found().map(({ goodscode, remark }) => [goodscode, remark])).toEqual([
    ['B', 'scratched'],
    [undefined, 'wet cartons'],
  ])
})

test('a disabled product is listed, and goes into no more bills', async () => {
  const list = { module_id: 501, device: 0, page_size: 999, page_index: 1 }
  const dictionary = { dict_name: 'DictInputProduct', filter: 'K1002', page_size: 9, page_index: 1 }
  // Product 2 is the one whose code is K1002, which the scans and the dictionary look for.
  const isMeant = ({ productid }: Row) => productid === 2
  /** By their codes: where they come in, and where somebody looks for what is there. */
  const whereScanned = () =>
    Promise.all(
      [6316, 0].map(async (module_id) => {
        const { result } = await post('boss', 'product/code', { value: 'K1002', module_id })
        return result.data.some(isMeant)
      }),
    )
  // Three places in this order: the plain list, the same list when something is to be chosen from
  // it, and the dictionary used for input.
  const whereFound = async () => {
    const answers = await Promise.all([
      post('boss', 'product/batch-get', list),
      post('boss', 'product/batch-get', { ...list, is_select: true }),
      post('boss', 'dictionary/fetch-data', dictionary),
    ])
    return answers.map(({ result }) => result.some(isMeant))
  }
  expect(await whereFound()).toEqual([true, true, true])
  expect(await whereScanned()).toEqual([true, true])
  // The value '1' disables the product here, as the checks before and after show.
  await post('boss', 'product/active', { product_id: 2, active: '1' })
  // The plain list still has it, so that it can be looked at, but neither way of choosing offers
  // it.
  expect(await whereFound()).toEqual([true, false, false])
  expect(await whereScanned()).toEqual([false, true])
})

test('specifications that nobody has numbered are numbered like their product', async () => {
  // The head and its specifications share this form; only a head brings a list, and without one
  // the key is left out altogether.
  const record = (fields: object, spec?: object[]) => ({
    edit_mode: 1,
    fields,
    custom_fields: [],
    ...(spec && { spec }),
  })
  const head = { goodscode: 'P1', goodscname: 'x', goodsunit: 'PC' }
  // One number is given, one is empty and one is missing. The last two are treated alike and go on
  // after the given P1-1.
  const specs = [{ specno: 'P1-1' }, { specno: '' }, {}].map((fields) => record(fields))
  const data = record(head, specs)
  expect((await post('boss', 'product/save', { bill_id: -1, data })).err_msg).toBe('')
  const products = recordsOf(501)
  const stored = products.rowsOf('spec', products.all.at(-1) ?? {})
  expect(stored.map(({ specno }) => specno)).toEqual(['P1-1', 'P1-2', 'P1-3'])
})

test('a specification that is gone leaves neither its number nor its names to others', async () => {
  const products = recordsOf(501)
  const [head = {}] = products.heads
  const [first] = products.rowsOf('spec', head)
  // The product itself is sent with the edit mode -1 and no fields, so that the one change lies in
  // the specification, whose mode comes from the entry.
  const save = async (entry: object) => {
    const spec = [{ fields: {}, custom_fields: [], ...entry }]
    const data = { edit_mode: -1, fields: {}, custom_fields: [], spec }
    const { err_msg } = await post('boss', 'product/save', { bill_id: head.productid, data })
    expect(err_msg).toBe('')
  }
  // Mode 3 removes the first specification, and the save after it adds one without a number, which
  // the server then has to number itself.
  await save({ edit_mode: 3, id: first?.productspecid })
  await save({ edit_mode: 1 })
  // The new one may have any number but that of the removed one, and the rows of cust_spec must be
  // gone as well.
  expect(products.rowsOf('spec', head).map(({ specno }) => specno)).not.toContain(first?.specno)
  expect(products.rowsOf('cust_spec', head)).toEqual([])
})

test('suppliers are offered for a purchase, and customers for a contract', async () => {
  const ids = async (import_detail_id: number) => {
    const body = { dict_name: 'DictCustFast', import_detail_id, page_size: 20, page_index: 1 }
    const { result } = await post('boss', 'dictionary/fetch-data', body)
    // Turns each id into whether it lies above 30 000, as those of the suppliers do here.
    return result.map(({ id }: Row) => Number(id) > 30_000)
  }
  // Comparing sets also covers an empty answer: its set would be empty and not equal to one with a
  // single value.
  expect(new Set(await ids(2011211))).toEqual(new Set([true]))
  expect(new Set(await ids(17000601))).toEqual(new Set([false]))
})

test('a contract takes over the terms of whoever is offered as its customer', async () => {
  // Looks for a customer who belongs to somebody else than xuhan, who then asks for the terms.
  const others = server.store.recordsOf(customer).all.find(({ opcode }) => opcode !== 'xuhan')
  const condition = { field_name: 'ID', data: [`${others?.id}`] }
  const { result } = await post('xuhan', 'import/data', { import_detail_id: 17000601, condition })
  expect(result).toMatchObject([{ id: others?.id }])
})

test('a mail finds the contact of a new customer', async () => {
  const records = server.store.recordsOf(customer)
  const head = { id: records.nextId, custname: 'Nordlys', opcode: 'boss' }
  records.put(head)
  // The pattern below is in small letters and must find the contact of a customer who was added
  // after the server had started.
  records.putRows('contact', head, [{ id: 7, linkname: 'Mette', linkemail: 'mette@nordlys.dk' }])
  const { result } = await post('boss', 'mail/find-address', { pattern: 'nordlys' })
  expect(result).toEqual([{ name: 'Mette', email: 'mette@nordlys.dk' }])
  // The linkid is read back from the store, since the row was put without one.
  const ids = { customer_id: head.id, contact_id: records.rowsOf('contact', head)[0]?.linkid }
  const known = await post('boss', 'mail/get-customer-contact', ids)
  expect(known.result).toMatchObject({ customer: { name: 'Nordlys' }, contact: { name: 'Mette' } })
})

test('a new contract is followed up as soon as it is approved, until it is broken off', () => {
  const { followUps } = server.store
  const records = server.store.recordsOf(sale)
  const [kind] = followUpKinds
  const id = records.nextId
  // Looks the follow-up up at each call, because a change of the contract may make it, replace it
  // or take it away.
  const followUp = () => kind && followUps.recordsOf(kind).get(id)
  const isFollowed = () => !!followUp()
  records.put({ id, status: '0', execstatus: '0' })
  // With the execution status '0' the contract is not approved yet, and there is nothing to follow
  // up.
  expect(isFollowed()).toBe(false)
  records.put({ id, status: '0', execstatus: '1' })
  // Writes into the stored follow-up itself, as somebody would who works on it.
  Object.assign(followUp() ?? {}, { remark: 'on its way' })
  const deliverydate = '2027-05-01 00:00:00'
  records.put({ id, status: '0', execstatus: '1', deliverydate })
  // The contract was put again with a delivery date. The follow-up takes the date over and must
  // not lose the remark, so it is updated and not made anew from nothing.
  expect(followUp()).toMatchObject({ remark: 'on its way', deliverydate })
  // The status '3' breaks the contract off, which ends its follow-up.
  records.put({ id, status: '0', execstatus: '3' })
  expect(isFollowed()).toBe(false)
})
