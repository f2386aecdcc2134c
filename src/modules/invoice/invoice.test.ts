import { expect, test, vi } from 'vitest'
import { login, startSignedInSession } from '@/core/session'
import { BillEditPage } from '@/bills/edit/bill-edit-page'
import { BillEditRouteArgs } from '@/bills/model/route-args'
import { overlay } from '@/ui/overlay'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import invoice from './index'

const server = await connectSampleServer()
await startSignedInSession(await login('demo123', 'boss'))

test("a new invoice in the company's own currency needs no rate to another one", async () => {
  server.disturb('common/change-rate', { body: JSON.stringify({ err_code: 0, result: [] }) })
  const page = new BillEditPage(invoice, new BillEditRouteArgs(-1), vi.fn())
  await page.start()
  expect(page.head.data).toMatchObject({ moneykind: '1', exchangerate: 1, rmbrate: 1 })
  expect(page.head.findFormField('usdrate')?.message).toBeFalsy()
  expect(overlay.content).toBeUndefined()

  page.head.findFormField('moneykind')?.enterValue('3')
  await vi.waitFor(() => expect(overlay.content?.look).toBe('error'))
  page.close()
})
