import { afterEach, expect, test, vi } from 'vitest'
import { login, startSignedInSession } from '@/core/session'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import sale from '@/modules/sale'
import { showConfirmDialog } from '@/ui/dialogs'
import { overlay } from '@/ui/overlay'
import { pages } from '@/ui/page-stack/pages'
import { sale as contracts } from '../../../../sample-server/data/modules/sale.ts'
import {
  addGoods,
  choose,
  editBill,
  fieldOf,
  fillContract,
  firstOf,
  goodsOf,
  storedGoods,
  type,
} from '../../../../tests/unit/edited-bill.ts'
import { connectSampleServer } from '../../../../tests/unit/sample-server.ts'

vi.mock('@/ui/dialogs', () => ({ showConfirmDialog: vi.fn(async () => 'yes') }))

const server = await connectSampleServer()
await startSignedInSession(await login('demo123', 'demo'))
vi.spyOn(pages, 'push').mockResolvedValue(undefined)
afterEach(() => overlay.hide())

const records = server.store.recordsOf(contracts)
/** Those that have reached the server as a whole. */
const countSaves = () =>
  server.requests.filter(({ path, body }) => path === 'sale/save' && body).length

/** Another product is chosen for the goods, and the server doesn't tell of it. */
async function loseProduct(row: RecordRowModel) {
  server.disturb('import/data', { status: 503 })
  await choose(row, 'goodscode', 'K1001')
  await row.settle()
  server.disturb('import/data')
  expect(fieldOf(row, 'goodscode').message).toBe('common.choose_again')
}

test('a new contract whose answer got lost is there once, also if the user then corrects its number', async () => {
  const page = await editBill(sale)
  await fillContract(page)
  type(page.head, { contractno: 'A-1' })
  const count = records.all.length
  server.disturb('sale/save', { loseAnswer: true })
  await page.save()
  server.disturb('sale/save')
  type(page.head, { contractno: 'B-2' })
  await page.save()
  expect(overlay.content?.look).toBe('success')
  expect(records.all).toHaveLength(count + 1)
  const numbers = records.all.map(({ contractno }) => contractno)
  expect(numbers.filter((number) => number === 'A-1' || number === 'B-2')).toEqual(['B-2'])
})

test.each([
  ['a new contract', -1],
  ['new goods', 2986],
])(
  '%s that a slow server is still saving: the user is asked before it is sent again',
  async (_, id) => {
    const page = await editBill(sale, id)
    await fillContract(page)
    const countStored = async () => (id < 0 ? records.all : await storedGoods(id)).length
    const [stored, saves] = [await countStored(), countSaves()]
    const release = server.hold('sale/save')
    vi.useFakeTimers({ toFake: ['setTimeout'] })
    const saving = page.save()
    await vi.waitFor(() => expect(countSaves()).toBe(saves + 1))
    vi.advanceTimersByTime(10_000)
    vi.useRealTimers()
    // He has waited for long, gives up and tries again.
    overlay.content?.cancel?.()
    await saving
    server.disturb('sale/save')
    vi.mocked(showConfirmDialog).mockResolvedValueOnce('no')
    await page.save()
    expect(showConfirmDialog).toHaveBeenLastCalledWith('common.may_be_saved')
    release()
    await vi.waitFor(async () => expect(await countStored()).toBe(stored + 1))
    expect(countSaves()).toBe(saves + 1)
  },
)

test('goods whose product the server fails to tell are not saved as if all were well', async () => {
  const page = await editBill(sale, 2988)
  const row = firstOf(page)
  await page.edited.prepareRow(goodsOf(page), row)
  const count = countSaves()
  server.disturb('import/data', { status: 500, delay: 50 })
  await choose(row, 'goodscode', 'K1001')
  await page.save()
  server.disturb('import/data')
  expect([overlay.content?.look, countSaves()]).toEqual(['error', count])
})

test('a product whose data got lost has to be chosen again in a copy of its goods, too', async () => {
  const page = await editBill(sale, 2987)
  const row = firstOf(page)
  await page.edited.prepareRow(goodsOf(page), row)
  await loseProduct(row)
  await page.edited.copyRow(goodsOf(page), row)
  const copy = [...goodsOf(page).table.rows.values()].at(-1)
  expect(copy).not.toBe(row)
  expect(copy?.findFormField('goodscode')?.message).toBe('common.choose_again')
})

test('new goods whose data got lost are not saved either when somebody else has changed the contract', async () => {
  const [mine, theirs] = [await editBill(sale, 2988), await editBill(sale, 2988)]
  const row = await addGoods(mine)
  await choose(row, 'goodscode', 'K1050')
  await row.settle()
  type(row, { goodsnum: '3' })
  await loseProduct(row)
  type(theirs.head, { remark: 'theirs' })
  await theirs.save()
  const count = countSaves()
  await mine.save()
  expect([mine.head.data.remark, countSaves()]).toEqual(['theirs', count])
})
