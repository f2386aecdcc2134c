/*
 * Drives the pages of follow-ups against a sample server, from list to form, approval and search.
 * Kind 1 stands for orders that come from elsewhere, kind 2 for samples that users make
 * themselves. `server.disturb` puts an answer in place of the server's own, and with the path
 * alone takes it away again, which a test must do before the next one. Server and records are
 * shared, so what one test finishes or adds is there in later ones. The translations are not
 * loaded, so texts appear as their keys.
 */
import { expect, test, vi } from 'vitest'
import { isJsonMap } from '@/core/json'
import { login, startSignedInSession } from '@/core/session'
import { DetailRows } from '@/bills/block-types/rows/detail-rows'
import { BoxFilter } from '@/bills/list/box-filter'
import { BillEditRouteArgs } from '@/bills/model/route-args'
import { PicturesPart } from '@/bills/product-images/pictures-part'
import { getPermittedModuleHandler } from '@/bills/registry/module-handlers'
import { BillSearchPage } from '@/bills/search/bill-search-page'
import { overlay } from '@/ui/overlay'
import { pages } from '@/ui/page-stack/pages'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import { TrackingEditPage } from './tracking-edit-page'
import { TrackingListPage } from './tracking-list-page'
import { getOrCreateTrackingModule } from './follow-up-module'
import './module-handler'

// Nobody can tap here, so dialogs answer themselves: with the first flow where flows are offered,
// otherwise with 'yes'.
vi.mock('@/ui/dialogs/panels', () => ({
  panels: {
    show: async ({ props }: { props: { flows?: unknown[] } }) =>
      props.flows ? { opinion: '', flow: props.flows[0] } : 'yes',
  },
}))
/**
 * Pages are not really opened; the calls show which one would be.
 */
const openPage = vi.spyOn(pages, 'push').mockResolvedValue(undefined)

/**
 * The server has to be in place before the login, which already asks it.
 */
const server = await connectSampleServer()
await startSignedInSession(await login('demo123', 'demo'))

/**
 * Builds a new page each time over the cached module and stops at once if anything failed to load,
 * so that later checks don't run on an empty list.
 */
async function openList(trackId: number) {
  const module = await getOrCreateTrackingModule(trackId)
  const page = new TrackingListPage(module)
  await page.start()
  expect(page.loadError).toBe('')
  await page.reload()
  expect(page.rows.list.error).toBe('')
  return { module, page, list: page.rows.list }
}

async function openRecord(trackId: number, id: number) {
  const { module, page, list } = await openList(trackId)
  const leave = vi.fn()
  // The rows of the list go along as opener: through them a save in the form reaches the list.
  const edit = new TrackingEditPage(module, new BillEditRouteArgs(id, page.rows), leave)
  await edit.start()
  expect(edit.loadError).toBe('')
  return { edit, leave, list }
}

/**
 * Of the newest save only `data`, so a test that saves twice sees the second.
 */
const lastSave = () => {
  const body = server.requests.findLast(({ path }) => path === 'tracking/save')?.body
  return isJsonMap(body) ? body.data : undefined
}

/**
 * A name that no box has changes nothing but still reloads the list.
 */
async function showBox(page: TrackingListPage, name: string) {
  const boxes = page.filters.find((filter) => filter instanceof BoxFilter)
  const option = boxes?.menu.options.find((other) => other.name === name)
  if (option) await boxes?.menu.choose(option)
  await page.reload()
}

test('orders are finished one by one or many at once, and taken up again', async () => {
  const { page, list } = await openList(1)
  const [first, second, third] = list.rows
  if (!first || !second || !third) throw new Error('too few')
  // Taken before anything is finished: one by swipe and two as a batch make it three fewer in the
  // end.
  const total = list.pageCounts.row_count
  const [finish] = page.rows.rowActions(first)
  expect(finish?.title).toBe('product.finish')
  await finish?.action?.()
  expect(list.rows).not.toContain(first)

  expect(list.beginChoice()).toBe(true)
  // Nothing is chosen yet, so this must end in a warning.
  list.options.batchActions?.()[0]?.action?.()
  expect(overlay.content?.text).toBe('tracking.choose_first')
  for (const row of [second, third]) list.selection.toggleRow(list.rowKey(row))
  list.options.batchActions?.()[0]?.action?.()
  await vi.waitFor(() => expect(list.rows).not.toContain(third))
  expect(list.pageCounts.row_count).toBe(total - 3)
  expect(overlay.content?.text).toBe('message.operation_complete!')

  await showBox(page, '已完成')
  // The three just finished and no others, so the sample data must begin with this box empty.
  expect(list.rows).toHaveLength(3)
  const [back] = page.rows.rowActions(list.rows[0] ?? {})
  expect(back?.title).toBe('tracking.return')
  await back?.action?.()
  expect(list.rows).toHaveLength(2)
})

test('shows the pictures of what was ordered, also those of single specifications', async () => {
  const [{ propertyid } = { propertyid: 0 }] = (await openList(1)).list.rows
  // One picture of the whole order, with an empty `recguid`, and one of a specification; `isOwn`
  // lets both through.
  const result = ['', 'spec-1'].map((recguid) => ({ recguid, imageguid: `of ${recguid}` }))
  server.disturb('tracking/images', { body: JSON.stringify({ err_code: 0, result }) })
  const { edit } = await openRecord(1, Number(propertyid))
  if (!edit.pictures) throw new Error('no pictures')
  const part = new PicturesPart(edit.pictures)
  await part.start()
  // Given back only after the part has loaded its pictures.
  server.disturb('tracking/images')
  expect(part.slots.map(({ picture }) => picture?.guid)).toEqual(['of ', 'of spec-1'])
})

test('the steps of an order are saved with it; one that is finished in its form leaves the list', async () => {
  const [{ propertyid } = { propertyid: 0 }] = (await openList(1)).list.rows
  const { edit, leave, list } = await openRecord(1, Number(propertyid))
  expect(edit.pictures).toBeDefined()
  const [steps] = edit.blocks
  const [step] = steps?.table.rows.values() ?? []
  if (!steps || !step) throw new Error('no steps')
  // Steps are fixed from the start: `keepsRows` rules out both.
  expect([steps.mayAddRecords, steps.mayDeleteRecords]).toEqual([false, false])
  expect(steps.childBlocks).toEqual([])
  await edit.edited.prepareRow(steps, step)
  step.findFormField('donedate')?.enterValue('2026-05-04')
  edit.head.findFormField('remark')?.enterText('In production')
  edit.head.findFormField('isfinished')?.enterValue(true)
  await edit.save()
  expect(leave).toHaveBeenCalledOnce()
  // Only changed fields are sent, with true as '1'. The log sets old against new, as in
  // `isfinished:0>1`, and the remark was empty before. The steps go along in the same save, under
  // the number of their own kind, 11.
  expect(lastSave()).toMatchObject({
    edit_mode: 2,
    id: propertyid,
    fields: [
      { name: 'remark', value: 'In production' },
      { name: 'isfinished', value: '1' },
    ],
    log_Info: 'task.app_edit大货跟单 remark:>In production; isfinished:0>1; ',
    sub_data: [
      {
        track_id: 11,
        data: [{ edit_mode: 2, id: step.recordId, fields: [{ name: 'donedate' }] }],
      },
    ],
    customize_table: [],
    customize_form: [],
  })
  // The field went from false to true, so `onRecordSaved` took the row out of the box.
  expect(list.findRow(Number(propertyid))).toBeUndefined()
  // What is finished is only read.
  expect((await openRecord(1, Number(propertyid))).edit.isReadOnly).toBe(true)
})

test('a step without a key can’t be changed, since nobody could tell it from the others', async () => {
  const [{ propertyid } = { propertyid: 0 }] = (await openList(1)).list.rows
  // A `propertyid` of 0 stands for no key.
  const result = [{ propertyid: 0, remark: 'Sample' }]
  server.disturb('tracking/sub-data', { body: JSON.stringify({ err_code: 0, result }) })
  const { edit } = await openRecord(1, Number(propertyid))
  server.disturb('tracking/sub-data')
  const [steps] = edit.blocks
  if (!steps) throw new Error('no steps')
  const { list } = new DetailRows(edit.edited, steps)
  await list.loadMore()
  // Forgets earlier calls, so that the empty list below proves that no row was opened here.
  openPage.mockClear()
  for (const row of list.rows) await list.openRow(row)
  expect([list.rows.length, openPage.mock.calls]).toEqual([1, []])
})

test('who hands a follow-up to a colleague has his list asked for anew', async () => {
  const { page, list } = await openList(2)
  const [row = {}] = list.rows
  const id = Number(row.propertyid)
  // His own change is put into the row without asking the server.
  page.rows.onRecordSaved(id, { ...row, remark: 'mine' })
  expect([list.findRow(id)?.remark, list.loading]).toEqual(['mine', undefined])
  // With another `opcode` the list can't know whether the row is still his, so it asks again. The
  // wait after it keeps the request from running into the next test.
  page.rows.onRecordSaved(id, { ...row, opcode: 'xuhan' })
  expect(list.loading).toBe('refresh')
  await vi.waitFor(() => expect(list.loading).toBeUndefined())
})

async function makeSample(name: string) {
  const { module, page } = await openList(2)
  const leave = vi.fn()
  // The id -1 begins a new record.
  const edit = new TrackingEditPage(module, new BillEditRouteArgs(-1, page.rows), leave)
  await edit.start()
  edit.head.findFormField('samplename')?.enterText(name)
  return { edit, leave }
}

// `err_code` 0 alone means success; what `result` holds must not matter, whether it is null, a
// number, an object or text.
test.each([null, 17, {}, 'ok'])('a sample is saved when the server says %j', async (result) => {
  const { edit, leave } = await makeSample('Vase')
  const body = JSON.stringify({ err_code: 0, result })
  server.disturb('tracking/save', { loseAnswer: true, body })
  await edit.save()
  server.disturb('tracking/save')
  expect([overlay.content?.text, leave.mock.calls.length]).toEqual([
    'agenda.successfully_saved!',
    1,
  ])
})

test('a sample whose answer got lost can be saved again where nobody can look for it', async () => {
  const { edit, leave } = await makeSample('Teapot')
  // After a 503 the form can't know whether the sample arrived and would look for it before saving
  // again. With that search answered by 404, it has to save all the same.
  server.disturb('tracking/save', { status: 503 })
  await edit.save()
  server.disturb('tracking/save')
  server.disturb('tracking/quick-query', { status: 404 })
  await edit.save()
  server.disturb('tracking/quick-query')
  expect(leave).toHaveBeenCalledOnce()
})

test('a sample that has not arrived is no older one that says the same', async () => {
  const count = async () => (await openList(2)).list.pageCounts.row_count
  const before = await count()
  await (await makeSample('Jug')).edit.save()
  // Has the same name as the one just saved, so a search by content alone would take the older one
  // for this.
  const { edit, leave } = await makeSample('Jug')
  server.disturb('tracking/save', { status: 502 })
  await edit.save()
  // The record is stored but the form is not told, so it must stay open. The third save finds it
  // there and stores nothing: two more than before, not three.
  server.disturb('tracking/save', { loseAnswer: true })
  await edit.save()
  server.disturb('tracking/save')
  expect(leave).not.toHaveBeenCalled()
  await edit.save()
  expect([leave.mock.calls.length, await count()]).toEqual([1, before + 2])
})

test('samples are followed from the app: made, approved, deleted and found', async () => {
  const { module, page, list } = await openList(2)
  expect(page.canAdd).toBe(true)
  // Where nobody approves them, they have no status.
  expect(module.mayEdit?.({ _approvestatus: null, _execstatus: null })).toBe(true)
  const edit = new TrackingEditPage(module, new BillEditRouteArgs(-1, page.rows), vi.fn())
  await edit.start()
  // Preset by `headOf` from the session.
  expect(edit.head.findFormField('opcode')).toMatchObject({ value: 'demo', is_readonly: true })
  edit.head.findFormField('samplename')?.enterText('Copper kettle')
  edit.head.findFormField('price')?.enterText('12.5')
  edit.head.findFormField('quantity')?.enterText('4')
  // 12.5 * 4 = 50, worked out by the form after a while, hence the wait.
  await vi.waitFor(() => expect(edit.head.findFormField('amount')?.value).toBe(50))
  await edit.save()
  expect(overlay.content?.text).toBe('agenda.successfully_saved!')
  await vi.waitFor(() => expect(list.rows[0]?.samplename).toBe('Copper kettle'))

  const [row = {}] = list.rows
  // Asks for the actions anew each time, since they change with the status of the row.
  const run = async (title: string) =>
    (await page.rows.buildRowMoreActions(list.rows[0] ?? {})).find((one) => one.title === title)
  // Null must offer the same as '0'; `withStatuses` sees to that.
  const undecided = { ...row, _approvestatus: null, _execstatus: null }
  const offered = await page.rows.buildRowMoreActions(undecided)
  expect(offered.map(({ title }) => title)).toContain('quotation.submit_for_approval')
  const submit = await run('quotation.submit_for_approval')
  submit?.action?.()
  await vi.waitFor(() => expect(list.rows[0]?._approvestatus).toBe('1'))
  // Once it is submitted, `mayDelete` refuses, as the status is no longer '0'.
  expect(page.rows.rowActions(list.rows[0] ?? {}).map(({ title }) => title)).toEqual([
    'common.operator',
  ])
  const back = await run('quotation.pending_return')
  back?.action?.()
  await vi.waitFor(() => expect(list.rows[0]?._approvestatus).toBe('0'))

  const search = new BillSearchPage(module)
  await search.start()
  search.searchByText([{ text: 'kettle' }])
  await vi.waitFor(() => expect(search.rows.list.rows).toHaveLength(1))
  // Nothing is done with several of them at once.
  expect(search.rows.list.beginChoice()).toBe(false)

  await page.rows.removeRow(row)
  expect(list.rows[0]?.samplename).not.toBe('Copper kettle')
  // Mode 3 removes; no fields go along.
  expect(lastSave()).toEqual({ edit_mode: 3, id: row.propertyid })
})

test('a follow-up that is gone is told', async () => {
  const module = await getOrCreateTrackingModule(2)
  const edit = new TrackingEditPage(module, new BillEditRouteArgs(999_999), vi.fn())
  await edit.start()
  // The text of `goneText`: two keys, the message and its exclamation mark.
  expect(edit.loadError).toBe('tracking.document_existpublic.exclamation_mark')
})

test('the approval centre opens a follow-up by its kind', async () => {
  // Record 3 of kind 2. The name stays empty, which shows only while the module loads.
  await getPermittedModuleHandler(3900)?.openRecord(3, 2)
  expect(openPage).toHaveBeenLastCalledWith('/tracking/edit', [
    2,
    '',
    expect.objectContaining({ billId: 3 }),
  ])
})

test('a sample that is submitted leaves the box of drafts, whatever its number', async () => {
  // Starts afresh, so that what earlier tests cached for kind 2 is asked for again.
  await startSignedInSession(await login('demo123', 'demo'))
  const statuses = { approve_status_value: '0', exec_status_value: '0' }
  const result = [
    { box_id: 1, box_type: 1, box_name: '草稿', ...statuses },
    { box_id: 8, box_type: 8, box_name: '垃圾箱', parent_id: 1, has_child: true },
  ]
  server.disturb('tracking/boxes', { body: JSON.stringify({ err_code: 0, result }) })
  const { page, list } = await openList(2)
  server.disturb('tracking/boxes')
  const [row] = list.rows
  const change = (_approvestatus: string) =>
    page.rows.onRowsChanged([Number(row?.propertyid)], { rows: [{ ...row, _approvestatus }] })
  // An empty status counts as '0' and fits the box of drafts; '1' doesn't.
  change('')
  expect(list.rows.map(({ propertyid }) => propertyid)).toContain(row?.propertyid)
  change('1')
  expect(list.rows.map(({ propertyid }) => propertyid)).not.toContain(row?.propertyid)
  // One whose number is known comes in.
  page.rows.onRecordSaved(999, { samplename: 'Jug', _approvestatus: '0', _execstatus: '0' })
  expect(list.findRow(999)).toMatchObject({ samplename: 'Jug' })

  const before = page.buildListAddMenu()
  await showBox(page, '垃圾箱')
  const query = server.requests.findLast(({ path }) => path === 'tracking/query')
  expect(query?.body).toMatchObject({ box_id: 8 })
  // A child box, too, leaves the menu for adding as long as it was.
  expect(page.buildListAddMenu()).toHaveLength(before.length)
})

test('each box of a kind can be chosen, whatever it holds', async () => {
  await startSignedInSession(await login('demo123', 'demo'))
  // All four name box 1 as parent and claim children, yet each must come out as a choice without
  // any.
  const result = [1, 10, 12, 19].map((box_type) => {
    return { box_id: box_type, box_type, box_name: `${box_type}`, parent_id: 1, has_child: true }
  })
  server.disturb('tracking/boxes', { body: JSON.stringify({ err_code: 0, result }) })
  const { page } = await openList(2)
  server.disturb('tracking/boxes')
  const menu = page.filters.find((filter) => filter instanceof BoxFilter)?.menu
  const choices = menu?.options.filter(({ canSelect, hasChild }) => canSelect && !hasChild)
  expect(choices?.map(({ value }) => value)).toEqual([1, 10, 12, 19])
})

test('a kind opens without its layouts, and the approval knows its records by another key', async () => {
  const session = await login('demo123', 'demo')
  await startSignedInSession(session)
  const data = { module_id: 3900, track_id: 2 }
  // The real configuration, of which only the key field is changed below.
  const config = await session.loadData('tracking/config', { data })
  const row = { samplekey: 70, propertyid: 3, samplename: 'Bowl', _approvestatus: '0' }
  const answer = (result: unknown) => ({ body: JSON.stringify({ err_code: 0, result }) })
  server.disturb('tracking/config', answer({ ...config, source_key: 'samplekey' }))
  server.disturb('tracking/query', answer([row]))
  server.disturb('ui/setting', { status: 404 })
  // Must open although the layouts are answered by 404.
  const { page, list } = await openList(2)
  for (const path of ['tracking/config', 'tracking/query', 'ui/setting']) server.disturb(path)

  const lastReview = () => server.requests.findLast(({ path }) => path === 'review/exec')?.body
  const isNew = { samplekey: 71, _approvestatus: '0' }
  // For approvals, `propertyid` 3 counts before the key 70. A record that has no `propertyid` yet
  // goes by its key, 71.
  for (const [record = {}, id] of [[list.rows[0], 3] as const, [isNew, 71] as const]) {
    const offered = await page.rows.buildRowMoreActions(record)
    offered.find(({ title }) => title === 'quotation.submit_for_approval')?.action?.()
    await vi.waitFor(() => expect(lastReview()).toMatchObject({ bill_ids: [id] }))
  }
})

test('what is finished stays in its box when it is saved, also where no field says so', async () => {
  const session = await login('demo123', 'demo')
  await startSignedInSession(session)
  const data = { module_id: 3900, track_id: 1 }
  const config = await session.loadData('tracking/config', { data })
  const answer = (result: unknown) => ({ body: JSON.stringify({ err_code: 0, result }) })
  // With no field that tells, the row reads the same before and after the save, so it must keep
  // its place in the box.
  server.disturb('tracking/config', answer({ ...config, finish_field: null }))
  server.disturb('tracking/query', answer([{ propertyid: 3, remark: 'Done' }]))
  const { page, list } = await openList(1)
  await showBox(page, '已完成')
  page.rows.onRecordSaved(3, { remark: 'All done' })
  expect(list.findRow(3)).toMatchObject({ remark: 'All done' })
  expect(list.loading).toBeUndefined()
  for (const path of ['tracking/config', 'tracking/query']) server.disturb(path)
})

test('pictures are sent with their record, and the log of a step names them', async () => {
  await startSignedInSession(await login('demo123', 'demo'))
  const answer = (result: unknown) => ({ body: JSON.stringify({ err_code: 0, result }) })
  // Serves the head and the steps alike, so both have a `photo`.
  server.disturb('tracking/fields', answer([{ field_name: 'photo', sys_type: 'image' }]))
  server.disturb('tracking/save', answer(true))
  const [{ propertyid } = { propertyid: 0 }] = (await openList(1)).list.rows
  const { edit } = await openRecord(1, Number(propertyid))
  const [steps] = edit.blocks
  const [step] = steps?.table.rows.values() ?? []
  for (const row of [edit.head, step]) {
    row?.findFormField('photo')?.enterValue(new Uint8Array([1, 2, 3]))
  }
  await edit.save()
  for (const path of ['tracking/fields', 'tracking/save']) server.disturb(path)
  // The bytes 1, 2, 3 in base64.
  const fields = [{ name: 'photo', value: 'AQID' }]
  // The log of the head passes over the picture; that of the step names it without its content.
  expect(lastSave()).toMatchObject({
    fields,
    log_Info: 'task.app_edit大货跟单 ',
    sub_data: [{ data: [{ fields, log_Info: 'task.app_edit大货跟单 photo:> ' }] }],
  })
})
