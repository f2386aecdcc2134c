import { expect, test, vi } from 'vitest'
import { login, startSignedInSession } from '@/core/session'
import { BillViewRouteArgs } from '@/bills/model/route-args'
import { connectSampleServer } from '../../../host/sample-server-for-test.ts'
import product from '.'
import { ProductListPage } from './product-list-page'
import { ProductViewPage } from './product-view-page'

const server = await connectSampleServer()
await startSignedInSession(await login('demo123', 'demo'))

test('a product shows the fields of its scheme, and is asked for by the folder it was found in', async () => {
  const list = new ProductListPage(product, { boxType: 'bmUnAudit' })
  await list.start()
  const page = new ProductViewPage(product, new BillViewRouteArgs(1, list.rows), vi.fn())
  await page.start()
  const { body } = server.requests.findLast(({ path }) => path === 'product/get') ?? {}
  expect(body).toEqual({ product_id: 1, type_kind: 7, is_edit: false })
  expect(page.hiddenFields).toEqual(['fabric'])
})
