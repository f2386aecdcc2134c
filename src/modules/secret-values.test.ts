/*
 * Checks that a user who may not see a value finds it masked in the details and missing from the
 * form, and that open values show in both. Each case signs in as its user, opens record 1 of a
 * module once for editing and once for viewing, and compares the two for the fields it names.
 */
import { expect, test, vi } from 'vitest'
import { login, startSignedInSession } from '@/core/session'
import { BillEditPage } from '@/bills/edit/bill-edit-page'
import type { BillModule } from '@/bills/model/module'
import {
  BillEditRouteArgs,
  BillViewRouteArgs,
  ProductSelectRouteArgs,
} from '@/bills/model/route-args'
import { BillViewPage } from '@/bills/view/bill-view-page'
import { connectSampleServer } from '../../tests/unit/sample-server.ts'
import customer from './customer'
import product from './product'
import { ProductSelectPage } from './product/product-select-page'

await connectSampleServer()

/**
 * The details are asked to rewrite the word text: a masked value comes back as asterisks, an open
 * one unchanged.
 */
const secret = { details: '******', isOnForm: false }
const open = { details: 'text', isOnForm: true }

test.each([
  ['xuhan', product, '', { costprice: secret, fobprice: open, goodscname: open }],
  ['xuhan', product, 'spec', { costprice: secret, fobprice: open }],
  ['xuhan', product, 'spec/supply', { stockprice: secret, supplyername: open }],
  ['warehouse', product, '', { fobprice: secret }],
  ['demo', product, 'spec/supply', { stockprice: open }],
  ['accountant', customer, '', { telno: secret, address: secret, city: open }],
  ['accountant', customer, 'contact', { linkemail: secret, linkname: open }],
  ['demo', customer, 'contact', { linkemail: open }],
])('%s sees the same in details and forms (%#)', async (...sample) => {
  const [user, module, place, expected] = sample
  await startSignedInSession(await login('demo123', user))
  const edited = await openForm(module, place)
  const details = await openDetails(module, place)
  // A field that the form lacks altogether gives undefined and not false, so a misspelt name fails
  // the comparison and does not pass for a hidden one.
  const found = Object.keys(expected).map((name) => [
    name,
    { details: details(name), isOnForm: edited.findFormField(name)?.is_visible },
  ])
  expect(Object.fromEntries(found)).toEqual(expected)
})

test.each([
  ['warehouse', '******'],
  ['demo', 'text'],
])('%s sees the price of products that he can choose as %s', async (user, shown) => {
  await startSignedInSession(await login('demo123', user))
  const page = new ProductSelectPage(new ProductSelectRouteArgs(0, false))
  expect(page.rewrite('text', 'fobprice', {})).toBe(shown)
})

async function openForm(module: BillModule, place: string) {
  const page = new BillEditPage(module, new BillEditRouteArgs(1), vi.fn())
  await page.start()
  const block = await findPart(page, place)
  const [row] = block?.table.rows.values() ?? []
  // Visibility is read from the fields of the row, so the row is prepared first. A place without a
  // part or a row falls back to the head.
  if (block && row) await page.edited.prepareRow(block, row)
  return row ?? page.head
}

async function openDetails(module: BillModule, place: string) {
  const page = new BillViewPage(module, new BillViewRouteArgs(1), vi.fn())
  await page.start()
  const { rewrite } = (await findPart(page, place)) ?? page
  return (name: string) => rewrite('text', name, page.record)
}

/** A part of the record or, behind a slash, one below its first row. */
async function findPart({ bill }: BillEditPage | BillViewPage, place: string) {
  // For spec/supply the part spec is loaded first, then supply for the first record of spec. Plain
  // spec leaves lower undefined and ends at the part itself.
  const [name, lower] = place.split('/')
  const block = bill.blocks.find((part) => part.name === name)
  await block?.load()
  const below = block?.childBlocks.find((part) => part.name === lower)
  await below?.load(block?.recordsOf()[0])
  return below ?? block
}
