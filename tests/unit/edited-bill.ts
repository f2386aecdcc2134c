// A record on its page, and what a user does to it there.
import { expect, onTestFinished, vi } from 'vitest'
import { currentSession } from '@/core/session'
import { BillEditPage } from '@/bills/edit/bill-edit-page'
import type { ModuleDefinition } from '@/bills/definition'
import { BillEditRouteArgs } from '@/bills/model/route-args'
import { dictionaryCache } from '@/dict/dictionary-cache'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import sale from '@/modules/sale'
import type { SampleServer } from '../../sample-server/server.ts'
import { partOf } from './bill-parts.ts'
import { defineFormulas } from './formula-bill.ts'

/** The page closes with the test. */
export async function editBill(
  module: ModuleDefinition,
  id = -1,
  options?: BillEditRouteArgs['options'],
) {
  const args = new BillEditRouteArgs(id, undefined, options)
  const page = new (module.editPage ?? BillEditPage)(module, args, vi.fn())
  // Registered before the start, so that the page is closed even if starting it fails.
  onTestFinished(() => page.close())
  await page.start()
  expect(page.loadError).toBe('')
  return page
}

/** A contract of a company that has these formulas. */
export async function editContract(
  server: SampleServer,
  id: number,
  formulas: Record<string, string>,
) {
  const result = defineFormulas(formulas)
  // The formulas are replaced only while the page loads; the second call, without an answer, ends
  // that before the test goes on.
  server.disturb('formula/get', { body: JSON.stringify({ err_code: 0, result }) })
  const page = await editBill(sale, id)
  server.disturb('formula/get')
  return page
}

/**
 * Throws on an unknown name, so that a misspelt field fails here and not later as an undefined
 * value.
 */
export function fieldOf(row: RecordRowModel, name: string) {
  const field = row.findFormField(name)
  if (!field) throw new Error(`no field ${name}`)
  return field
}

/**
 * The texts are entered in the order in which the object lists them, which counts where one field
 * changes another.
 */
export function type(row: RecordRowModel, values: Record<string, string>) {
  for (const [name, text] of Object.entries(values)) fieldOf(row, name).enterText(text)
}

/** What follows from the choice is still to come then. */
export async function choose(row: RecordRowModel, name: string, caption: string) {
  const field = fieldOf(row, name)
  const { dictionary } = field
  if (!dictionary) throw new Error(`no dictionary for ${name}`)
  // A dictionary with system numbers is searched through the cache, any other by comparing its own
  // items with the whole caption.
  const found = dictionary.usesSystemNumbers
    ? await dictionaryCache().fetchDictionaryPage(dictionary, { search: caption })
    : dictionary.items.filter(({ value }) => value === caption)
  // A search may find several entries; the first is taken. If nothing is found, an empty selection
  // is applied and no error is thrown here.
  field.applyDictionarySelection(found.slice(0, 1))
}

export const goodsOf = (page: BillEditPage) => partOf(page.bill, 'product')

/**
 * The first row in the order of the table's map; a block without rows is an error.
 */
export function firstOf(page: BillEditPage, name = 'product') {
  const [row] = partOf(page.bill, name).table.rows.values()
  if (!row) throw new Error(`no rows of ${name}`)
  return row
}

export async function addGoods(page: BillEditPage, values: Record<string, string> = {}) {
  const row = goodsOf(page).addRecord()
  if (!row) throw new Error('no row')
  // The row is prepared before anything is typed, so that the given texts have the last word over
  // whatever the preparation fills in.
  await page.edited.prepareRow(goodsOf(page), row)
  type(row, values)
  return row
}

/** All that a new contract needs. */
export async function fillContract(page: BillEditPage) {
  await choose(page.head, 'custname', 'Istafield')
  await choose(page.head, 'moneykindid', 'USD')
  return addGoods(page, {
    goodscode: 'X1',
    goodscname: '铲',
    goodsunit: 'PC',
    goodsnum: '3',
    price: '2.5',
  })
}

/** What the server has of the goods of a contract. */
export const storedGoods = (id: number) =>
  currentSession().loadDataList('sale/product', { data: { bill_id: id } })
