/*
 * Runs the check for goods that others have taken meanwhile against the sample server. Each test
 * makes a notice of ten pieces, brings its goods into a purchase bill and, by lowering the notice
 * or saving a second copy of the bill, leaves less than was taken. The question is mocked and
 * answered with no unless a test queues a yes, so a false from `confirm` means that it was asked
 * or that the save was given up.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { login, startSignedInSession } from '@/core/session'
import { inboundBills } from '@/modules/warehouse/inbound'
import { showConfirmDialog } from '@/ui/dialogs'
import { pages } from '@/ui/page-stack/pages'
import { inboundNotice } from '../../../sample-server/data/modules/inbound-notice.ts'
import { purchaseInbound } from '../../../sample-server/data/modules/inbound.ts'
import { editBill, firstOf, goodsOf, type } from '../../../tests/unit/edited-bill.ts'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import type { BillEditPage } from '../edit/bill-edit-page'

vi.mock('@/ui/dialogs', async (original) => ({
  ...(await original<object>()),
  showConfirmDialog: vi.fn(),
}))

vi.spyOn(pages, 'push').mockResolvedValue(undefined)

const server = await connectSampleServer()
await startSignedInSession(await login('demo123', 'boss'))
const asked = vi.mocked(showConfirmDialog)
// The reset also drops queued answers and counted calls, which would otherwise reach into the next
// test.
beforeEach(() => void asked.mockReset().mockResolvedValue('no'))

/** A notice of ten pieces, of which others take some. */
function makeNotice() {
  const notices = server.store.recordsOf(inboundNotice)
  const model = notices.heads.at(-1) ?? {}
  const id = notices.nextId
  const notice = { ...model, id, scheduleno: `N-${id}` }
  const row = { ...notices.rowsOf('product', model)[0], scheduleid: id, scheduleproductid: id }
  // The guid stays the same while the number changes, because the check finds the row again by it.
  const leave = (goodsnum: number) =>
    notices.putRows('product', notice, [{ ...row, recguid: `goods-${id}`, goodsnum }])
  notices.put(notice)
  leave(10)
  return { source: { importKind: 631222, ids: [id] }, leave }
}

const confirm = ({ edited, bill }: BillEditPage, signal?: AbortSignal) =>
  edited.imports.left.confirm(bill, signal)

// With 6 left of 10: all ten are too many, 6 just fit, and 5 copied once make 10 again, since the
// copy keeps the guid of its origin and both rows are summed.
test.each([
  { name: 'as many as there were', isAsked: true, change: () => {} },
  {
    name: 'a part of them',
    isAsked: false,
    change: (page: BillEditPage) => type(firstOf(page), { num: '6' }),
  },
  {
    name: 'a part of them twice',
    isAsked: true,
    change: (page: BillEditPage) => {
      type(firstOf(page), { num: '5' })
      return page.edited.copyRow(goodsOf(page), firstOf(page))
    },
  },
])('who takes $name, of which there are less by now, is asked: $isAsked', async (taken) => {
  const { source, leave } = makeNotice()
  const page = await editBill(inboundBills.purchase, -1, { source })
  await taken.change(page)
  expect(await confirm(page)).toBe(true)
  leave(6)
  expect(await confirm(page)).toBe(!taken.isAsked)
})

test('nobody is asked after he has given up the save, nor about goods that cannot be found again', async () => {
  const { source, leave } = makeNotice()
  const page = await editBill(inboundBills.purchase, -1, { source })
  leave(6)
  // Holds the answer back, so that the save is given up while the check is still waiting for it.
  const release = server.hold('import/data')
  const giving = new AbortController()
  const confirming = confirm(page, giving.signal)
  giving.abort()
  release()
  expect(await confirming).toBe(false)
  expect(asked).not.toHaveBeenCalled()
})

test('goods that come into a stored bill are compared, too, when a colleague has saved that one', async () => {
  const { source, leave } = makeNotice()
  const { all } = server.store.recordsOf(purchaseInbound)
  const id = Number(all.find((one) => one.status === '0' && one.approvestatus === '0')?.id)
  const [theirs, mine] = [
    await editBill(inboundBills.purchase, id),
    await editBill(inboundBills.purchase, id),
  ]
  // They are from another supplier.
  asked.mockResolvedValueOnce('yes')
  // Has to come before the notice is lowered: the check compares with the ten that were there at
  // this moment.
  await mine.edited.imports.importRecords(source.importKind, { ids: source.ids.map(String) })
  type(theirs.head, { remark: 'theirs' })
  await theirs.save()
  leave(6)
  await mine.save()
  expect(mine.head.data.remark).toBe('theirs')
  // The goods were made anew on top of the colleague's version, yet are still known by their guid:
  // 10 unsaved against 6 left.
  expect(await confirm(mine)).toBe(false)
})

test('who takes out what a colleague has received of the same goods is asked no more', async () => {
  const { source } = makeNotice()
  const { all } = server.store.recordsOf(purchaseInbound)
  const id = Number(all.findLast((one) => one.status === '0' && one.approvestatus === '0')?.id)
  const receive = async () => {
    const page = await editBill(inboundBills.purchase, id)
    // They are from another supplier.
    asked.mockResolvedValueOnce('yes')
    await page.edited.imports.importRecords(source.importKind, { ids: source.ids.map(String) })
    const [row] = [...goodsOf(page).table.rows.values()].slice(-1)
    // That warehouse has no places.
    row?.findFormField('instorageid')?.setFormFieldValue('99')
    return page
  }
  const [theirs, mine] = [await receive(), await receive()]
  // One after the other, so that the second save meets a bill that already holds the first one's
  // goods.
  for (const page of [theirs, mine]) await page.save()
  expect(await confirm(mine)).toBe(false)
  const [, received] = goodsOf(mine).table.rows.keys()
  goodsOf(mine).removeRecords(received ?? 0)
  // Stored goods are subtracted: with one of the two rows gone, 10 in the bill less 10 stored
  // makes 0, which fits whatever is left.
  expect(await confirm(mine)).toBe(true)
})
