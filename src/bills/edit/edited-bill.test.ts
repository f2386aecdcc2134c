/*
 * Opens bills of the sample server with formulas given by the test and checks that calculation,
 * copying and saving also reach parts that nobody has looked at. `open` puts the formulas in place
 * before the bill is loaded. A test then types into a row or copies one, and reads the result from
 * the data or from the body of a save.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { isJsonMap, listMaps } from '@/core/json'
import { login, startSignedInSession } from '@/core/session'
import product from '@/modules/product'
import sale from '@/modules/sale'
import { partOf } from '../../../tests/unit/bill-parts.ts'
import { editBill, type } from '../../../tests/unit/edited-bill.ts'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import type { ModuleDefinition } from '../definition'
import { getOrCreateModuleModel } from '../model/module-model'
import { buildSaveBody } from './save/save-body'

const server = await connectSampleServer()
await startSignedInSession(await login('demo123', 'demo'))
// Formulas belong to one test only; left in place, they would fill fields in the next.
afterEach(() => server.disturb('formula/get'))

/** `formulas`: those of the company, by the fields that they fill. */
function open(module: ModuleDefinition, id: number, formulas: Record<string, string> = {}) {
  const result = Object.entries(formulas).map(([target, expression]) => {
    // Takes the words out of a target: "{frmProductSpec.FTWriteProduct}.[costprice]" gives the
    // form, the table and the field, in this order.
    const [form_name, table_name, field_name] = target.match(/\w+/g) ?? []
    return { form_name, table_name, field_name, expression }
  })
  server.disturb('formula/get', { body: JSON.stringify({ err_code: 0, result }) })
  return editBill(module, id)
}

const goods = '{ContractProductInfo.FTWriteProduct1}'
const contract = '{frmContractEdit.FTTable1}'

test('formulas count what nobody has opened', async () => {
  const [spec, parts] = ['{frmProductSpec.FTWriteProduct}', '{frmProductParts.FTTblParts}']
  const { bill } = await open(product, 1, {
    [`${spec}.[costprice]`]: `SUM(${parts}.[partsratio]) * 100 + ${spec}.[fobprice]`,
  })
  const [row] = partOf(bill, 'spec').table.rows.values()
  if (row) type(row, { fobprice: '7' })
  // The ratios of the parts add up to 1, so 1 * 100 + 7 = 107. The test itself never loads these
  // parts, yet without them the sum would be missing.
  expect(row?.data.costprice).toBe(107)
})

test('a copied specification has its suppliers and parts, or there is no copy', async () => {
  const { bill, edited } = await open(product, 1)
  const specifications = partOf(bill, 'spec')
  const [row] = specifications.table.rows.values()
  if (!row) throw new Error('no specification')
  const count = specifications.table.rows.size
  // The parts can't be loaded, so the copy would be incomplete.
  server.disturb('product/parts', { status: 502 })
  await expect(edited.copyRow(specifications, row)).rejects.toThrow()
  server.disturb('product/parts')
  // The failed attempt leaves no row behind and doesn't count as a change.
  expect([specifications.table.rows.size, bill.isModified]).toEqual([count, false])

  await edited.copyRow(specifications, row)
  // The copy is put at the end of the records.
  const copy = specifications.recordsOf().at(-1)
  for (const [name, caption] of [
    ['supply', 'supplyername'],
    ['parts', 'partsname'],
  ] as const) {
    const part = partOf({ blocks: specifications.childBlocks }, name)
    const [own, copied] = [row.data, copy].map((parent) => part.recordsOf(parent))
    // Two empty lists would be equal as well, so the original must have something to copy.
    expect(own?.length).toBeGreaterThan(0)
    expect(copied?.map((record) => record[caption])).toEqual(own?.map((record) => record[caption]))
  }
})

test('goods that nobody has opened keep their quantities in step', async () => {
  const { bill, head } = await open(sale, 2981, {
    [`${goods}.[goodsnum]`]: `${contract}.[usdrate] * 24`,
  })
  // A rate of 2 gives 2 * 24 = 48 in all rows of goods.
  type(head, { usdrate: '2' })
  const rows = [...partOf(bill, 'product').table.rows.values()]
  const quantities = rows.map(({ data }) => [data.goodsnum, data.stdnum])
  // `stdnum` follows from the quantity: with a `unitrate` of 12 it would be 576. A rate that is
  // absent or 0 counts as 1.
  expect(quantities).toEqual(rows.map(({ data }) => [48, 48 * (Number(data.unitrate) || 1)]))
})

test('formulas follow the sums of goods, also back to where these were', async () => {
  const { bill, head } = await open(sale, 2981, {
    [`${contract}.[remark]`]: '{FrmBill_InfoSum.FTTable1}.[tqty]',
  })
  const [row] = partOf(bill, 'product').table.rows.values()
  const quantity = Number(row?.data.goodsnum)
  // The sum may cover more rows than the one that is changed, so it is read first and only the
  // difference is expected.
  const sum = Number(partOf(bill, 'bill_sum').openCard()?.data.tqty)
  // First 5 more, then the quantity from the beginning: the second round shows that a return to
  // the old value is noticed too.
  for (const more of [5, 0]) {
    if (row) type(row, { goodsnum: `${quantity + more}` })
    // The head follows a moment after the row, so the check is repeated until it holds.
    await vi.waitFor(() => expect(Number(head.data.remark)).toBe(sum + more))
  }
})

test('costs that nobody has opened are worked out and saved with a new contract', async () => {
  const page = await open(sale, -1, {
    '{ContractCostInfo.FTblYSB}.[productsum]': `SUM(${goods}.[amount])`,
  })
  // What formulas fill in when a new contract is opened is no change by the user.
  expect(page.isModified).toBe(false)
  const row = partOf(page.bill, 'product').addRecord()
  if (row) type(row, { amount: '12' })
  const { data } = buildSaveBody(page.bill)
  const fields = { productsum: 12, recguid: expect.stringMatching(/^\d{8}/) }
  // The costs are sent as a row of their own with the amount of 12, though the test has never
  // opened them. The guid must begin with eight digits.
  expect(data).toMatchObject({ cost: { data: [{ edit_mode: 1, fields }] } })
})

test('costs that a stored contract lacks are worked out when somebody opens them', async () => {
  // A successful but empty answer: the contract is stored and has no costs.
  server.disturb('common/cost', { body: JSON.stringify({ err_code: 0, result: [] }) })
  const page = await open(sale, 2981, {
    '{ContractCostInfo.FTblYSB}.[productsum]': `SUM(${goods}.[amount])`,
    [`${contract}.[remark]`]: '{ContractCostInfo.FTblYSB}.[productsum]',
  })
  server.disturb('common/cost')
  const costs = partOf(page.bill, 'cost')
  const card = costs.openCard()
  if (!card) throw new Error('no card')
  // The card is empty until it is prepared; only then do the formulas fill it.
  await page.edited.prepareRow(costs, card)
  // The remark hangs on the costs by a formula, and still looking at them leaves the bill
  // unmodified.
  expect([card.data.productsum, page.isModified]).toEqual([page.head.data.contractmoney, false])
})

test('a card that the company has added is saved as it shows, and looking at it is no change', async () => {
  const { structure } = await getOrCreateModuleModel(sale)
  const tables = isJsonMap(structure.sub) ? listMaps(structure.sub.customize_table) : []
  const entry = tables.find(({ id }) => id === 1711) ?? {}
  const { show_mode, buttons } = entry
  // Alters the entry in the shared structure, so it must happen before the page is opened and be
  // undone after it.
  Object.assign(entry, { show_mode: 2, buttons: {} })
  const page = await open(sale, -1)
  Object.assign(entry, { show_mode, buttons })
  const card = partOf(page.bill, '验货安排')
  const row = card.openCard()
  if (!row) throw new Error('no card')
  const place = row.findFormField('place')
  // The default is set on this one field before the row is prepared, which is when it is filled
  // in.
  place?.redefine({ default_value: 'Ningbo' })
  await page.edited.prepareRow(card, row)
  expect([place?.is_readonly, place?.value, page.isModified]).toEqual([false, 'Ningbo', false])
  // The default is sent although the bill counts as unmodified, so what the user sees on the card
  // is what gets stored. Other tables and fields may be sent beside it.
  expect(buildSaveBody(page.bill).data).toMatchObject({
    customize_table: expect.arrayContaining([
      {
        table_id: 1711,
        data: [
          expect.objectContaining({
            fields: expect.arrayContaining([{ name: 'place', value: 'Ningbo' }]),
            log_Info: expect.stringContaining('place:>Ningbo; '),
          }),
        ],
      },
    ]),
  })
})
