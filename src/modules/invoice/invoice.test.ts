/*
 * Runs the invoice module through the edit page, from opening to save, against a sample server
 * with one signed-in session. The tests share that server, so an answer set with disturb for a
 * path stays until another call for the same path replaces it. An id of -1 opens a new bill, other
 * ids open stored ones.
 */
import { expect, test, vi } from 'vitest'
import { isJsonMap, listMaps } from '@/core/json'
import { currentSession, login, startSignedInSession } from '@/core/session'
import { BillEditPage } from '@/bills/edit/bill-edit-page'
import { getOrCreateModuleModel } from '@/bills/model/module-model'
import { BillEditRouteArgs } from '@/bills/model/route-args'
import { overlay } from '@/ui/overlay'
import { partOf } from '../../../tests/unit/bill-parts.ts'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import invoice from './index'

const server = await connectSampleServer()
await startSignedInSession(await login('demo123', 'boss'))

test('rates that have not come are no missing ones', async () => {
  server.disturb('common/change-rate', { status: 500, body: '{}' })
  const page = new BillEditPage(invoice, new BillEditRouteArgs(-1), vi.fn())
  await page.start()
  expect(page.head.findFormField('usdrate')?.message).toBeTruthy()
  page.close()
  // The next test expects no overlay at all, so nothing of this failure may stay open.
  overlay.hide()
})

test("a new invoice in the company's own currency can do without the rate to another one", async () => {
  // This answer succeeds with an empty list, unlike the failed request in the test before.
  server.disturb('common/change-rate', { body: JSON.stringify({ err_code: 0, result: [] }) })
  const page = new BillEditPage(invoice, new BillEditRouteArgs(-1), vi.fn())
  await page.start()
  expect(page.head.data).toMatchObject({ moneykind: '1', exchangerate: 1, rmbrate: 1 })
  expect(page.head.findFormField('usdrate')?.message).toBeFalsy()
  expect(overlay.content).toBeUndefined()

  // Now a rate is really needed and the list has none, so the error comes only with this choice.
  page.head.findFormField('moneykind')?.enterValue('3')
  await vi.waitFor(() => expect(overlay.content?.look).toBe('error'))
  page.close()

  // Without an answer of its own, the path gives the server's rates again.
  server.disturb('common/change-rate')
  const other = new BillEditPage(invoice, new BillEditRouteArgs(-1), vi.fn())
  await other.start()
  expect(other.head.data).toMatchObject({ rmbrate: 1, usdrate: 0.139571 })
  other.close()
})

test('the card that sums up the invoices received stays the only one where the company hides it', async () => {
  const { structure } = await getOrCreateModuleModel(invoice)
  const parts = isJsonMap(structure.sub) ? listMaps(structure.sub.fix_form) : []
  // If no part is called ticket, this changes only a throwaway object and the test goes on with
  // the card visible.
  Object.assign(parts.find(({ name }) => name === 'ticket') ?? {}, { edit_visible: '0' })
  const page = new BillEditPage(invoice, new BillEditRouteArgs(4), vi.fn())
  await page.start()
  const [arrival] = partOf(page.bill, 'detail').table.rows.values()
  arrival?.findFormField('vatinvno')?.enterText('X9')
  const cards = partOf(page.bill, 'ticket').table.rows
  await vi.waitFor(() => expect([...cards.values()][0]?.data.vatinvno).toContain('X9'))
  // One false means one card, and the stored one: an added card would show up as a second entry.
  expect([...cards.values()].map(({ isNew }) => isNew)).toEqual([false])
  page.close()
})

test('what the user has emptied in a new arrival stays so, also if somebody else saves the notice first', async () => {
  const open = async () => {
    const page = new BillEditPage(invoice, new BillEditRouteArgs(5), vi.fn())
    await page.start()
    return page
  }
  // Both pages load before either saves, so mine doesn't know of the remark that theirs stores
  // first.
  const [mine, theirs] = [await open(), await open()]
  const arrivals = partOf(mine.bill, 'detail')
  const row = arrivals.addRecord({ vatinvno: 'N7' })
  if (!row) throw new Error('no arrival')
  await mine.edited.prepareRow(arrivals, row)
  // Unless the amount was filled in here, the 0 at the end would prove nothing.
  expect(row.data.vatmoney).toBeGreaterThan(0)
  for (const name of ['vatmoney', 'receivedate']) row.findFormField(name)?.clearInput()
  theirs.head.findFormField('remark')?.enterText('theirs')
  for (const page of [theirs, mine]) {
    await page.save()
    page.close()
  }
  const data = { bill_id: 5, module_id: 3103 }
  const stored = await currentSession().loadDataList('invoice/detail', { data })
  expect(stored).toMatchObject([{ vatinvno: 'N7', vatmoney: 0, receivedate: null }])
})

test('a notice names the contracts that its goods are for', async () => {
  const page = new BillEditPage(invoice, new BillEditRouteArgs(-1), vi.fn())
  await page.start()
  const goods = partOf(page.bill, 'product')
  for (const salecontractno of ['SC-1', 'SC-2']) {
    goods.addRecord({ salecontractno, custcontractno: 'PO-1' })
  }
  // Different numbers are joined by a comma, while PO-1, which both goods share, appears once.
  await vi.waitFor(() => expect(page.head.data.salecontractno).toBe('SC-1,SC-2'))
  expect(page.head.data.custcontractno).toBe('PO-1')
  page.close()
})
