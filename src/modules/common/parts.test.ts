/*
 * Runs the parts that trade bills share against a sample server: costs, fees, packing sums, the
 * summary for the customs, and the links and tables that a company has added. A sale is opened
 * anew before each test; values are entered in its form fields, and what the rules make of them is
 * read from the data of the rows. Where the rules of a card are to act, `openCard` comes first,
 * since it prepares the row. The server and the session are shared, so what one test saves or
 * disturbs there can reach the next.
 */
import { effectScope, nextTick } from 'vue'
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { isJsonMap, textOf } from '@/core/json'
import { login, startSignedInSession } from '@/core/session'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { FormulaEngine } from '@/formulas/engine'
import product from '../product'
import sale from '../sale'
import { partOf } from '../../../tests/unit/bill-parts.ts'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import { BillEditPage } from '@/bills/edit/bill-edit-page'
import { DetailRows } from '@/bills/block-types/rows/detail-rows'
import { buildSaveBody } from '@/bills/edit/save/save-body'
import { Bill } from '@/bills/model/bill'
import { BillBlock } from '@/bills/model/bill-block'
import { customTableBlock } from '@/bills/model/custom-parts/kinds'
import { getOrCreateModuleModel } from '@/bills/model/module-model'
import { BillEditRouteArgs } from '@/bills/model/route-args'
import { listLinkedRows } from '@/bills/block-types/link/linked-rows'
import { SummarizedRows } from '@/bills/block-types/summary/summarized-rows'
import { DeclarationSummary } from '@/bills/block-types/summary/declaration-summary'
import { buildSummaryRows } from '@/bills/block-types/summary/summary-rows'
import { overlay } from '@/ui/overlay'

// Nobody is there to answer a question, so each panel that is shown gets a yes at once.
vi.mock('@/ui/dialogs/panels', () => ({ panels: { show: async () => 'yes' } }))

const server = await connectSampleServer()
await startSignedInSession(await login('demo123', 'demo'))

let page: BillEditPage
// A failed load shows up here and not as a missing part later on. The function that is handed back
// runs after each test and closes the page.
beforeEach(async () => {
  page = new BillEditPage(sale, new BillEditRouteArgs(2980), () => {})
  await page.start()
  expect(page.loadError).toBe('')
  return () => {
    page.close()
  }
})

/**
 * Preparing is awaited because rules may have to work something out first; values entered before
 * that would meet a row that isn't ready.
 */
async function openCard(name: string) {
  const block = partOf(page.bill, name)
  const row = block.openCard()
  if (!row) throw new Error(`no ${name}`)
  await page.edited.prepareRow(block, row)
  return row
}

/**
 * The values are entered in the order in which they are written down, which the tests below make
 * use of. A field that the form lacks is passed over without an error.
 */
const enter = (row: RecordRowModel, values: Record<string, string>) => {
  for (const [name, value] of Object.entries(values)) row.findFormField(name)?.enterText(value)
}

// The whole is 900 + 100 = 1000. With `calcommtype` 0 the commission is 10% of that, 100, and the
// discount 10% of the remaining 900, 90. With 1 it is the other way round, and with 2 both take
// 10% of 1000. In the last case the commission of 50 is written by hand, so the discount is 10% of
// 950, 95.
test.each([
  // Each is worked out from what the other one leaves, or both from the whole.
  [{ calcommtype: '0', commrate: '10', discountrate: '10' }, [100, 90]],
  [{ calcommtype: '0', discountrate: '10', commrate: '10' }, [100, 90]],
  [{ calcommtype: '1', commrate: '10', discountrate: '10' }, [90, 100]],
  [{ commrate: '10', discountrate: '10', calcommtype: '2' }, [100, 100]],
  [{ caldiscounttype: '3', commamt: '7', discountamt: '8', commrate: '10' }, [7, 8]],
  [{ commrate: '10', discountrate: '10', caldiscounttype: '3', calcommtype: '2' }, [100, 100]],
  [{ caldiscounttype: '1', discountrate: '10', commamt: '50' }, [50, 95]],
])('with %o commission and discount are %j', async (entered, amounts) => {
  const row = await openCard('cost')
  row.applyFormData({ productsum: 900, contractfeesum: 100, calcommtype: 0, caldiscounttype: 0 })
  enter(row, entered)
  expect([row.data.commamt, row.data.discountamt]).toEqual(amounts)
})

// A rate or sum that can't be seen must not count as 0, or the new `commmoneyone` would replace
// the 30 by a wrong commission.
test.each(['commrate', 'productsum'])(
  'the commission stays where the user may not see the %s that it comes from',
  async (secret) => {
    const row = await openCard('cost')
    const definitions = row.fields.map(({ definition }) => definition)
    const data = { commamt: 30, commmoneyone: 0, calcommtype: 1, caldiscounttype: 0 }
    row.rebuildFormFields({
      definitions: definitions.filter(({ dataKey }) => dataKey !== secret),
      data: { ...row.data, ...data },
    })
    enter(row, { commmoneyone: '5' })
    expect(row.data.commamt).toBe(30)
  },
)

// Here the hidden value is still in the data and has to count. The whole becomes 1900 + 100 =
// 2000, the discount 200 and the commission 10% of 1800, 180. If the discount itself has no field
// it keeps its old 100, and the commission is 10% of 1900, 190.
test.each(['contractfeesum', 'discountamt', 'calcommtype', 'caldiscounttype'])(
  'the commission counts with the %s that the user does not see',
  async (secret) => {
    const row = await openCard('cost')
    const rates = { commrate: 10, discountrate: 10, calcommtype: 1, caldiscounttype: 0 }
    const sums = { productsum: 900, contractfeesum: 100, commmoneyone: 0, discountamt: 100 }
    const definitions = row.fields.map(({ definition }) => definition)
    row.rebuildFormFields({
      definitions: definitions.filter(({ dataKey }) => dataKey !== secret),
      data: { ...sums, ...rates },
    })
    enter(row, { productsum: '1900' })
    expect(row.data.commamt).toBe(secret === 'discountamt' ? 190 : 180)
  },
)

// Going from mode 3 to 0 replaces the 7 and 8: the discount is 10% of 1000, and the commission 10%
// of the 900 that it leaves.
test('amounts written by hand give way when they are to follow from their rates', async () => {
  const row = await openCard('cost')
  const rates = { commrate: 10, discountrate: 10, calcommtype: 1, caldiscounttype: 3 }
  const sums = { productsum: 900, contractfeesum: 100 }
  row.applyFormData({ ...sums, commamt: 7, discountamt: 8, ...rates })
  enter(row, { caldiscounttype: '0' })
  expect([row.data.commamt, row.data.discountamt]).toEqual([90, 100])
})

test('what was written by hand can be mended once the mode is chosen, also if it is the same', async () => {
  const row = await openCard('cost')
  row.applyFormData({ commamt: 7, discountamt: 8, caldiscounttype: 3 })
  const locks = () => ['commamt', 'discountamt'].map((name) => row.findFormField(name)?.is_readonly)
  expect(locks()).toEqual([true, true])
  // The mode goes from 3 to 3, so the unlocking can't depend on a change of its value. The choice
  // alone has to do it, and the amounts stay as they are.
  row.findFormField('caldiscounttype')?.chooseOption({ key: '3', text: '' })
  expect(locks()).toEqual([false, false])
  expect([row.data.commamt, row.data.discountamt]).toEqual([7, 8])
})

// In the first case the amounts are brought along with mode 3 and stay, though a rate of 3 would
// make 30 of the 1000. In the second they have to be worked out.
test.each([
  [{ commamt: 77, discountamt: 5, commrate: 3, calcommtype: 0, caldiscounttype: 3 }, [77, 5]],
  [{ calcommtype: 1, commrate: 10, discountrate: 10 }, [90, 100]],
])('an import that brings %o leads to the amounts %j', async (brought, amounts) => {
  const row = await openCard('cost')
  row.applyFormData({ productsum: 0, contractfeesum: 0, calcommtype: 0, caldiscounttype: 0 })
  // The sum comes last, after the rates have met a sum of 0. The amounts must fit what the import
  // has brought as a whole, not a state halfway through.
  page.edited.rules?.takeUpImport(() => {
    for (const [name, value] of Object.entries({ ...brought, productsum: 1000 })) {
      row.findFormField(name)?.setFormFieldValue(value)
    }
  })
  expect([row.data.commamt, row.data.discountamt]).toEqual(amounts)
})

// Only the step from rates to hand clears the amounts. Once they are written by hand, the same
// import again must leave them alone.
test('amounts that have followed from rates go where an import says that they are written by hand', async () => {
  const row = await openCard('cost')
  row.applyFormData({ productsum: 900, contractfeesum: 100, calcommtype: 0, caldiscounttype: 0 })
  const bring = (values: Record<string, number>) =>
    page.edited.rules?.takeUpImport(() => {
      for (const [name, value] of Object.entries(values)) {
        row.findFormField(name)?.setFormFieldValue(value)
      }
    })
  const amounts = () => [row.data.commamt, row.data.discountamt]
  const byHand = { caldiscounttype: 3, discountrate: 0, calcommtype: 0, commrate: 0 }
  bring({ caldiscounttype: 0, discountrate: 10, calcommtype: 0, commrate: 10 })
  expect(amounts()).toEqual([100, 90])
  bring(byHand)
  expect(amounts()).toEqual([0, 0])
  // The mode is 3 already, so 7 and 8 are the user's own and no longer the remains of a rate.
  enter(row, { commamt: '7', discountamt: '8' })
  bring(byHand)
  expect(amounts()).toEqual([7, 8])
})

// The bill is in currency 2. The fees in currency 1 make (730 + 705) / 7.05 = 203.55, rounded, and
// the 100 in currency 2 is added as it is: 303.55.
test('fees count at the rate of their bill, and those in its own currency as they are', async () => {
  const dollars = page.head.findFormField('moneykindid')?.value
  expect(textOf(dollars)).toBe('2')
  enter(page.head, { exchangerate: '7.05' })
  const block = partOf(page.bill, 'fee')
  // The fees have to be loaded before they can be removed; otherwise those of the sample bill
  // could join the three below.
  await block.load()
  block.removeRecords(...block.table.rows.keys())
  const row = await openCard('cost')
  for (const [moneykind, amount] of [
    ['1', '730'],
    ['1', '705'],
    ['2', '100'],
  ] as const) {
    const fee = block.addRecord({ moneykind })
    if (fee) enter(fee, { amount })
  }
  // The sum of the fees reaches the cost through formulas, which are not done when the last amount
  // has been entered.
  await page.edited.engine?.finishCalculation()
  expect(row.data.contractfeesum).toBe(303.55)
})

test('sums that another program has written are no change for who only looks at them', async () => {
  const [sums] = partOf(page.bill, 'bill_sum').table.rows.values()
  const memo = textOf(sums?.data.tqtymemo)
  // The memo needs at least two lines: the last line break is trimmed off below, so with a single
  // line there would be nothing left to replace.
  expect(memo).toMatch(/\d\n\d/)
  // Without any volume the goods add up to 0, while the sum below is stored as null. Both have to
  // pass for the same.
  for (const row of partOf(page.bill, 'product').table.rows.values()) {
    row.applyFormData({ goodsbulk: null })
  }
  sums?.applyFormData({ tqtymemo: memo.trim().replaceAll('\n', '.00\r\n'), tmeas: null })
  expect((await openCard('bill_sum')).isModified).toBe(false)
})

test('a sum stays where the user may not see what the goods have of it', async () => {
  const [sums] = partOf(page.bill, 'bill_sum').table.rows.values()
  const weight = sums?.data.tnw
  expect(weight).toBeGreaterThan(0)
  // The weight has to go from the fields and from the data of each row. A single row that still
  // has it in either place makes the column known, and the sum would be worked out again.
  for (const row of partOf(page.bill, 'product').table.rows.values()) {
    const definitions = row.fields.map(({ definition }) => definition)
    const { netweight: _, ...data } = row.data
    row.rebuildFormFields({
      definitions: definitions.filter(({ dataKey }) => dataKey !== 'netweight'),
      data,
    })
  }
  expect((await openCard('bill_sum')).data.tnw).toBe(weight)
})

test('the sums of a bill follow its goods until somebody writes them himself', async () => {
  const row = await openCard('bill_sum')
  expect(row.isModified).toBe(false)
  expect(row.findFormField('tnum')?.is_readonly).toBe(true)
  const before = Number(row.data.tqty)
  const [goods] = partOf(page.bill, 'product').table.rows.values()
  const quantity = Number(goods?.data.goodsnum)
  goods?.findFormField('goodsnum')?.setFormFieldValue(quantity + 5)
  // The sums follow through a watcher, which runs only after the current step, so they can't be
  // read right away.
  await nextTick()
  expect(row.data.tqty).toBe(before + 5)
  // Without `sumkind` there are no totals any more: the fields open for the user, but keep the
  // last sums as a start.
  row.findFormField('sumkind')?.enterValue(false)
  await nextTick()
  expect(row.findFormField('tqty')?.is_readonly).toBe(false)
  expect(row.data.tqty).toBe(before + 5)
})

// When lists are compared, an empty field and 0 look the same. The 0 is written only because the
// field is empty in a row that the user has changed.
test('a sum of nothing is 0 as soon as the user wants the sums worked out', async () => {
  for (const row of partOf(page.bill, 'product').table.rows.values()) {
    row.applyFormData({ goodsbulk: null })
  }
  const [sums] = partOf(page.bill, 'bill_sum').table.rows.values()
  sums?.applyFormData({ sumkind: false, tmeas: null })
  const row = await openCard('bill_sum')
  row.findFormField('sumkind')?.enterValue(true)
  await nextTick()
  expect(row.data.tmeas).toBe(0)
})

test('goods are summed up for the customs, and take back what is changed there', async () => {
  const block = partOf(page.bill, 'declare_sum')
  const sum = {
    targetReference: '{frmContractEdit.FTTable1}.[contractmoney]',
    hasTable: true,
    text: `SUM(${block.blockReferenceKey}.[goodsnum])`,
  }
  // The engine gets this one formula only and has to be in place before the rows are summed up, or
  // it would not hear of them.
  const engine = new FormulaEngine(page.bill, 0, 0)
  await engine.start([sum])
  page.edited.engine = engine
  const goods = [...partOf(page.bill, 'product').table.rows.values()]
  // Cartons and pieces can't be added up.
  goods[0]?.findFormField('unitrate')?.enterText('12')
  const summary = new DeclarationSummary(block, page.edited)
  await summary.start()
  await summary.summarizeRows()
  // `stdnum` is added up and not `goodsnum`, because the first goods now have a `unitrate` of 12
  // and their own unit no longer fits the others.
  const quantity = goods.reduce((total, { data }) => total + Number(data.stdnum), 0)
  // Formulas hear of the rows.
  expect(page.head.data.contractmoney).toBe(quantity)
  engine.disposeFormulaEngine()
  // Papers that lack one of them would be wrong.
  const rows = new SummarizedRows(page.edited, block)
  expect([rows.mayDelete, rows.mayClear]).toEqual([false, true])
  // The summary has one row for each customs code, however many goods share it.
  const codes = new Set(goods.map(({ data }) => data.cdhsno))
  expect(block.table.rows.size).toBe(codes.size)
  const [first] = block.table.rows.values()
  first?.findFormField('cdhsname')?.enterText('Kitchen goods')
  await summary.writeBackSummary()
  const changed = goods.filter(({ data }) => data.cdhsname === 'Kitchen goods')
  expect(changed.length).toBeGreaterThan(0)
  expect(changed.every(({ data }) => data.cdhsno === first?.data.cdhsno)).toBe(true)
  // After a save that fails, summing up again must lead to the same number of rows, with none left
  // over or doubled.
  server.disturb('sale/save', { status: 503 })
  await page.save()
  server.disturb('sale/save')
  await summary.summarizeRows()
  expect(block.table.rows.size).toBe(codes.size)
})

// The answer about the fields is replaced so that just the name and the code are written back. It
// is needed only while `start` runs.
test('goods take back what was changed in their summary, and keep the rest', async () => {
  const fields = ['cdhsname', 'cdhsno'].map((name) => ({
    to_field_name: name,
    from_field_name: name,
    is_update: true,
  }))
  const result = { scheme: [], fields }
  server.disturb('common/sum-condition', { body: JSON.stringify({ err_code: 0, result }) })
  const block = partOf(page.bill, 'declare_sum')
  const summary = new DeclarationSummary(block, page.edited)
  await summary.start()
  server.disturb('common/sum-condition')
  const [row] = partOf(page.bill, 'product').table.rows.values()
  if (!row) throw new Error('no goods')
  // Neither rate is among the fields of the summary, so writing back must not touch them.
  for (const name of ['addtaxrate', 'drawbackrate']) row.findFormField(name)?.setFormFieldValue(13)
  await summary.summarizeRows()
  const [sum] = block.table.rows.values()
  // The first round keeps the code and changes the name; the second changes the code too. The
  // goods must still be found, so they can't be looked up by their code.
  for (const cdhsno of [row.data.cdhsno, '7323930000']) {
    sum?.findFormField('cdhsno')?.setFormFieldValue(cdhsno)
    sum?.findFormField('cdhsname')?.enterText(`goods of ${cdhsno}`)
    await summary.writeBackSummary()
    const cdhsname = `goods of ${cdhsno}`
    expect(row.data).toMatchObject({ cdhsno, cdhsname, addtaxrate: 13, drawbackrate: 13 })
  }
  expect(overlay.content?.text).not.toBe('common.write_back_incomplete')
  // Nobody knows any more what this one was made of.
  block.addRecord({ cdhsname: 'Kitchen goods' })
  await summary.writeBackSummary()
  expect(overlay.content?.text).toBe('common.write_back_incomplete')
})

// The keys A + BC and AB + C read the same when joined, yet must stay two groups. Adding 0.1 and
// 0.2 has to give exactly 0.3, and the '6' counts as a number: 3 + 6 = 9. The price comes from the
// sums: 9 / 0.3 = 30 and 329.4 / 366 = 0.9.
test('the summary of goods adds up what it is told to', () => {
  const field = (name: string, is_sum = false) => ({
    to_field_name: name,
    from_field_name: name,
    is_sum,
    is_update: false,
  })
  const goods = [
    { recguid: 'a', code: 'A', name: 'BC', goodsnum: 0.1, ftotalprice: 3 },
    { recguid: 'b', code: 'AB', name: 'C', goodsnum: 366, ftotalprice: 329.4 },
    { recguid: 'c', code: 'A', name: 'BC', goodsnum: 0.2, ftotalprice: '6' },
  ]
  const fields = [field('code'), field('goodsnum', true), field('ftotalprice', true)]
  expect(buildSummaryRows(goods, fields, ['code', 'Name'])).toMatchObject([
    { product_rec_guid: ['a', 'c'], goodsnum: 0.3, ftotalprice: 9, declareprice: 30 },
    { product_rec_guid: ['b'], goodsnum: 366, declareprice: 0.9, netweight: 0 },
  ])
})

describe('what the company has added', () => {
  test('links lead to other modules, a page at a time', async () => {
    const links = partOf(page.bill, 'links')
    expect(links.childBlocks.map(({ caption }) => caption)).toEqual(['客户的合同', '客户的报价'])
    const [contracts] = links.childBlocks
    if (!contracts) throw new Error('no link')
    const list = listLinkedRows(contracts)
    await list.loadMore()
    expect(list.rows.length).toBeGreaterThan(5)
    expect(list.rows.map(({ contractno }) => contractno)).toContain(page.head.data.contractno)
    expect(contracts.recordsOf()).toMatchObject(list.rows)
    // Pulling one of them down takes nothing from the user who edits the bill.
    page.head.findFormField('remark')?.enterText('mine')
    await contracts.reload()
    expect(page.head.data.remark).toBe('mine')
    // The latest request is the one of the reload. It shows that the customer of the bill is sent
    // along as text.
    const { body } = server.requests.findLast(({ path }) => path === 'customize/link-load') ?? {}
    expect(body).toMatchObject({
      id: 1,
      manage_id: 11,
      page_size: 50,
      arguments: [{ name: 'CustID', value: textOf(page.head.data.custid), unicode: false }],
    })
    expect(contracts.forms.list.definitions.map(({ field_name }) => field_name)).toEqual([
      'contractno',
      'signdate',
      'contractmoney',
      'moneykindid',
    ])

    const goods = partOf(page.bill, 'product')
    const [row, former] = goods.recordsOf()
    const product = goods.childBlocks.find(({ name }) => name === 'link')
    if (!product) throw new Error('no link')
    // The user goes on to other goods before the answer is there.
    server.requests.length = 0
    const answer = server.hold('customize/link-load')
    const left = listLinkedRows(product, former)
    const leaving = left.loadMore()
    // The first list is stopped only once its request is under way; otherwise there might be no
    // late answer to test.
    await vi.waitFor(() => expect(server.requests.at(-1)?.path).toBe('customize/link-load'))
    left.stop()
    // From here on requests are answered at once again, while the first one is still held back.
    server.disturb('customize/link-load')
    const products = listLinkedRows(product, row)
    await products.loadMore()
    // The old answer comes in after the new rows are there, and must not replace them.
    answer()
    await leaving
    expect(products.rows.map(({ goodscode }) => goodscode)).toEqual([row?.goodscode])
    expect(product.recordsOf()).toMatchObject(products.rows)
  })

  // Flags may come as booleans, numbers or text, so '0' means off. A flag that is missing grants
  // nothing, and `is_readonly` overrules both buttons.
  test.each([
    [{ buttons: { add: true, delete: false } }, [true, false]],
    [{ buttons: { add: '0', delete: 1 } }, [false, true]],
    [{ buttons: { add: true, delete: true }, is_readonly: '1' }, [false, false]],
    [{}, [false, false]],
  ])('a table with %o lets rows come and go: %j', (granted, offered) => {
    const entry = { id: 1, customize_table: 'x', show_mode: 1, ...granted }
    const block = new BillBlock(page.bill, customTableBlock(entry), entry, 'customTable')
    // There is no component here that could own the watchers of the rows, so a scope takes that
    // place.
    const rows = effectScope().run(() => new DetailRows(page.edited, block))
    expect([rows?.mayAdd, rows?.mayDelete]).toEqual(offered)
  })

  // The new row is tied to its goods by `_guid`, which holds their `recguid`.
  test('a table below the goods keeps each row with its goods', async () => {
    const goods = partOf(page.bill, 'product')
    const [row] = goods.table.rows.values()
    const packing = goods.childBlocks.find(({ name }) => name === '包装要求')
    if (!row || !packing) throw new Error('no table')
    await packing.load(row.data)
    packing.addRecord({}, row)?.findFormField('material')?.enterText('kraft paper')
    const { data } = buildSaveBody(page.bill)
    expect(isJsonMap(data) && data.customize_table).toContainEqual({
      table_id: 1712,
      data: [
        expect.objectContaining({
          edit_mode: 1,
          fields: expect.arrayContaining([
            { name: 'material', value: 'kraft paper' },
            { name: '_guid', value: row.data.recguid },
          ]),
        }),
      ],
    })
    await page.save()
    // A second page loads the bill afresh, so the row must have come back from the server and not
    // from the first page.
    const later = new BillEditPage(sale, new BillEditRouteArgs(2980), () => {})
    await later.start()
    const again = partOf(later.bill, 'product').childBlocks.find(
      (child) => child.name === packing.name,
    )
    await again?.load(row.data)
    expect(again?.recordsOf(row.data)).toMatchObject([{ material: 'kraft paper' }])
  })
})

// Names are loaded for the first specification only, and must not turn up below the second.
test('what customers call a specification stands below it', async () => {
  const bill = new Bill(await getOrCreateModuleModel(product), 7)
  const specifications = partOf(bill, 'spec')
  await specifications.load()
  const names = specifications.childBlocks.find(({ name }) => name === 'cust_spec')
  const [first, second] = specifications.recordsOf()
  await names?.load(first)
  expect(names?.caption).toBe('product.specifications_customer')
  expect(names?.recordsOf(first)).toMatchObject([{ custgoodsno: 'IG-4007' }])
  expect(names?.recordsOf(second)).toEqual([])
})
