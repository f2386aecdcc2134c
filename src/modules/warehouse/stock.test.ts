import { expect, test, vi } from 'vitest'
import { textOf, type JsonMap } from '@/core/json'
import { currentSession, login, startSignedInSession } from '@/core/session'
import { BillEditPage } from '@/bills/edit/bill-edit-page'
import { BillEditRouteArgs, BillViewRouteArgs } from '@/bills/model/route-args'
import { getPermittedModuleHandler } from '@/bills/registry/module-handlers'
import { BillViewPage } from '@/bills/view/bill-view-page'
import { showBottomSheetPanel, showConfirmDialog } from '@/ui/dialogs'
import { overlay } from '@/ui/overlay'
import { prepareOperation } from '@/ui/overlay/run-operation'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import counting from './counting'
import copies from './counting/copies'
import { CountingCopyPage } from './counting/counting-copy-page'
import stock from './stock'
import { StockConditions } from './stock/stock-conditions'

vi.mock('@/ui/dialogs', async (load) => ({
  ...(await load<object>()),
  showConfirmDialog: vi.fn(async () => 'yes'),
  showBottomSheetPanel: vi.fn(),
}))
const server = await connectSampleServer()
await startSignedInSession(await login('demo123', 'boss'))

const lastBody = (path: string) =>
  server.requests.findLast((request) => request.path === path)?.body

test('the stock is found by many conditions, or by what a label says', async () => {
  const conditions = new StockConditions(currentSession())
  await conditions.load()
  const plain = { contract_type: -1, pro_type: -1, product_active: 0, view_unit_type: '-1' }
  expect(await conditions.buildStockQueryRequest('advanced')).toEqual(plain)

  const advanced = conditions.schemeOf('advanced').row
  advanced.findFormField('goods_code')?.enterText('K10')
  advanced.findFormField('storage_id')?.enterValue('1;2')
  advanced.findFormField('view_unit_type')?.chooseOption({ key: '2', text: '' })
  advanced.findFormField('is_show_zero')?.enterValue(true)
  expect(await conditions.buildStockQueryRequest('advanced')).toEqual({
    ...plain,
    goods_code: { value: 'K10', is_accurate: 0 },
    storage_id: '1,2',
    view_unit_type: '2',
    is_show_zero: 1,
  })

  const scanned = conditions.schemeOf('scanned').row
  const enter = (name: string, text: string) => scanned.findFormField(name)?.enterText(text)
  enter('storage_id', '没有的仓库')
  await expect(conditions.buildStockQueryRequest('scanned')).rejects.toThrow('没有的仓库')
  enter('storage_id', '余姚周转仓')
  enter('location_id', 'A-02')
  enter('bar_code', 'K1001-1')
  expect(await conditions.buildStockQueryRequest('scanned')).toEqual({
    ...plain,
    storage_id: '2',
    location_id: '202',
    goods_code_list: 'K1001',
    specno_list: 'K1001-1',
  })
  // Two warehouses have such a place: the user is asked, and must be able to answer.
  enter('storage_id', '')
  vi.mocked(showBottomSheetPanel).mockImplementationOnce(async () => {
    expect(overlay.blocks).toBe(false)
    return { key: '102' }
  })
  const query = await prepareOperation(() => conditions.buildStockQueryRequest('scanned'))
  expect(query).toMatchObject({ storage_id: '1', location_id: '102' })
  enter('bar_code', '4711')
  await expect(conditions.buildStockQueryRequest('scanned')).rejects.toThrow('4711')
})

test('an article tells which bills have changed its stock', async () => {
  const list = new (stock.listPage ?? never())(stock)
  await list.start()
  expect(server.requests.some(({ path }) => path === 'storage/batch-get')).toBe(false)
  const data = { module_id: 6371, pagesize: 1, pageindex: 1, device: 0 }
  const [record = {}] = await currentSession().loadDataList('storage/batch-get', { data })
  const args = new BillViewRouteArgs(Number(record.id), undefined, record)
  const view = new BillViewPage(stock, args, vi.fn())
  await view.start()
  expect(view.record.specno).toBe(record.specno)
  const [, movements] = view.blocks
  await movements?.load()
  const rows = movements?.recordsOf() ?? []
  const total = rows.reduce((sum, { amount }) => sum + Number(amount), 0)
  expect(total).toBe(record.amount)
  const [newest = {}] = rows
  const handler = getPermittedModuleHandler(Number(newest.moduleid)) ?? never()
  const open = vi.spyOn(handler, 'openRecord').mockResolvedValue()
  await movements?.kind.openRecord?.(newest)
  expect(open).toHaveBeenCalledExactlyOnceWith(newest.billid)
})

test('a copy of the stock becomes a stocktake', async () => {
  const page = new CountingCopyPage()
  await page.start()
  await page.runCountingCopy()
  expect(overlay.content?.text).toBe('warehouse.cannot_be_empty')
  const fieldOf = (name: string) => page.scheme.row.findFormField(name)
  fieldOf('storage_id')?.enterValue('2')
  fieldOf('location_id')?.enterValue('201;202')
  await page.runCountingCopy()
  expect(lastBody('check/copy')).toEqual({ type: 0, storage_id: 2, location_id: ['201', '202'] })
  expect(overlay.content?.text).toBe('warehouse.copy_library_successfully')
  // Whoever copies it once more is asked first.
  await page.runCountingCopy()
  expect(showConfirmDialog).toHaveBeenCalledOnce()
  expect(lastBody('check/copy')).toMatchObject({ type: 1 })

  const list = new (copies.listPage ?? never())(copies)
  await list.start()
  await list.reload()
  const [copy = {}] = list.rows.list.rows
  expect(list.rows.rowActions(copy)).toHaveLength(2)
  const source = { importKind: 636106, ids: [Number(copy.checkid)] }
  const edit = new BillEditPage(counting, new BillEditRouteArgs(-1, undefined, { source }), vi.fn())
  await edit.start()
  expect(edit.loadError).toBe('')
  const goods = edit.blocks.find(({ name }) => name === 'product')?.recordsOf() ?? []
  expect(new Set(goods.map(({ locationid }) => textOf(locationid)))).toEqual(
    new Set(['201', '202']),
  )
  expect(goods.every(({ amount, actamount }: JsonMap) => amount === actamount)).toBe(true)

  expect(await list.rows.removeRow(copy)).toBe(true)
  expect(list.rows.has(Number(copy.checkid))).toBe(false)
})

function never(): never {
  throw new Error('the module has no page of its own')
}
