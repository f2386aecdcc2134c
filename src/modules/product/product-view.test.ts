import { expect, test, vi } from 'vitest'
import { currentSession, login, startSignedInSession } from '@/core/session'
import { makeRoot, type TypeKind } from '@/dict/product-types/product-type'
import { BillViewRouteArgs } from '@/bills/model/route-args'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import product from '.'
import { ProductActions } from './product-actions'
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
  await vi.waitFor(() => expect(page.hiddenFields).toEqual(['fabric']))
})

test('a product goes into the shopping box and out of it', async () => {
  const listener = { onRowsChanged: vi.fn(), onRecordSaved: vi.fn() }
  const actionsIn = (folder: TypeKind) =>
    new ProductActions({ productid: 7, status: '0' }, makeRoot(folder, ''), listener, false)
  const listBox = async () => {
    const page = { page_size: 50, page_index: 1, date_range: ['', ''] }
    const data = { module_id: 501, device: 0, type_kind: 5, ...page }
    const rows = await currentSession().loadDataList('product/batch-get', { data })
    return rows.map(({ productid }) => productid)
  }
  const entries = await actionsIn('tkCompany').load()
  await entries.find(({ title }) => title === 'product.add_to_cart')?.action?.()
  await vi.waitFor(async () => expect(await listBox()).toEqual([7]))
  expect(await actionsIn('tkShop').removeFromBox()).toBe(true)
  expect(await listBox()).toEqual([])
  expect(listener.onRowsChanged).toHaveBeenCalledExactlyOnceWith([7], {})
})
