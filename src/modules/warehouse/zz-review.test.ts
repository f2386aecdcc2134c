/*
 * Signs in to a sample server, opens an edit page for `outboundBills.other` and puts two place
 * rows under one product row, to compare their `locationid` fields. The top-level awaits finish
 * before the test is registered, so the page finds a signed-in session.
 */
import { expect, test } from 'vitest'
import { login, startSignedInSession } from '@/core/session'
import { BillEditPage } from '@/bills/edit/bill-edit-page'
import { BillEditRouteArgs } from '@/bills/model/route-args'
import { placesBelow } from '@/warehouse/places'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import { outboundBills } from './outbound'

await connectSampleServer()
await startSignedInSession(await login('demo123', 'demo'))
test('x', async () => {
  const page = new BillEditPage(outboundBills.other, new BillEditRouteArgs(-1), () => {})
  await page.start()
  const goods = page.blocks.find(({ name }) => name === 'product')!
  const row = goods.addRecord({ goodscode: 'K10', outstorageid: 1 })!
  await page.edited.prepareRow(goods, row)
  const places = placesBelow(goods)!
  const place = places.addRecord({}, row)!
  await page.edited.prepareRow(places, place)
  const f = place.findFormField('locationid')!
  // Unlike the first place, this one starts with '0' and doesn't go through `prepareRow`.
  const none = places.addRecord({locationid: '0'}, row)!
  const n = none.findFormField('locationid')!
  expect([f.required, f.fieldType, f.value, f.definition.required, n.required, n.text, n.value]).toBe(1)
})
