/*
 * Tests inquiries, the suppliers' answers to them, inquiry tasks and sample notices on a sample
 * server. Most open a page, enter something and read it back from a newly opened page or the
 * server's store. The server can also be told to hold or spoil a request, which shows how pages
 * behave while loading and after a failure. The tests share the server and the session, so a
 * disturbance has to be ended by the test that began it.
 */
import { expect, test, vi } from 'vitest'
import { textOf } from '@/core/json'
import { currentSession, login, startSignedInSession } from '@/core/session'
import type { ModuleDefinition } from '@/bills/definition'
import { BillEditPage } from '@/bills/edit/bill-edit-page'
import { BillListPage } from '@/bills/list/bill-list-page'
import { BillEditRouteArgs, BillViewRouteArgs } from '@/bills/model/route-args'
import { findEntriesOf } from '@/bills/rules/field-rules'
import { BillViewPage } from '@/bills/view/bill-view-page'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { showSaveConfirmDialog } from '@/ui/dialogs'
import { overlay } from '@/ui/overlay'
import { pages } from '@/ui/page-stack/pages'
import { inquiry as inquiryData } from '../../../sample-server/data/modules/inquiry.ts'
import { sampleNotice as sampleNotices } from '../../../sample-server/data/modules/sample-notice.ts'
import { addGoods, choose, editBill } from '../../../tests/unit/edited-bill.ts'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import inquiry from './inquiry'
import feedback from './inquiry-feedback'
import inquiryTask from './inquiry-task'
import { sampleNotice } from './samples'

// Without an answer set by the test itself the dialog gives undefined, so a test that is asked to
// save must say beforehand what the user replies.
vi.mock('@/ui/dialogs', () => ({ showSaveConfirmDialog: vi.fn() }))

const server = await connectSampleServer()
await startSignedInSession(await login('demo123', 'boss'))
vi.spyOn(pages, 'push').mockResolvedValue(undefined)

const INQUIRY = 3
const { editPage: FeedbackPage = BillEditPage } = feedback

async function openFeedback() {
  const opener = { onRowsChanged: vi.fn(), onRecordSaved: vi.fn() }
  const leave = vi.fn()
  const page = new FeedbackPage(feedback, new BillEditRouteArgs(INQUIRY, opener), leave)
  await page.start()
  expect(page.loadError).toBe('')
  // Looked up anew at each call, because changing the supplier may replace the blocks.
  const goods = () => page.blocks.find(({ name }) => name === 'feedbackproduct')
  /** Brings a supplier's answer to the front. */
  const choose = async (index: number) => {
    // The action gives no promise to wait for here; the check mark on its entry tells that the
    // chosen answer has come.
    page.editActions[index]?.action?.()
    await vi.waitFor(() => expect(page.editActions[index]?.icon).toBe('check'))
  }
  return { page, opener, leave, goods, choose }
}

const enter = (page: BillEditPage, text: string) =>
  page.head.findFormField('remark')?.enterText(text)

test('each supplier has an answer of his own to an inquiry, with his own goods', async () => {
  const { page, opener, leave, goods, choose } = await openFeedback()
  expect(page.title).toContain('inquire.inquiry_feedback')
  // The edit actions of this page are its suppliers, one entry each, with the name as title.
  const suppliers = page.editActions.map(({ title }) => title)
  expect(suppliers.length).toBeGreaterThan(1)
  expect(textOf(page.head.data.providername)).toBe(suppliers[0])
  const offered = () =>
    new Set(
      goods()
        ?.recordsOf()
        .map(({ providername }) => providername),
    )
  expect(offered()).toEqual(new Set([suppliers[0]]))

  // What was written for the first supplier is saved before the next one comes.
  enter(page, 'ready in May')
  // The reply must be in place before the choice, which asks about the unsaved remark.
  vi.mocked(showSaveConfirmDialog).mockResolvedValueOnce('yes')
  await choose(1)
  expect(overlay.content?.text).toBe('common.save_success')
  expect([textOf(page.head.data.providername), ...offered()]).toEqual([suppliers[1], suppliers[1]])
  // Saving on the way to another supplier keeps the page open, while the plain save below leaves
  // it.
  expect(leave).not.toHaveBeenCalled()

  // This row belongs to the second supplier, so its price is read back further down only after
  // choosing entry 1 again, as the number 12.5.
  const [row] = goods()?.table.rows.values() ?? []
  row?.findFormField('price')?.enterText('12.5')
  await page.save()
  expect(leave).toHaveBeenCalledOnce()
  // Whoever shows the inquiry hears of that one, and not of a record that he doesn't know.
  expect(new Set(opener.onRecordSaved.mock.calls.map(([id]) => id))).toEqual(new Set([INQUIRY]))

  // A new page shows what the server has kept, for the first supplier and then for the second.
  const again = await openFeedback()
  expect(again.page.head.data.remark).toBe('ready in May')
  await again.choose(1)
  expect(again.goods()?.recordsOf()[0]?.price).toBe(12.5)
})

test('who corrects the currency of an answer learns that its prices keep their numbers, and all show it', async () => {
  const { page } = await openFeedback()
  // This is the imported helper that picks a dictionary entry, not the function of the same name
  // that openFeedback returns for suppliers.
  await choose(page.head, 'moneykind', 'EUR')
  expect(overlay.content?.text).toBe('common.prices_stay')
  await page.save()
  const { goods } = await openFeedback()
  const currencies = goods()
    ?.recordsOf()
    .map(({ moneykind }) => moneykind)
  expect(new Set(currencies)).toEqual(new Set([page.head.data.moneykind]))
})

test('an answer that the user would rather not leave stays with what he has changed', async () => {
  const { page } = await openFeedback()
  enter(page, 'later')
  vi.mocked(showSaveConfirmDialog).mockResolvedValueOnce('cancel')
  page.editActions[1]?.action?.()
  await vi.waitFor(() => expect(showSaveConfirmDialog).toHaveBeenCalled())
  // The check mark is still on the first supplier, and the unsaved remark is still in the form.
  expect([page.editActions[0]?.icon, page.head.data.remark]).toEqual(['check', 'later'])
})

test('nobody writes into one answer while another one comes, if need be with the next try', async () => {
  const { page, leave } = await openFeedback()
  const path = 'inquire/get-feedback-detail'
  // The answer is held back until release is called; otherwise the loading state could pass before
  // the test sees it.
  const release = server.hold(path)
  page.editActions[1]?.action?.()
  await vi.waitFor(() => expect(page.loadState).toBe('loading'))
  release()
  await vi.waitFor(() => expect(page.loadState).toBe('ready'))

  server.disturb(path, { status: 500 })
  page.editActions[0]?.action?.()
  await vi.waitFor(() => expect(page.loadState).toBe('failed'))
  // Called without a second argument, this ends the disturbance, so that the next start can
  // succeed.
  server.disturb(path)
  await page.start()
  // The new try loads the answer that was asked for when the request failed, entry 0, and not
  // entry 1, which was shown before.
  expect(page.editActions[0]?.icon).toBe('check')
  enter(page, 'ready in June')
  await page.save()
  expect(leave).toHaveBeenCalledOnce()
})

test('an inquiry that nobody has answered yet does not count as deleted', async () => {
  server.disturb('inquire/get', { body: JSON.stringify({ err_code: 0, result: [] }) })
  const page = new FeedbackPage(feedback, new BillEditRouteArgs(INQUIRY), vi.fn())
  await page.start()
  // Ended before the expectation, so that its failure would not leave the empty answer to the
  // tests that follow.
  server.disturb('inquire/get')
  expect(page.loadError).toBe('common.empty_data')
})

test('an inquiry shows what all suppliers offer, and asks for it only where it is read', async () => {
  const view = new BillViewPage(inquiry, new BillViewRouteArgs(INQUIRY), vi.fn())
  await view.start()
  const offers = view.blocks.find(({ name }) => name === 'feedbackproduct')
  await offers?.load()
  const suppliers = new Set(offers?.recordsOf().map(({ providername }) => providername))
  expect(suppliers.size).toBeGreaterThan(1)

  // The view above has asked for the offers itself. Emptying the log leaves only the requests of
  // the edit page to be judged.
  server.requests.length = 0
  const edit = new BillEditPage(inquiry, new BillEditRouteArgs(INQUIRY), vi.fn())
  await edit.start()
  expect(edit.blocks.map(({ name }) => name)).toEqual(['product', 'attachment'])
  expect(server.requests.map(({ path }) => path)).not.toContain('inquire/get-feedback-detail')
})

test('an inquiry is looked after by whoever makes it, without a word of his', async () => {
  const page = await editBill(inquiry)
  await choose(page.head, 'custname', 'Istafield')
  await addGoods(page, { goodscode: 'X1', goodsunit: 'PC', goodsnum: '3', price: '0' })
  await page.save()
  expect(overlay.content?.text).toBe('common.save_success')
  // The maker is read from the server's store, as the test never enters him in the form.
  expect(server.store.recordsOf(inquiryData).all.at(-1)?.opcode).toBe('boss')
})

test('an inquiry task and a sample notice follow the customer that is chosen for them', async () => {
  const open = async (module: ModuleDefinition, id: number) => {
    const page = new BillEditPage(module, new BillEditRouteArgs(id), vi.fn())
    await page.start()
    expect(page.loadError).toBe('')
    return page.head
  }
  const draft = server.store
    .recordsOf(sampleNotices)
    .all.find(({ approvestatus, status }) => approvestatus === '0' && status === '0')
  const newNotice = await open(sampleNotice, -1)
  // Three cases: a new task, a stored draft of a notice, and a new notice. The draft shows that a
  // customer already chosen is replaced along with his contact.
  const heads = [
    await open(inquiryTask, -1),
    await open(sampleNotice, Number(draft?.id)),
    newNotice,
  ]
  const dictionary = await dictionaryCache().loadDictionary('DictCustFast')
  if (!dictionary) throw new Error('no customers')
  const customers = await dictionaryCache().fetchDictionaryPage(dictionary)
  // Must differ from the draft's customer, or the choice would change nothing there.
  const other = customers.find(({ key }) => key !== textOf(draft?.custid))
  for (const head of heads) {
    if (other) head.findFormField('custname')?.applyDictionarySelection([other])
    // The fields follow the choice with a delay, as the contact has to be looked up, so both are
    // polled.
    await vi.waitFor(() => expect(textOf(head.data.custid)).toBe(other?.key))
    const [contact] = await findEntriesOf('DictCustLinkerFast', other?.key ?? '')
    await vi.waitFor(() => expect(head.data.linkemail).toBe(contact?.extra?.email))
  }
  const data = { bill_id: Number(other?.key) }
  const known = await currentSession().loadData('customer/get', { data })
  // Makes sure that the customer has a currency; two empty texts would be equal as well and prove
  // nothing.
  expect(known?.moneykindid).toBeTruthy()
  expect(textOf(newNotice.data.moneykind)).toBe(textOf(known?.moneykindid))
})

test('whoever asks for accessories alone gives up an inquiry all the same', async () => {
  // Replaces the session of 'boss' for the rest of the file, so tests that rely on him belong
  // above this one.
  await startSignedInSession(await login('demo123', 'luoying'))
  const inquiries = server.store.recordsOf(inquiryData)
  const own = { opcode: 'luoying', approvestatus: '0', execstatus: '0' }
  // A copy of the last inquiry, made his own and set back to an unapproved state. The later spread
  // wins over the copied values.
  const draft = { ...inquiries.all.at(-1), ...own }
  inquiries.put(draft)
  const page = new BillListPage(inquiry)
  await page.start()
  await page.reload()
  // The test expects deletion to be the first action of the row.
  const [removal] = page.rows.rowActions(draft)
  expect(removal?.title).toBe('common.delete')
  await removal?.action?.()
  expect(overlay.content?.text).toBe('common.delete_success')
})
