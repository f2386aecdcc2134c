/*
 * Runs real edit pages against a sample server and checks that saving neither stores goods twice
 * nor sends what is incomplete. The server can be told to fail, to lose an answer or to hold a
 * save back; the tests then compare what its store holds with the number of saves that have
 * reached it. Session, server and store are set up once and shared by the tests, so counts are
 * taken within each test and compared with later ones, not with fixed numbers.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { login, startSignedInSession } from '@/core/session'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import sale from '@/modules/sale'
import { showConfirmDialog } from '@/ui/dialogs'
import { overlay } from '@/ui/overlay'
import { pages } from '@/ui/page-stack/pages'
import { fileTable } from '../../../../sample-server/data/modules/module.ts'
import { sale as contracts } from '../../../../sample-server/data/modules/sale.ts'
import { partOf } from '../../../../tests/unit/bill-parts.ts'
import {
  addGoods,
  choose,
  editBill,
  fieldOf,
  fillContract,
  firstOf,
  goodsOf,
  type,
} from '../../../../tests/unit/edited-bill.ts'
import { connectSampleServer } from '../../../../tests/unit/sample-server.ts'
import { uploadFiles } from '../../attachments/uploads'
import { BillFile } from '../../model/bill-file'
import type { BillEditPage } from '../bill-edit-page'

// Questions are answered with yes unless a test queues another answer, so a repeated save goes
// ahead by default.
vi.mock('@/ui/dialogs', () => ({ showConfirmDialog: vi.fn(async () => 'yes') }))

const server = await connectSampleServer()
await startSignedInSession(await login('demo123', 'demo'))
vi.spyOn(pages, 'push').mockResolvedValue(undefined)
beforeEach(() => void vi.mocked(showConfirmDialog).mockClear())
afterEach(() => overlay.hide())

const records = server.store.recordsOf(contracts)
/** Those that have reached the server as a whole. */
const countSaves = () =>
  server.requests.filter(({ path, body }) => path === 'sale/save' && body).length

/** Another product is chosen for the goods, and the server doesn't tell of it. */
async function loseProduct(row: RecordRowModel) {
  server.disturb('import/data', { status: 503 })
  await choose(row, 'goodscode', 'K1001')
  // The import has to have failed before the disturbance ends, or it could still get its answer.
  await row.settle()
  server.disturb('import/data')
  expect(fieldOf(row, 'goodscode').message).toBe('common.choose_again')
}

// The first save is stored as A-1 though its answer is lost. The second has to find that contract
// and change it: one record more than before, and B-2 as the only one of the two numbers.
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

/** Nobody waits any more for a server that is still storing. Answers what lets it finish. */
async function saveInVain(page: BillEditPage, leave = async () => overlay.content?.cancel?.()) {
  const saves = countSaves()
  const release = server.hold('sale/save')
  // Faked before the save starts, so that its timers obey the jump of ten seconds below. Just
  // setTimeout is replaced; the traffic with the server goes on in real time.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  const saving = page.save()
  // The request must be with the server before the user gives up, or nothing would still be
  // storing there.
  await vi.waitFor(() => expect(countSaves()).toBe(saves + 1))
  // Nobody can give up before he has waited for long.
  vi.advanceTimersByTime(10_000)
  vi.useRealTimers()
  await leave()
  await saving
  // Later saves get through again, while the first stays held until the caller uses `release`.
  server.disturb('sale/save')
  return release
}

async function addFile({ bill }: BillEditPage) {
  const part = partOf(bill, 'attachment')
  const create = () => new BillFile('file', { catalog_id: part.catalog_id })
  await uploadFiles(part, [{ file: new File(['x'], 'packing.txt'), create }])
}

/** The phone goes from Wi-Fi to its mobile network. */
async function loseConnection() {
  // Closing breaks the request under way. The server then listens on the same port with the same
  // store, so the next request reaches it.
  await server.close()
  await server.listen(server.port, '127.0.0.1')
}

test.each([
  ['a new contract', -1, fillContract, undefined],
  ['new goods', 2986, fillContract, undefined],
  ['a new file', 2984, addFile, undefined],
  ['a new contract after the connection has broken', -1, fillContract, loseConnection],
])(
  '%s: the user is asked before it is sent again while a slow server may still be saving it',
  async (_, id, add, leave) => {
    const page = await editBill(sale, id)
    await add(page)
    // A new contract has no record under -1, so whole contracts are counted for it; for a stored
    // one it is the rows of goods and files together.
    const countStored = () => {
      const tables = ['product', fileTable(partOf(page.bill, 'attachment').catalog_id)]
      const record = records.find(id)
      return record
        ? tables.flatMap((table) => records.rowsOf(table, record)).length
        : records.all.length
    }
    // Taken after the row was added on the page but before it is saved, so the store doesn't have
    // it yet.
    const [stored, saves] = [countStored(), countSaves()]
    const release = await saveInVain(page, leave)
    vi.mocked(showConfirmDialog).mockResolvedValueOnce('no')
    await page.save()
    expect(showConfirmDialog).toHaveBeenLastCalledWith('common.may_be_saved')
    release()
    await vi.waitFor(() => expect(countStored()).toBe(stored + 1))
    // One save in all: the held one, which arrived late. The second ended with the user's no and
    // sent nothing.
    expect(countSaves()).toBe(saves + 1)
  },
)

// Both pages open the contract before either changes it. The colleague's save makes the stored
// version a newer one, which must not pass for a sign that the held save has arrived.
test('the user is asked also when a colleague has changed the contract meanwhile', async () => {
  const [mine, theirs] = [await editBill(sale, 2986), await editBill(sale, 2986)]
  await fillContract(mine)
  const release = await saveInVain(mine)
  type(theirs.head, { remark: 'theirs' })
  await theirs.save()
  const saves = countSaves()
  vi.mocked(showConfirmDialog).mockResolvedValueOnce('no')
  await mine.save()
  release()
  expect(showConfirmDialog).toHaveBeenLastCalledWith('common.may_be_saved')
  expect(countSaves()).toBe(saves)
})

test('goods whose product the server fails to tell are not saved as if all were well', async () => {
  const page = await editBill(sale, 2988)
  const row = firstOf(page)
  await page.edited.prepareRow(goodsOf(page), row)
  const count = countSaves()
  // The delay keeps the product on its way when the save starts, so the save has to wait for the
  // row and notice the failure itself.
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
  // Without a copy the last row could be the source itself, which carries the same message, and
  // the next check would prove nothing.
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
  // The remark shows that the page has gone on with the colleague's version; the unchanged count
  // shows that the lost product still kept the save back.
  expect([mine.head.data.remark, countSaves()]).toEqual(['theirs', count])
})

const refusal = { body: JSON.stringify({ err_code: 3, err_msg: '单据正在保存', result: null }) }

// The first and third values serve just the title. A `fault` is what the second save meets while
// the first is still held.
test.each([
  ['a new contract', -1, 'was refused', refusal],
  ['new goods', 2989, 'was refused', refusal],
  ['new goods', 2978, 'found no server', { status: 503 }],
])(
  '%s (%i) stored by a slow server: there once although a second save %s meanwhile',
  async (_, id, _end, fault) => {
    const page = await editBill(sale, id)
    await fillContract(page)
    const record = records.find(id)
    const countStored = () => (record ? records.rowsOf('product', record) : records.all).length
    const stored = countStored()
    const release = await saveInVain(page)
    server.disturb('sale/save', fault)
    await page.save()
    // With one row stored at first, the counts run 1 after the failed second save, 2 once the held
    // one is released, and still 2 after the third, which succeeds without adding the goods again.
    expect([overlay.content?.look, countStored()]).toEqual(['error', stored])
    server.disturb('sale/save')
    release()
    await vi.waitFor(() => expect(countStored()).toBe(stored + 1))
    await page.save()
    expect([overlay.content?.look, countStored()]).toEqual(['success', stored + 1])
  },
)

test('the user is asked again while the first of two saves may still be under way', async () => {
  const page = await editBill(sale, 2977)
  await fillContract(page)
  const release = await saveInVain(page)
  server.disturb('sale/save', { status: 503 })
  await page.save()
  server.disturb('sale/save')
  const saves = countSaves()
  // The second save may have asked the same question, so earlier calls are cleared; the check
  // below then speaks of the third save alone.
  vi.mocked(showConfirmDialog).mockClear().mockResolvedValueOnce('no')
  await page.save()
  release()
  expect(showConfirmDialog).toHaveBeenCalledWith('common.may_be_saved')
  expect(countSaves()).toBe(saves)
})
