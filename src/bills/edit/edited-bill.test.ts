import { afterEach, expect, test, vi } from 'vitest'
import { isJsonMap, listMaps } from '@/core/json'
import { login, startSignedInSession } from '@/core/session'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import product from '@/modules/product'
import sale from '@/modules/sale'
import { showConfirmDialog } from '@/ui/dialogs'
import { partOf } from '../../../tests/unit/bill-parts.ts'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import type { ModuleDefinition } from '../definition'
import { getOrCreateModuleModel } from '../model/module-model'
import { BillEditRouteArgs } from '../model/route-args'
import { BillEditPage } from './bill-edit-page'
import { RowEditRouteArgs } from './row-edit-args'
import { RowEditPage } from './row-edit-page'
import { buildSaveBody } from './save/save-body'

vi.mock('@/ui/dialogs', () => ({ showConfirmDialog: vi.fn(async () => 'yes') }))

const server = await connectSampleServer()
await startSignedInSession(await login('demo123', 'demo'))
const opened: BillEditPage[] = []
afterEach(() => {
  for (const page of opened.splice(0)) page.close()
  server.disturb('formula/get')
})

/** `formulas`: those of the company, by the fields that they fill. */
async function open(module: ModuleDefinition, id: number, formulas: Record<string, string> = {}) {
  const result = Object.entries(formulas).map(([target, expression]) => {
    const [form_name, table_name, field_name] = target.match(/\w+/g) ?? []
    return { form_name, table_name, field_name, expression }
  })
  server.disturb('formula/get', { body: JSON.stringify({ err_code: 0, result }) })
  const page = new (module.editPage ?? BillEditPage)(module, new BillEditRouteArgs(id), vi.fn())
  opened.push(page)
  await page.start()
  expect(page.loadError).toBe('')
  return page
}

function type(row: RecordRowModel, values: Record<string, string>) {
  for (const [name, text] of Object.entries(values)) row.findFormField(name)?.enterText(text)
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
  expect(row?.data.costprice).toBe(107)
})

test('goods that nobody has opened keep their quantities in step', async () => {
  const { bill, head } = await open(sale, 2981, {
    [`${goods}.[goodsnum]`]: `${contract}.[usdrate] * 24`,
  })
  type(head, { usdrate: '2' })
  const rows = [...partOf(bill, 'product').table.rows.values()]
  const quantities = rows.map(({ data }) => [data.goodsnum, data.stdnum])
  expect(quantities).toEqual(rows.map(({ data }) => [48, 48 * (Number(data.unitrate) || 1)]))
})

test('formulas follow the sums of goods, also back to where these were', async () => {
  const { bill, head } = await open(sale, 2981, {
    [`${contract}.[remark]`]: '{FrmBill_InfoSum.FTTable1}.[tqty]',
  })
  const [row] = partOf(bill, 'product').table.rows.values()
  const quantity = Number(row?.data.goodsnum)
  const sum = Number(partOf(bill, 'bill_sum').openCard()?.data.tqty)
  for (const more of [5, 0]) {
    if (row) type(row, { goodsnum: `${quantity + more}` })
    await vi.waitFor(() => expect(Number(head.data.remark)).toBe(sum + more))
  }
})

test('costs that nobody has opened are worked out and saved with a new contract', async () => {
  const page = await open(sale, -1, {
    '{ContractCostInfo.FTblYSB}.[productsum]': `SUM(${goods}.[amount])`,
  })
  expect(page.isModified).toBe(false)
  const row = partOf(page.bill, 'product').addRecord()
  if (row) type(row, { amount: '12' })
  const { data } = buildSaveBody(page.bill)
  const fields = { productsum: 12, recguid: expect.stringMatching(/^\d{8}/) }
  expect(data).toMatchObject({ cost: { data: [{ edit_mode: 1, fields }] } })
})

test('costs that a stored contract lacks are worked out when somebody opens them', async () => {
  server.disturb('common/cost', { body: JSON.stringify({ err_code: 0, result: [] }) })
  const page = await open(sale, 2981, {
    '{ContractCostInfo.FTblYSB}.[productsum]': `SUM(${goods}.[amount])`,
    [`${contract}.[remark]`]: '{ContractCostInfo.FTblYSB}.[productsum]',
  })
  server.disturb('common/cost')
  const costs = partOf(page.bill, 'cost')
  const card = costs.openCard()
  if (!card) throw new Error('no card')
  await page.edited.prepareRow(costs, card)
  expect([card.data.productsum, page.isModified]).toEqual([page.head.data.contractmoney, false])
})

test('a card that the company has added is saved as it shows, and looking at it is no change', async () => {
  const { structure } = await getOrCreateModuleModel(sale)
  const tables = isJsonMap(structure.sub) ? listMaps(structure.sub.customize_table) : []
  const entry = tables.find(({ id }) => id === 1711) ?? {}
  const { show_mode, buttons } = entry
  Object.assign(entry, { show_mode: 2, buttons: {} })
  const page = await open(sale, -1)
  Object.assign(entry, { show_mode, buttons })
  const card = partOf(page.bill, '验货安排')
  const row = card.openCard()
  if (!row) throw new Error('no card')
  const place = row.findFormField('place')
  place?.redefine({ default_value: 'Ningbo' })
  await page.edited.prepareRow(card, row)
  expect([place?.is_readonly, place?.value, page.isModified]).toEqual([false, 'Ningbo', false])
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

test('who discards what he has done to a row finds the contract as it was', async () => {
  const page = await open(sale, 2981, {
    [`${goods}.[goodsnum]`]: `${goods}.[packagenum] * ${goods}.[piecenum]`,
    [`${contract}.[contractmoney]`]: `SUM(${goods}.[goodsnum])`,
  })
  const block = partOf(page.bill, 'product')
  const [row] = block.table.rows.values()
  if (!row) throw new Error('no goods')
  const tables = () => [page.head, ...block.table.rows.values()].map(({ data }) => ({ ...data }))
  const before = tables()
  const visit = async (id: number, isAdded = false) => {
    const rowPage = new RowEditPage(new RowEditRouteArgs(page.edited, block, id, { isAdded }))
    await rowPage.start()
    return rowPage
  }
  const stored = await visit(row.recordId)
  type(row, { piecenum: '1000' })
  row.findFormField('goodsunit')?.clearInput()
  expect(page.head.data.contractmoney).not.toBe(before[0]?.contractmoney)
  expect(await stored.confirmLeave()).toBe(true)
  expect(showConfirmDialog).toHaveBeenCalledOnce()
  expect([page.isModified, tables()]).toEqual([false, before])

  const added = await visit(block.addRecord()?.recordId ?? 0, true)
  expect(await added.confirmLeave()).toBe(true)
  expect([page.isModified, tables()]).toEqual([false, before])

  // A row that came with all it needs stays if the user says that he is done with it.
  const { recguid: _guid, ...proposal } = before[1] ?? {}
  const cases = [
    [{}, false],
    [proposal, true],
  ] as const
  for (const [values, isKept] of cases) {
    const id = block.addRecord(values)?.recordId ?? 0
    const proposed = await visit(id, true)
    expect([proposed.finishRow(), await proposed.confirmLeave()]).toEqual([true, true])
    expect(block.table.rows.has(id)).toBe(isKept)
  }
})
