/*
 * Runs contacts with customers from end to end: edit pages, the list and comments work against one
 * sample server, and what they leave is read back through its requests, its store or the reminders
 * it gives out. The store is shared, so the order of the tests counts: the contact 'Wants samples'
 * of the second test is commented on and removed by a later one. Failures are switched on for a
 * path, and off again by naming the path alone.
 */
import { expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { formatDateTimeText } from '@/core/dates'
import { textOf } from '@/core/json'
import { currentSession, login, startSignedInSession } from '@/core/session'
import { BillEditPage } from '@/bills/edit/bill-edit-page'
import { CommentRows } from '@/bills/block-types/comments/comment-rows'
import { BillListPage } from '@/bills/list/bill-list-page'
import type { BillModule } from '@/bills/model/module'
import { BillEditRouteArgs } from '@/bills/model/route-args'
import { showTextInputSheet } from '@/ui/dialogs'
import { overlay } from '@/ui/overlay'
import { pages } from '@/ui/page-stack/pages'
import { contactInfo as contactsOfServer } from '../../../sample-server/data/modules/contact-info.ts'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import customer from '../customer'
import contactInfo from '.'
import customerContact from './customer-contact'

// No sheet is shown here: each test hands over beforehand the text that the user would type, for
// one call at a time.
vi.mock('@/ui/dialogs', () => ({ showTextInputSheet: vi.fn() }))
vi.spyOn(pages, 'push').mockResolvedValue(undefined)

const server = await connectSampleServer()
const signIn = async (name: string) => startSignedInSession(await login('demo123', name))
await signIn('xuhan')

/**
 * New records are opened with -1 and their first values in the options. Where the form lacks a
 * field, enter does nothing and raises no error, so a wrong name shows only in later expectations.
 */
async function open(module: BillModule, id: number, options?: BillEditRouteArgs['options']) {
  const leave = vi.fn()
  const listener = { onRecordSaved: vi.fn(), onRowsChanged: vi.fn() }
  const page = new BillEditPage(module, new BillEditRouteArgs(id, listener, options), leave)
  await page.start()
  expect(page.loadError).toBe('')
  const enter = (name: string, value: string) => page.head.findFormField(name)?.enterValue(value)
  return { page, leave, listener, enter }
}

/** Adds a comment, or changes the last one. */
async function comment(page: BillEditPage, text: string, { isChange = false } = {}) {
  const [block] = page.blocks.filter(({ kind }) => kind.type === 'comments')
  if (!block) throw new Error('no comments')
  const rows = effectScope().run(() => new CommentRows(page.edited, block))
  vi.mocked(showTextInputSheet).mockResolvedValueOnce(text)
  // Opening a comment isn't awaited here, so the change is waited for by its text below. That
  // looks at the last row alone, which is both where a new comment lands and the one that a change
  // opens.
  if (isChange) rows?.list.options.open?.(block.recordsOf().at(-1) ?? {})
  else await rows?.additions[0]?.action?.()
  await vi.waitFor(() => expect(block.recordsOf().at(-1)?.comments).toBe(text))
}

async function openList() {
  const page = new BillListPage(contactInfo)
  await page.start()
  await page.reload()
  expect([page.loadError, page.rows.list.error]).toEqual(['', ''])
  return page.rows
}

const remindersOf = async (userName: string) => {
  const query = { message_type: 6, module_id: 0, date_range: ['', ''], op_code: userName }
  const data = { ...query, page_size: 50, page_index: 1, last_id: 0, un_read: true }
  const messages = await currentSession().loadDataList('message/recently', { data })
  return messages.filter(({ content }) => textOf(content).includes('m=300'))
}

/**
 * Counts from Date.now(), so it follows a faked clock; a negative count lies in the past.
 */
const minutes = (count: number) => formatDateTimeText(new Date(Date.now() + count * 60_000))

test('the server is told that the list shows no box', async () => {
  await openList()
  const query = server.requests.findLast(({ path }) => path === 'message/batch-contact-info')
  expect(query?.body).toMatchObject({ module_id: 300, box_id: null })
})

test('a contact with a customer reminds who wrote it down, once and until it is done', async () => {
  const values = { custid: 7, custname: 'Lindqvist' }
  const { page, leave, listener, enter } = await open(customerContact, -1, { values })
  expect(page.head.findFormField('custname')?.is_readonly).toBe(true)
  expect(page.head.data.linker).toBeTruthy()
  enter('content', 'Wants samples')
  enter('occasion', 'Canton Fair')
  // The present moment is already too late for a reminder. The save is refused and the page stays
  // open, which is why leave has been called just once after the second save.
  enter('remindtime', minutes(0))
  await page.save()
  expect(overlay.snackBar).toBe('message.remind_time_error')
  enter('remindtime', minutes(10))
  await comment(page, 'Two of each')
  await page.save()
  expect(leave).toHaveBeenCalledOnce()
  // The server has not said which record that is.
  expect(listener.onRecordSaved).toHaveBeenCalledWith(-1, expect.anything())

  const rows = await openList()
  const record = rows.list.rows.find(({ content }) => content === 'Wants samples')
  if (!record) throw new Error('the contact is not listed')
  const written = { custid: 7, occasion: 'Canton Fair', opcode: 'xuhan' }
  expect(record).toMatchObject({ ...written, reminded: '1', isfinished: 0 })
  expect(await remindersOf('xuhan')).toEqual([])
  // Only Date is faked, so waitFor still runs on real timers. The clock stands 20 minutes on, past
  // the reminder set for 10; asking twice must not bring a second one.
  vi.useFakeTimers({ now: Date.now() + 20 * 60_000, toFake: ['Date'] })
  expect(await remindersOf('xuhan')).toHaveLength(1)
  expect(await remindersOf('xuhan')).toHaveLength(1)

  const done = (await rows.buildRowMoreActions(record)).find(({ title }) => title.includes('done'))
  await done?.action?.()
  await vi.waitFor(() =>
    expect(rows.list.findRow(Number(record.id))).toMatchObject({ isfinished: 1, reminded: '0' }),
  )
  expect(await remindersOf('xuhan')).toEqual([])

  // Correcting another field of a finished contact must not set its reminder going again: reminded
  // stays '0'.
  const correction = await open(contactInfo, Number(record.id))
  correction.enter('occasion', 'Canton Fair, spring')
  await correction.page.save()
  const data = { bill_id: Number(record.id) }
  const stored = await currentSession().loadData('contact_info/get', { data })
  expect(stored).toMatchObject({ occasion: 'Canton Fair, spring', isfinished: 1, reminded: '0' })

  // There is more to say to him after all.
  const another = await open(contactInfo, Number(record.id))
  // The faked clock stands still at minute 20, so this reminder is for minute 30. It is silent
  // until the clock is moved on to 40.
  another.enter('remindtime', minutes(10))
  await another.page.save()
  expect(await remindersOf('xuhan')).toEqual([])
  vi.setSystemTime(Date.now() + 20 * 60_000)
  expect(await remindersOf('xuhan')).toHaveLength(1)
  vi.useRealTimers()
})

test('a contact that is noted on the page of its customer reminds as well, but no copy of it', async () => {
  const { page, leave } = await open(customer, 184)
  const block = page.blocks.find(({ name }) => name === 'contact_info')
  const row = block?.addRecord({ content: 'Wants lids' })
  if (!block || !row) throw new Error('no contact')
  await page.edited.prepareRow(block, row)
  const remind = (time: string) => row.findFormField('remindtime')?.enterValue(time)
  // A time 10 minutes back is refused in a row of the customer's page as it is on the contact's
  // own, and the page stays open.
  remind(minutes(-10))
  await page.save()
  expect([overlay.snackBar, leave.mock.calls]).toEqual(['message.remind_time_error', []])
  remind(minutes(10))
  await page.edited.copyRow(block, row)
  // The table keeps its rows in the order in which they were added: the last two are the contact
  // and its copy, and only the former still has a time.
  const times = [...block.table.rows.values()].slice(-2).map(({ data }) => !!data.remindtime)
  expect(times).toEqual([true, false])
})

test('a contact can be noted also while nobody tells whom the customer has', async () => {
  // The failure lasts just while the page opens. The linker stays empty then, but the customer's
  // key comes from the given values and needs no answer.
  server.disturb('dictionary/fetch-data', { status: 500 })
  const { page } = await open(customerContact, -1, { values: { custid: 7, custname: 'Lindqvist' } })
  server.disturb('dictionary/fetch-data')
  expect([page.head.data.custid, page.head.data.linker]).toEqual([7, undefined])
})

test('a contact belongs to its customer also where the form has no field for him', async () => {
  const form = server.store.forms.find(({ id }) => id === 10066)
  const fields = form?.fields ?? []
  // The form goes without the field only until the page is open. The key has no field to stand in,
  // yet has to reach the filter of linker as the text '7' and the save as the number 7.
  if (form) form.fields = fields.filter(({ name }) => name !== 'custid')
  await signIn('xuhan')
  const { page, enter } = await open(customerContact, -1, { values: { custid: 7 } })
  if (form) form.fields = fields
  expect(page.head.findFormField('custid')).toBeUndefined()
  expect(page.head.findFormField('linker')).toMatchObject({ parentFilter: { value: '7' } })
  enter('custname', 'Lindqvist')
  await page.save()
  const { body } = server.requests.findLast(({ path }) => path === 'trace/save') ?? {}
  expect(body).toMatchObject({ fields: { custid: 7 } })
  await signIn('xuhan')
})

test('colleagues comment on a contact record; it goes with its reminder', async () => {
  // This is the record of the earlier test, which already has the comment 'Two of each'. Without
  // that test there is no id to open.
  const { id } =
    (await openList()).list.rows.find(({ content }) => content === 'Wants samples') ?? {}
  await signIn('linyue')
  const { page, enter } = await open(contactInfo, Number(id))
  expect(page.isReadOnly).toBe(false)
  await comment(page, 'Ask for the colours, too')
  enter('remindtime', minutes(10))
  await page.save()
  expect(overlay.content?.text).toBe('common.save_success')
  const { page: again } = await open(contactInfo, Number(id))
  // The last comment is linyue's own, so the change replaces it: two comments are expected below,
  // not three.
  await comment(again, 'Ask for the colours and sizes', { isChange: true })
  await again.save()
  const data = { bill_id: Number(id) }
  const comments = await currentSession().loadDataList('message/get-contact-info-comment', { data })
  expect(comments.map(({ opcode, comments: text }) => [opcode, text])).toEqual([
    ['xuhan', 'Two of each'],
    ['linyue', 'Ask for the colours and sizes'],
  ])

  await signIn('xuhan')
  const rows = await openList()
  const record = rows.list.findRow(Number(id))
  if (!record) throw new Error('the contact is gone')
  await rows.removeRow(record)
  // A removal goes through the same path as a save, as edit_mode 3 with nothing but the id.
  expect(server.requests.findLast(({ path }) => path === 'trace/save')?.body).toEqual({
    id,
    edit_mode: 3,
    fields: { id },
  })
  expect(rows.list.findRow(Number(id))).toBeUndefined()
  // The reminder was last set for 10 minutes on, so it would be due by now if the record still
  // stood.
  vi.useFakeTimers({ now: Date.now() + 20 * 60_000, toFake: ['Date'] })
  expect(await remindersOf('xuhan')).toEqual([])
  vi.useRealTimers()
})

test('a comment is there once, also when the answer to its save got lost', async () => {
  const [record] = (await openList()).list.rows
  const { page, leave } = await open(contactInfo, Number(record?.id))
  await comment(page, 'Blue ones')
  vi.useFakeTimers({ now: Date.now() + 60_000, toFake: ['Date'] })
  // The server stores the comment but the page hears nothing of it, so the second save has to find
  // out that it is there already.
  server.disturb('message/save-contact-info', { loseAnswer: true })
  await page.save()
  server.disturb('message/save-contact-info')
  const path = 'message/get-contact-info-comment'
  const data = { bill_id: Number(record?.id) }
  // Servers have their own clocks, and need not tell all that they know.
  const result = (await currentSession().loadDataList(path, { data })).map((one) => ({
    ...one,
    opcode: undefined,
    createtime: '2027-01-01T10:00:00',
  }))
  // The answer is made from what the server really holds, so it had to be fetched before the path
  // is disturbed. JSON leaves out the undefined opcode and createtime is another moment, so the
  // comment has to be recognised without either.
  server.disturb(path, { body: JSON.stringify({ err_code: 0, result }) })
  await page.save()
  server.disturb(path)
  vi.useRealTimers()
  expect(leave).toHaveBeenCalledOnce()
  const stored = await currentSession().loadDataList(path, { data })
  expect(stored.filter(({ comments }) => comments === 'Blue ones')).toHaveLength(1)
})

test('a new contact is there once, also when the answer to its save got lost', async () => {
  const form = server.store.forms.find(({ id }) => id === 10066)
  const fields = form?.fields ?? []
  // With recguid gone from the form and another one put into the stored record below, the guid
  // can't tell that the two are the same.
  if (form) form.fields = fields.filter(({ name }) => name !== 'recguid')
  await signIn('xuhan')
  const values = { custid: 7, custname: 'Lindqvist' }
  const { page, leave, enter } = await open(customerContact, -1, { values })
  if (form) form.fields = fields
  enter('content', 'Wants ribbons')
  enter('remindtime', minutes(10))
  server.disturb('trace/save', { loseAnswer: true })
  await page.save()
  server.disturb('trace/save')
  // The server has given it a guid of its own, and writes names as it likes.
  const records = server.store.recordsOf(contactsOfServer)
  const { content: Content, ...others } = records.all.at(-1) ?? {}
  expect(Content).toBe('Wants ribbons')
  // The text comes back under Content instead of content. The count is taken after this, so it
  // shows only whether the second save adds a record.
  records.put({ ...others, Content, recguid: 'own' })
  const count = records.all.length
  await page.save()
  expect(leave).toHaveBeenCalledOnce()
  expect(records.all).toHaveLength(count)
  await signIn('xuhan')
})

test('what was said to one customer is not taken for the same said to another', async () => {
  const form = server.store.forms.find(({ id }) => id === 10066)
  const fields = form?.fields ?? []
  if (form) form.fields = fields.filter(({ name }) => name !== 'recguid')
  await signIn('xuhan')
  const records = server.store.recordsOf(contactsOfServer)
  const count = records.all.length
  // For each customer the first save fails and the second succeeds, with the same text both times.
  // If Moreau's contact were taken for Lindqvist's, the count would grow by 1 instead of 2.
  for (const [custid, custname] of [
    [7, 'Lindqvist'],
    [8, 'Moreau'],
  ] as const) {
    const { page, leave, enter } = await open(customerContact, -1, { values: { custid, custname } })
    enter('content', 'No answer')
    server.disturb('trace/save', { status: 503 })
    await page.save()
    server.disturb('trace/save')
    await page.save()
    expect(leave).toHaveBeenCalledOnce()
  }
  if (form) form.fields = fields
  expect(records.all).toHaveLength(count + 2)
  await signIn('xuhan')
})

test('whoever confirms a comment as it stands does not become its author', async () => {
  // The line break at the end matters: the sheet gives the text back without it, which must still
  // count as unchanged, so that opname stays 'Ann'.
  const initialText = 'Two of each\n'
  const result = [{ id: 1, opname: 'Ann', comments: initialText }]
  const path = 'message/get-contact-info-comment'
  server.disturb(path, { body: JSON.stringify({ err_code: 0, result }) })
  const [record] = (await openList()).list.rows
  const { page } = await open(contactInfo, Number(record?.id))
  const block = page.blocks.find(({ kind }) => kind.type === 'comments')
  await block?.load()
  server.disturb(path)
  const rows = block && effectScope().run(() => new CommentRows(page.edited, block))
  vi.mocked(showTextInputSheet).mockResolvedValueOnce('Two of each')
  await rows?.list.options.open?.(block?.recordsOf()[0] ?? {})
  const options = expect.objectContaining({ initialText })
  expect(showTextInputSheet).toHaveBeenLastCalledWith(expect.anything(), options)
  expect(block?.recordsOf()).toMatchObject(result)
})

test('nobody is asked for the comments on a contact that is not saved yet', async () => {
  await signIn('demo')
  const { page } = await open(customer, 7)
  const block = page.bill.blocks.find(({ name }) => name === 'contact_info')
  const [comments] = block?.childBlocks ?? []
  if (!block || !comments) throw new Error('no comments')
  // The added row has no record on the server yet, so loading its comments must send no request.
  // On the customer's page their path begins with customer/, not with message/ as on the contact's
  // own.
  await comments.load(block.addRecord()?.data)
  const path = 'customer/get-contact-info-comment'
  expect(server.requests.filter((request) => request.path === path)).toEqual([])
})
