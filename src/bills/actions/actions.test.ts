/*
 * Runs the row menus, forms and reports of several modules against a sample server and checks what
 * is offered, what is sent and what the lists are told. Dialogs are replaced by the shared
 * `answers` queue: a test queues functions in the order in which the dialogs come up, and each
 * dialog takes the next one. Most tests sign in, put a contract into the wanted state, build its
 * menu and choose an entry by its title. In between they alter the server's store or disturb one
 * of its paths, to play a colleague or a bad connection. A disturbance lasts until the path is
 * disturbed anew, so tests lift it by naming the path alone.
 */
import { beforeAll, beforeEach, describe, expect, test, vi } from 'vitest'
import { textOf, type JsonMap } from '@/core/json'
import { currentSession, login, startSignedInSession } from '@/core/session'
import customer from '@/modules/customer'
import product from '@/modules/product'
import { ProductListPage } from '@/modules/product/product-list-page'
import purchase from '@/modules/purchase'
import production from '@/modules/production'
import quotation from '@/modules/quotation'
import sale from '@/modules/sale'
import { overlay } from '@/ui/overlay'
import { BillFile } from '../model/bill-file'
import { product as productsOfServer } from '../../../sample-server/data/modules/product.ts'
import { purchase as purchasesOfServer } from '../../../sample-server/data/modules/purchase.ts'
import { quotation as quotationsOfServer } from '../../../sample-server/data/modules/quotation.ts'
import { sale as contractsOfServer } from '../../../sample-server/data/modules/sale.ts'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import { BillEditPage } from '../edit/bill-edit-page'
import { pages } from '@/ui/page-stack/pages'
import { createBillRows } from '../list/bill-rows'
import type { ModuleDefinition } from '../definition'
import { getOrCreateModuleModel } from '../model/module-model'
import { BillEditRouteArgs, BillViewRouteArgs } from '../model/route-args'
import { BillViewPage } from '../view/bill-view-page'
import { ChangeRequest } from './change-requests/change-request'
import { chooseReportTemplate } from './reports/report-menu'
import { PrintedReport } from './reports/printed-report'

/** What the user says to the sheets and questions that come up, one after the other. */
const answers: ((props: JsonMap) => unknown)[] = []
// Vitest moves this call above the imports. That works because `answers` is read only when a
// dialog is shown, not when the factory runs. With an empty queue the dialog gives undefined, just
// as if the user had closed it.
vi.mock('@/ui/dialogs/panels', () => ({
  panels: { show: async ({ props }: { props: JsonMap }) => answers.shift()?.(props) },
}))

/**
 * Awaited at the top level, because some `describe` bodies read `server.store` while the tests are
 * still being collected.
 */
const server = await connectSampleServer()
/**
 * Changed in place and never replaced, since the server's dictionary reads this very object at
 * each query. `{ 407: '1' }` becomes the row `{ code: '407', name: '1' }`.
 */
const systemOptions: Record<string, string> = {}

const optionsOfServer = server.store.dictionaries.find(({ name }) => name === 'DictSysOption')

beforeAll(async () => {
  if (!optionsOfServer) throw new Error('no options')
  optionsOfServer.rows = () => Object.entries(systemOptions).map(([code, name]) => ({ code, name }))
})
// Answers that a test has left over must not reach the dialogs of the next one. `void` drops the
// array that `splice` gives back, so that the hook returns nothing.
beforeEach(() => void answers.splice(0))

async function signIn(user: string, options: Record<string, string> = {}) {
  // Options of the previous user go first, or they would mix with the new ones. The new options
  // and the raised version are in place before the session starts.
  for (const name of Object.keys(systemOptions)) delete systemOptions[name]
  Object.assign(systemOptions, options)
  if (optionsOfServer) optionsOfServer.version += 1
  await startSignedInSession(await login('demo123', user))
}

const contracts = () => server.store.recordsOf(contractsOfServer)

/** Another contract each time, which the server then has in this state. */
function makeContract(state: JsonMap): JsonMap & { id: number } {
  // Counts backwards from the end: the first call takes the last row, the second the last but one.
  // Since no contract is handed out twice, what one test does to its contract can't disturb
  // another. When the rows are used up, `at` gives undefined and the test fails with a clear
  // message.
  const row = contracts().all.at(-nextContract++)
  if (!row) throw new Error('no contract is left')
  // By default the contract was entered by xuhan and isn't being carried out. So it is xuhan's
  // own, and somebody else's for demo, unless `state` names another `opcode`.
  const record = { ...row, status: '0', opcode: 'xuhan', execstatus: '0', ...state }
  contracts().put(record)
  return { ...record, id: Number(row.id) }
}
/**
 * Stands below the function that uses it, which is fine as long as `makeContract` is called only
 * from within running tests.
 */
let nextContract = 1

/** What a user is offered for a record, and what becomes of it. */
async function open(record: JsonMap, module: ModuleDefinition = sale) {
  // Builds the menu from the record as it is handed in, not from the server's store. A test can
  // therefore change the store afterwards, and the menu behaves like a list that has grown old.
  // The listener collects what the list would be told.
  const listener = { onRowsChanged: vi.fn(), onRecordSaved: vi.fn() }
  const model = await getOrCreateModuleModel(module)
  const rows = await createBillRows(model, { query: async () => [record], listener }, module)
  const entries = await rows.buildRowMoreActions(record)
  // A title that isn't offered does nothing here and raises no error, so a test has to check the
  // effect. The entries stay those of the first build, however often one is chosen.
  const choose = async (title: string) => entries.find((entry) => entry.title === title)?.action?.()
  return { titles: entries.map(({ title }) => title), choose, listener }
}

/**
 * The props of a dialog are of unknown type. Where there is no list, `[0]` of the result is
 * undefined instead of an error.
 */
const listOf = (value: unknown) => (Array.isArray(value) ? value : [])
/**
 * The newest request to a path, or undefined if none was sent. Its body shows what the app has
 * really asked for.
 */
const lastRequest = (path: string) => server.requests.findLast((request) => request.path === path)
/**
 * The states that a contract passes through: submitting takes `approvestatus` from 0 to 1, passing
 * takes it to 2 and `execstatus` to 1.
 */
const pending = { approvestatus: '1', execstatus: '0' }
const running = { approvestatus: '2', execstatus: '1' }
/**
 * The titles are compared as translation keys, not as translated words.
 */
const approvalTitles = {
  submit: 'quotation.submit_for_approval',
  pass: 'mail.approved',
  reject: 'quotation.pending_return',
  finish: 'product.finish',
  takeBack: 'mail.approval_returned',
  abort: 'product.abort',
}
const { submit, pass, reject, finish, takeBack, abort } = approvalTitles

// The columns are user, state, system options and the expected titles. The contracts are xuhan's,
// so the rows with `pending` show that he may only return his own, while demo may also pass it.
// Once `execstatus` is 2, only the return of the completion is left.
test.each([
  ['xuhan', { approvestatus: '0' }, {}, [submit]],
  ['xuhan', pending, {}, [reject]],
  ['xuhan', pending, { 402: '1' }, [reject]],
  ['demo', pending, {}, [pass, reject]],
  ['demo', running, {}, [finish, takeBack, abort]],
  ['buyer', running, {}, []],
  ['demo', { approvestatus: '2', execstatus: '2' }, {}, ['tracking.complete_return']],
])('%s may do for %o with the options %o: %j', async (user, state, options, expected) => {
  await signIn(user, options)
  const { titles } = await open(makeContract(state))
  // Other entries of the menu, such as copying, are left out of the comparison. The order of those
  // that remain counts.
  const known = [...Object.values(approvalTitles), 'tracking.complete_return']
  expect(titles.filter((title) => known.includes(title))).toEqual(expected)
})

test('nobody passes his own, unless the server lets him', async () => {
  const record = { id: 1, opcode: 'demo', ...pending }
  await signIn('demo', { 407: '1' })
  // Only a plain no takes the entry away: a missing `b` and an empty result count as permission,
  // like `b: true`.
  for (const result of [{ b: true }, {}, null]) {
    server.disturb('review/check', { body: JSON.stringify({ err_code: 0, result }) })
    expect((await open(record)).titles).toContain(pass)
  }
  // The last answer of the loop, a null result, still holds here and would permit it. For
  // customers in this mode his own record is withheld all the same, while the table below offers
  // somebody else's.
  await signIn('demo', { 407: '1', 10006: '2' })
  expect((await open(record, customer)).titles).not.toContain(pass)
  // An explicit false and a failed check have the same effect: passing is no longer offered, but
  // returning the record still is.
  for (const answer of [
    { err_code: 0, result: { b: false } },
    { err_code: 500, err_msg: 'No' },
  ]) {
    server.disturb('review/check', { body: JSON.stringify(answer) })
    const { titles } = await open(record)
    expect([titles.includes(pass), titles.includes(reject)]).toEqual([false, true])
  }
  server.disturb('review/check')
})

// The first column is the value of option 10006. With 0 nothing is offered, not even submitting.
// With 1 an approved customer can be taken back, whereas with 2 a customer under way offers none
// of these titles.
test.each([
  ['0', { approvestatus: '0' }, []],
  ['1', { approvestatus: '0' }, [submit]],
  ['1', { approvestatus: '1', execstatus: '' }, [pass, reject]],
  ['1', { approvestatus: '2', execstatus: '' }, [takeBack]],
  ['2', { approvestatus: '1', execstatus: '0' }, [pass, reject]],
  ['2', { approvestatus: '2', execstatus: '1' }, []],
])('where the approval of customers is %s, %o offers %j', async (mode, state, expected) => {
  await signIn('demo', { 10006: mode })
  // `state` comes last, so the rows with an empty `execstatus` replace the default 0.
  const { titles } = await open({ id: 1, opcode: 'xuhan', execstatus: '0', ...state }, customer)
  const known = Object.values(approvalTitles)
  expect(titles.filter((title) => known.includes(title))).toEqual(expected)
})

test('a copy needs the right to make such a record', async () => {
  await signIn('luoying')
  // The same user and module, only `stocktype` differs: the right is looked up by the kind of the
  // record, not for the module as a whole.
  const titlesFor = async (stocktype: number) => (await open({ id: 1, stocktype }, purchase)).titles
  expect(await titlesFor(0)).not.toContain('common.copy')
  expect(await titlesFor(1)).toContain('common.copy')
})

describe('an operation of the approval', () => {
  // Tests that need another user sign in once more, which replaces this session.
  beforeEach(() => signIn('demo'))

  test('a contract is submitted with a flow and an opinion', async () => {
    const record = makeContract({ approvestatus: '0' })
    const { choose, listener } = await open(record)
    // First he thinks better of it.
    answers.push(
      () => undefined,
      ({ flows }) => ({ opinion: 'urgent', flow: listOf(flows)[0] }),
    )
    await choose(submit)
    // The first answer was undefined, so closing the question must end the operation before
    // anything is sent.
    expect(lastRequest('review/exec')).toBeUndefined()
    await choose(submit)
    // `flow_id` comes from the first flow that the dialog was offered, `reviewer` from the
    // session, and the ids go out as a list even for a single contract.
    expect(lastRequest('review/exec')?.body).toEqual({
      audit_type: 170001,
      flow_id: 1,
      reviewer: 'demo',
      bill_ids: [record.id],
      opinion: 'urgent',
      result: 1,
    })
    const rows = [expect.objectContaining({ id: record.id, approvestatus: '1' })]
    // Exactly once, although the entry was chosen twice: an attempt that was given up tells the
    // list nothing.
    expect(listener.onRowsChanged).toHaveBeenCalledExactlyOnceWith([record.id], { rows })
    expect(overlay.content?.text).toBe('common.success')
  })

  test('its outcome shows also where the server tells no more than what has changed', async () => {
    const record = makeContract({ approvestatus: '0' })
    const { choose, listener } = await open(record)
    answers.push(({ flows }) => ({ opinion: '', flow: listOf(flows)[0] }))
    // This answer names the record by `bill_id` and carries a single changed value. The list must
    // still get a row with `id`, so the app has to bring the two together.
    const result = { data: [{ bill_id: record.id, approvestatus: '1' }] }
    server.disturb('review/exec', { body: JSON.stringify({ err_code: 0, result }) })
    await choose(submit)
    server.disturb('review/exec')
    const rows = [expect.objectContaining({ id: record.id, approvestatus: '1' })]
    expect(listener.onRowsChanged).toHaveBeenCalledExactlyOnceWith([record.id], { rows })
  })

  test('nobody is asked for a flow where there is none', async () => {
    const { choose } = await open(makeContract({ approvestatus: '0' }))
    server.disturb('review/flow', { body: JSON.stringify({ err_code: 0, result: null }) })
    // The function stays in the queue if no dialog comes up, and its empty list of calls proves
    // that. The next test starts with a cleared queue.
    const ask = vi.fn()
    answers.push(ask)
    await choose(submit)
    server.disturb('review/flow')
    expect([overlay.content?.text, ask.mock.calls]).toEqual(['common.approval_no_flow', []])
  })

  test('who comes too late is told so, and sees where the contract stands', async () => {
    const record = makeContract(pending)
    const { choose, listener } = await open(record)
    // Changed after the menu was built: the list still shows a waiting contract while the server
    // already has it under way.
    contracts().put({ ...record, ...running })
    answers.push(() => ({ opinion: '' }))
    await choose(pass)
    // The server's own words reach the user. The list is given the present state as well, although
    // his decision wasn't carried out.
    expect(overlay.content?.text).toContain('状态已改变')
    const rows = [expect.objectContaining({ id: record.id, ...running })]
    expect(listener.onRowsChanged).toHaveBeenCalledExactlyOnceWith([record.id], { rows })
  })

  test('nobody approves what he has not read', async () => {
    const record = makeContract(pending)
    const { choose, listener } = await open(record)
    // The contract still waits for him, only its amount is another. The status alone wouldn't show
    // that he is about to approve something he hasn't seen.
    const changed = { ...record, contractmoney: 730181.16 }
    contracts().put(changed)
    answers.push(() => ({ opinion: 'A fair price' }))
    await choose(pass)
    expect(overlay.content?.text).toContain('common.changed_meanwhile')
    expect(contracts().find(record.id)).toMatchObject(pending)
    const values = expect.objectContaining({ contractmoney: 730181.16 })
    // The list is told of the record's new values, not of an operation, since none has taken
    // place.
    expect(listener.onRecordSaved).toHaveBeenCalledExactlyOnceWith(record.id, values)

    const again = await open(changed)
    // The opinion of the refused try is offered again as `unsent`, so he needn't type it a second
    // time. With the changed record before his eyes, the approval now goes through.
    answers.push(({ unsent }) => ({ opinion: unsent }))
    await again.choose(pass)
    expect(contracts().find(record.id)).toMatchObject(running)
  })

  // In these cases the contract's own fields stay the same, so comparing the record alone would
  // find nothing. In the last row the page has seen an empty list, and the files that the server
  // really has are what is new.
  test.each([
    ['goods at the same price', 'product', 'sale/product', { goodscode: 'K9999' }],
    ['papers', 'attachment', 'customize/attachment', { guid: 'other-terms' }],
    ['papers where there were none', 'attachment', 'customize/attachment', {}, []],
  ])(
    'other %s are no longer what he has read',
    async (_, name, path, values, before?: JsonMap[]) => {
      const answerWith = (data: readonly JsonMap[]) =>
        server.disturb(path, { body: JSON.stringify({ err_code: 0, result: { data } }) })
      const record = makeContract(pending)
      const page = new BillViewPage(sale, new BillViewRouteArgs(record.id), () => true)
      const approve = async () => {
        answers.push(() => ({ opinion: '' }))
        const entries = await page.rows.buildRowMoreActions(page.record)
        await entries.find(({ title }) => title === pass)?.action?.()
      }
      // A part counts as read only after it has been loaded. Parts that bring a `loadFiles` of
      // their own are loaded through it, the others through `load`.
      const showPart = async () => {
        const part = page.blocks.find((block) => block.name === name)
        await (part?.type.loadFiles?.(part) ?? part?.load())
      }
      await page.start()
      if (before) answerWith(before)
      await showPart()
      server.disturb(path)
      // Asks with the same body as the page did, so that the altered answer differs from the real
      // list in nothing but `values` of the first row.
      const [first, ...others] = await currentSession().loadDataList(path, {
        data: lastRequest(path)?.body,
      })
      answerWith([{ ...first, ...values }, ...others])
      const { generation } = page
      await approve()
      expect(overlay.content?.text).toContain('common.changed_meanwhile')
      expect(contracts().find(record.id)).toMatchObject(pending)
      // The refusal makes the page load itself again, which its `generation` shows. Without
      // waiting for that, the next lines could still work on the former blocks.
      await vi.waitFor(() => expect(page.generation).toBeGreaterThan(generation))

      // The page has been renewed, so the part must be shown once more before the approval can
      // succeed. The altered answer still holds, and this time it is what he has read.
      await showPart()
      await approve()
      expect(contracts().find(record.id)).toMatchObject(running)
      server.disturb(path)
    },
  )

  test('a step of an approval that was never answered is not taken twice, though it changes nothing else', async () => {
    const record = makeContract(pending)
    // The real `put` is kept before the spy takes its place, or the replacement would call itself
    // without end. The spy reaches the server only because `recordsOf` hands out the same object
    // each time.
    const put = contracts().put.bind(contracts())
    const store = vi.spyOn(contracts(), 'put')
    // Puts the contract back to waiting whenever it is stored, so that its state gives no hint
    // that the step was taken. The log is the only trace, and it can't be read from this very
    // moment on, though it could before the decision was sent.
    store.mockImplementation((row) => {
      server.disturb('approval/log', { status: 503, body: '{}' })
      return put(Object.assign(row, pending))
    })
    // The server carries out the request, but the app never gets its answer.
    server.disturb('review/exec', { loseAnswer: true })
    const { choose, listener } = await open(record)
    const countSent = () => server.requests.filter(({ path }) => path === 'review/exec').length
    const sent = countSent()
    // The first answer is for the try that ends in doubt, the second for the repeated one below.
    answers.push(
      () => ({ opinion: '' }),
      () => ({ opinion: '' }),
    )
    await choose(pass)
    expect(overlay.content?.text).toContain('common.may_be_done')
    // Whoever shows the contract gets its log anew.
    expect(listener.onRecordSaved).toHaveBeenCalledTimes(1)
    // What the app finds out by itself is no news to him yet.
    server.disturb('approval/log')
    // The app asks again by itself after a pause, so this needs more than the usual second of
    // `waitFor`.
    await vi.waitFor(() => expect(listener.onRecordSaved).toHaveBeenCalledTimes(2), 5000)
    // He hears of it also if he stops waiting.
    const answer = server.hold('approval/log')
    // Not awaited yet, because the user has to cancel while the held answer keeps the overlay
    // loading.
    const again = choose(pass)
    await vi.waitFor(() => expect(overlay.content?.text).toBe('common.loading'))
    overlay.content?.cancel?.()
    answer()
    await again
    // One request in all: the second try found the first one in the log and reported success
    // without sending anything.
    expect([overlay.content?.text, countSent()]).toEqual(['common.success', sent + 1])

    // Where the log can be asked at once, nobody is left in doubt.
    store.mockImplementation((row) => put(Object.assign(row, pending)))
    answers.push(() => ({ opinion: '' }))
    await choose(pass)
    expect([overlay.content?.text, countSent()]).toEqual(['common.success', sent + 2])
    server.disturb('review/exec')
    // The spy sits on the shared store and would keep later contracts from ever being approved.
    store.mockRestore()
  })

  describe('a note', () => {
    // Runs while the tests are collected, so it needs the server that was awaited at the top of
    // the module.
    const quotations = server.store.recordsOf(quotationsOfServer)
    const notes = () => server.store.approvalLog.map(({ note }) => note)
    // Signs in, puts the last quotation back to waiting and returns a function that signs one
    // note. That function lifts the disturbances at its end, so each of them affects a single note
    // only.
    const startSigning = async () => {
      await signIn('demo')
      const state = { status: '0', opcode: 'xuhan', approvestatus: '1', execstatus: '' }
      const record = { ...quotations.heads.at(-1), ...state }
      quotations.put(record)
      const { choose } = await open(record, quotation)
      return async (opinion: string) => {
        answers.push(() => ({ opinion }))
        await choose('quotation.sign_opinion')
        for (const path of ['review/exec', 'approval/log']) server.disturb(path)
      }
    }

    test('that says something else is signed as well, whatever has become of the last one', async () => {
      const sign = await startSigning()
      const put = quotations.put.bind(quotations)
      // Only the first `put` cuts off the log, after which the real one takes over again. So the
      // first note is stored, but the app can learn neither from the answer nor from the log that
      // it was.
      vi.spyOn(quotations, 'put').mockImplementationOnce((row) => {
        server.disturb('approval/log', { status: 503, body: '{}' })
        return put(row)
      })
      server.disturb('review/exec', { loseAnswer: true })
      await sign('Too cheap')
      await sign('Ask for 30 % in advance')
      // Both notes are there, in their order: a different opinion isn't mistaken for a repetition
      // of the one in doubt.
      expect(notes().slice(-2)).toEqual(['Too cheap', 'Ask for 30 % in advance'])
    })

    test('that never arrived is signed at the next try, also if another one came between', async () => {
      const sign = await startSigning()
      // Here the server answers without storing anything, unlike with a lost answer. The note is
      // missing from the log, so the third call has to send it, even though the same words were
      // tried before.
      server.disturb('review/exec', { status: 503, body: '{}' })
      await sign('No freight yet')
      await sign('Seen')
      await sign('No freight yet')
      expect(notes().slice(-2)).toEqual(['Seen', 'No freight yet'])
    })
  })

  test('a second try that comes behind a slow first one has succeeded, too', async () => {
    await signIn('demo')
    const record = makeContract(pending)
    const { choose } = await open(record)
    const agree = () => ({ opinion: '' })
    answers.push(agree, agree)
    server.disturb('review/exec', { status: 503, body: '{}' })
    await choose(pass)
    // The second try is carried out while the app reads a refusal because of the changed status.
    // That is what a user meets whose first try gets there late: the refusal stems from his own
    // decision, so it must end as a success.
    const body = JSON.stringify({ err_code: 409, err_msg: 'The status has changed', result: null })
    server.disturb('review/exec', { loseAnswer: true, body })
    await choose(pass)
    server.disturb('review/exec')
    expect(overlay.content?.text).toBe('common.success')
  })

  test('a refusal leaves the record alone, and what was written for the next try', async () => {
    // The menu offers passing to buyer, but the server denies him the right. The refusal reaches
    // him as a message, and the list hears nothing, since the record is as it was.
    await signIn('buyer')
    const { choose, listener } = await open(makeContract(pending))
    answers.push(() => ({ opinion: 'A fair price' }))
    await choose(pass)
    expect(overlay.content?.text).toContain('没有审批通过的权限')
    expect(listener.onRowsChanged).not.toHaveBeenCalled()
    const ask = vi.fn()
    answers.push(ask)
    await choose(pass)
    // The opinion survives the refusal and is handed to the next dialog as `unsent`.
    expect(ask).toHaveBeenCalledWith(expect.objectContaining({ unsent: 'A fair price' }))
  })
})

describe('where the company approves its products', () => {
  // A function, since the request is sent only later in the test.
  const reviewed = () => lastRequest('product/product-review')?.body

  test('whoever has entered one submits it', async () => {
    await signIn('demo', { 50116: '1' })
    const records = server.store.recordsOf(productsOfServer)
    // The status is cut out of the listed row, though the server has 0 for it. The app must offer
    // submitting and withhold passing without finding the value in the row.
    const { approvestatus, ...record } = { ...records.find(7) }
    expect(approvestatus).toBe('0')
    const { choose, titles, listener } = await open(record, product)
    expect(titles).not.toContain(pass)
    answers.push(() => ({ opinion: 'new' }))
    await choose(submit)
    // Products go to a path of their own, with `product_id` in place of `bill_ids` and no flow.
    // The changed row is likewise found by `productid`.
    const request = { reviewer: 'demo', product_id: [7], opinion: 'new', audit_type: 0 }
    expect(reviewed()).toEqual(request)
    const rows = [expect.objectContaining({ productid: 7, approvestatus: '1' })]
    expect(listener.onRowsChanged).toHaveBeenCalledExactlyOnceWith([7], { rows })
  })

  test('each specification can have an approval of its own', async () => {
    await signIn('demo', { 50116: '2' })
    const list = new ProductListPage(product)
    await list.start()
    await list.reload()
    const listed = () => list.rows.list.rows[0] ?? {}
    // With this option the product as a whole can't be submitted any more, only its specifications
    // can.
    expect((await open(listed(), product)).titles).not.toContain(submit)
    const id = Number(listed().productid)
    const page = new BillEditPage(product, new BillEditRouteArgs(id), vi.fn())
    await page.start()
    const block = page.blocks.find(({ name }) => name === 'spec')
    if (!block) throw new Error('no specifications')
    // Read anew at each call, because the records change whenever the block is loaded again.
    const shown = () => block.recordsOf()[0] ?? {}
    // Two kinds of dialogs come up: first a sheet from which the action is picked by its title,
    // then the question for an opinion. The queue is empty only when all of them have been
    // answered, so waiting for that tells that the operation got through its questions.
    const operate = async (title: string, opinions = [() => ({ opinion: '' })]) => {
      answers.push(
        ({ actions }) => listOf(actions).find((entry) => entry.title === title),
        ...opinions,
      )
      await block.kind.approvalActions?.(shown(), block)[0]?.action?.()
      await vi.waitFor(() => expect(answers).toEqual([]))
    }
    // Others would approve the former price.
    const price = [...block.table.rows.values()][0]?.findFormField('fobprice')
    price?.enterText('999')
    // No opinion is queued, because the unsaved price must stop the operation before he is asked
    // for one.
    await operate(submit, [])
    expect(overlay.content?.text).toBe('product.save_first')
    // Back to the value that was loaded, so that the field no longer counts as changed and the
    // steps below aren't held up.
    price?.setFieldValue(price.loadedValue)
    for (const title of [submit, pass]) {
      await operate(title)
      const status = { specapprovestatus: title === submit ? '1' : '2' }
      // Status 1 after submitting and 2 after passing must show both in the open page and in the
      // list behind it.
      await vi.waitFor(() => expect([shown(), listed()]).toMatchObject([status, status]), 3000)
      // The last one is done, too, though nobody hears of it.
      server.disturb('product/spec-review', { loseAnswer: true })
    }
    server.disturb('product/spec-review')

    // Another one waits for him, and is changed before he has his say.
    const rows = block.recordsOf()
    // Fixes the server's answer to the rows taken above, all waiting for approval, with `values`
    // on top. Whatever is loaded next sees exactly this.
    const show = (values: JsonMap) => {
      const data = rows.map((row) => ({ ...row, specapprovestatus: '1', ...values }))
      server.disturb('product/spec', { body: JSON.stringify({ err_code: 0, result: { data } }) })
    }
    show({})
    await block.reload()
    const countSent = () => server.requests.filter(({ path }) => /spec-review/.test(path)).length
    const sent = countSent()
    // Each round brings a price that the user hasn't seen: first 730181.15, then 730181.16, a cent
    // more. Returning and passing are both stopped, the request count stays the same, and the
    // block then shows the new price.
    for (const [title, fobprice] of [
      [reject, 730181.15],
      [pass, 730181.16],
    ] as const) {
      show({ fobprice })
      await operate(title)
      await vi.waitFor(() => expect(shown()).toMatchObject({ fobprice }))
      expect([overlay.content?.text, countSent()]).toEqual(['common.changed_meanwhile', sent])
    }
    // Now the shown price and the server's are both 730181.16, so the same choice is sent.
    await operate(pass)
    await vi.waitFor(() => expect(countSent()).toBe(sent + 1))
    server.disturb('product/spec')
    list.close()
    // The price was typed and set back, and the block was reloaded several times. None of this may
    // leave the page with unsaved changes.
    expect(page.isModified).toBe(false)
    page.close()
  })
})

describe('a change after the approval', () => {
  const title = 'sale.change_contract'
  beforeEach(() => signIn('demo'))

  // The same state in a quotation offers nothing, so the entry depends on the module as well as on
  // the progress.
  test('is offered for what is under way', async () => {
    expect((await open(makeContract(running))).titles).toContain(title)
    expect((await open(makeContract(pending))).titles).not.toContain(title)
    expect((await open({ id: 1, ...running }, quotation)).titles).not.toContain(title)
  })

  test.each([
    ['', {}],
    [', also when the answer is lost', { loseAnswer: true }],
  ])('a contract is changed again if the user insists%s', async (_, disturbance) => {
    server.disturb('sale/apply-change', disturbance)
    // With `chgno` 2 the contract has been changed before, which is why the user is asked whether
    // he insists.
    const record = makeContract({ ...running, chgno: 2 })
    const { choose, listener } = await open(record)
    answers.push(({ message }) => {
      expect(message).toContain('已变更过')
      return 'no'
    })
    await choose(title)
    // An empty queue proves that the question really came up. Otherwise the expectation on its
    // message would never have been run.
    expect(answers).toEqual([])

    const yes = () => 'yes'
    // Closing the form sends nothing.
    answers.push(yes, () => undefined)
    await choose(title)
    // The check whether a change is possible is the last request, so neither the yes nor the
    // closed form has sent one.
    expect(server.requests.at(-1)?.path).toBe('sale/apply-can-change')

    answers.push(yes, async ({ request }) => {
      if (!(request instanceof ChangeRequest)) throw new Error('no request')
      // The first attempt stops at the one item that is still empty. Item 4 takes the reason,
      // which appears below as `chgreason`.
      expect(await request.applyBillChange()).toBe(false)
      expect(request.items.filter(({ problem }) => problem)).toHaveLength(1)
      request.items[4]?.change('more goods')
      // Queued before applying, because the confirmation comes up while `applyBillChange` is
      // running.
      answers.push(yes)
      return request.applyBillChange()
    })
    await choose(title)
    server.disturb('sale/apply-change')
    // The request carries the number the contract had, 2, and the row shown afterwards has 3. The
    // approval starts over with status 0.
    expect(lastRequest('sale/apply-change')?.body).toMatchObject({
      editmode: 2,
      moduleid: 1700,
      billid: record.id,
      billno: record.contractno,
      chgno: 2,
      chgopname: '沈嘉宁',
      chgreason: 'more goods',
      opcode: 'xuhan',
    })
    // The same holds in the second case, where the answer was lost: the app has to find out by
    // itself that the change has arrived.
    const rows = [expect.objectContaining({ id: record.id, approvestatus: '0', chgno: 3 })]
    expect(listener.onRowsChanged).toHaveBeenLastCalledWith([record.id], { rows })
    expect(overlay.content?.text).toBe('common.success')
  })
})

test('an accepted change shows as soon as the server can be asked for the contract', async () => {
  await signIn('demo')
  const record = makeContract({ ...running, chgno: 0 })
  const { choose, listener } = await open(record)
  // An empty result means there is nothing to ask beforehand, so the form is the first dialog and
  // the confirmation the second.
  server.disturb('sale/apply-can-change', { body: '{"err_code":0,"result":null}' })
  answers.push(
    async ({ request }) => {
      if (!(request instanceof ChangeRequest)) throw new Error('no request')
      request.items[4]?.change('more goods')
      return request.applyBillChange()
    },
    () => 'yes',
  )
  // The change itself is accepted, but the contract can't be read afterwards. The store already
  // has status 0 while the list knows nothing yet.
  server.disturb('sale/get', { status: 503 })
  await choose('sale.change_contract')
  expect(contracts().find(record.id)).toMatchObject({ approvestatus: '0' })
  expect(listener.onRowsChanged).not.toHaveBeenCalled()
  server.disturb('sale/get')
  server.disturb('sale/apply-can-change')
  // No further action of the user is needed: the list is told once the contract can be read again,
  // which may take longer than a second.
  await vi.waitFor(() => expect(listener.onRowsChanged).toHaveBeenCalledOnce(), 5000)
})

test('whoever tries a change again learns that the first try has arrived', async () => {
  await signIn('demo')
  const { choose } = await open(makeContract({ ...running, chgno: 0 }))
  const outcomes: boolean[] = []
  answers.push(async ({ request }) => {
    if (!(request instanceof ChangeRequest)) throw new Error('no request')
    request.items[4]?.change('more goods')
    const apply = async () => {
      answers.push(() => 'yes')
      outcomes.push(await request.applyBillChange())
    }
    // The change is stored, its answer gets lost and the contract can't be read either, so the
    // first try has to report false. With both paths back, the second try recognizes the change
    // and reports true.
    server.disturb('sale/apply-change', { loseAnswer: true })
    server.disturb('sale/get', { status: 503 })
    await apply()
    server.disturb('sale/apply-change')
    server.disturb('sale/get')
    await apply()
  })
  await choose('sale.change_contract')
  expect(outcomes).toEqual([false, true])
})

test('a contract that a colleague has finished was not opened for a change', async () => {
  await signIn('demo')
  const record = makeContract(running)
  const { choose, listener } = await open(record)
  let isApplied: boolean | undefined
  answers.push(async ({ request }) => {
    if (!(request instanceof ChangeRequest)) throw new Error('no request')
    request.items[4]?.change('more goods')
    // Played while the form is open: a colleague finishes the contract, and the change itself
    // never reaches the store.
    contracts().put({ ...record, execstatus: '2' })
    answers.push(() => 'yes')
    isApplied = await request.applyBillChange()
  })
  server.disturb('sale/apply-change', { status: 503, body: '{}' })
  await choose('sale.change_contract')
  server.disturb('sale/apply-change')
  // The contract is no longer under way, but that doesn't prove that the change was made. The
  // outcome stays in doubt, and the list gets the state that the colleague has left.
  expect([isApplied, overlay.content?.text]).toEqual([
    false,
    expect.stringContaining('common.may_be_done'),
  ])
  const rows = [expect.objectContaining({ execstatus: '2' })]
  expect(listener.onRowsChanged).toHaveBeenLastCalledWith([record.id], { rows })
})

test('whoever has somebody else carry out a contract sees what has become of it', async () => {
  await signIn('demo')
  const record = makeContract(running)
  const { choose, listener } = await open(record)
  const colleague = () => [{ key: 'jiangnan', text: '' }]
  answers.push(colleague, () => 'no')
  await choose('sale.change_executor')
  // The questions may still be open when `choose` returns, so the test waits until both have been
  // answered before it looks at the store.
  await vi.waitFor(() => expect(answers).toEqual([]))
  expect(contracts().find(record.id)).toMatchObject({ opcode: 'xuhan' })
  answers.push(colleague, () => 'yes')
  await choose('sale.change_executor')
  // The list gets the id without any rows.
  await vi.waitFor(() => expect(listener.onRowsChanged).toHaveBeenCalledWith([record.id], {}))
  expect(contracts().find(record.id)).toMatchObject({ opcode: 'jiangnan' })

  // From the same old list nobody takes it from him.
  answers.push(
    () => [{ key: 'xuhan', text: '' }],
    () => 'yes',
  )
  // The menu was built while xuhan had the contract, and it now belongs to jiangnan. The choice of
  // xuhan from this old menu leaves it with jiangnan, and the list is told a second time.
  await choose('sale.change_executor')
  await vi.waitFor(() => expect(listener.onRowsChanged).toHaveBeenCalledTimes(2))
  expect(contracts().find(record.id)).toMatchObject({ opcode: 'jiangnan' })
})

test('the files of a contract under way can be changed, and nothing else', async () => {
  await signIn('demo')
  const record = makeContract({ ...running, opcode: 'demo' })
  expect((await open(record)).titles).toContain('sale.modify_attachments')
  const leave = vi.fn()
  // `only` limits the page to the named parts, so a contract that is under way opens with its
  // files and no other block.
  const args = new BillEditRouteArgs(record.id, undefined, {
    only: { title: 'sale.modify_attachments', parts: ['attachment'] },
  })
  const page = new BillEditPage(sale, args, leave)
  await page.start()
  expect(page.blocks.map(({ name }) => name)).toEqual(['attachment'])
  const file = { guid: 'new-file', name: 'a.txt', url: '/a.txt', editState: 'added' } as const
  page.blocks[0]?.files.push(new BillFile('file', file))
  await page.save()
  expect(leave).toHaveBeenCalledOnce()
  // The contract itself goes out with `edit_mode` -1 and the added file with 1, so the save names
  // the file as the only thing that is new.
  expect(lastRequest('sale/save')?.body).toMatchObject({
    bill_id: record.id,
    data: { edit_mode: -1, attachment: { data: [{ edit_mode: 1, fields: { guid: 'new-file' } }] } },
  })
})

// The last number is the import that the new bill must use. The 99 of the first row comes from the
// server's answer. In the last row the server offers 99 as well, but the fixed 632105 wins.
test.each([
  [
    'by the import that the company has set up',
    quotation,
    'quotation.generate_export',
    '/sale/edit',
    99,
  ],
  [
    'by the usual import where the server refuses to tell others',
    quotation,
    'quotation.generate_export',
    '/sale/edit',
    170002,
    { status: 403 },
  ],
  ['by a fixed one', production, 'purchase.apply_inspection', '/warehouse/inspection/edit', 632105],
])(
  'a bill follows from another one %s',
  async (_name, module, title, route, importKind, refusal?: { status: number }) => {
    await signIn('boss')
    const { module_id } = module
    const moduleid = module.followOns?.find((bill) => bill.title[0] === title)?.module_id
    const event = { moduleid, sourcemoduleid: module_id, modulefunc: title, importkind: 99 }
    const answer = { body: JSON.stringify({ err_code: 0, result: [event] }) }
    // Without a refusal the server gives the prepared event. A 403 must not stop the user, who
    // gets the usual import instead.
    server.disturb('common/import-event', refusal ?? answer)
    const push = vi.spyOn(pages, 'push').mockResolvedValue(undefined)
    // The route has to exist, but its page is never loaded, because `push` is replaced.
    pages.routes[route] = { page: () => Promise.reject(new Error('not needed')) }
    const { choose } = await open({ id: 5, opcode: 'boss', ...running }, module)
    await choose(title)
    server.disturb('common/import-event')
    expect(push).toHaveBeenCalledExactlyOnceWith(route, expect.anything())
    const args = push.mock.lastCall?.[1]
    push.mockRestore()
    // A `billId` of -1 stands for a bill that is yet to be made, and `ids` holds the record it
    // follows from.
    expect(args).toMatchObject({ billId: -1, options: { source: { importKind, ids: [5] } } })
  },
)

describe('reports', () => {
  beforeEach(() => signIn('demo'))

  test('several records are printed with the chosen template', async () => {
    // The function given to a promise runs at once, so the three answers are queued before the
    // template is asked for. The last one turns the props of the report's panel into the report
    // that the test goes on with.
    const printed = new Promise<PrintedReport>((resolve) => {
      answers.push(
        ({ options }) => listOf(options)[0],
        () => '三月/四月',
        ({ guid, name }) => resolve(new PrintedReport(textOf(guid), textOf(name))),
      )
    })
    await chooseReportTemplate({ module_id: 1700, catalog_id: 1700, bill_ids: [12, 15] })
    const report = await printed
    expect(lastRequest('report/list')?.body).toMatchObject({ bill_ids: [12, 15] })
    // The list of templates is asked for with an array of ids, the print with one string, `12,15`.
    expect(lastRequest('report/print')?.body).toEqual({
      module_id: 1700,
      catalog_id: 1700,
      guid: 'report-1700-0',
      bill_ids: '12,15',
    })
    await report.start()
    expect(report.loadState).toBe('ready')
    // A slash can't stand in a file name, so the one the user has typed becomes an underscore.
    expect(report.file.name).toBe('三月_四月.xls')
  })

  test('whoever waits for a report hears when the server is out of reach', async () => {
    server.disturb('/file/report-check/2', { loseAnswer: true })
    const report = new PrintedReport('2', 'x')
    // Not awaited here, because loading goes on until the report is closed. Only after `close`
    // does the promise settle.
    const loading = report.start()
    await vi.waitFor(() => expect(report.problem).toBe('common.request_error'))
    report.close()
    await loading
  })

  test('a report is waited for until the user has had enough', async () => {
    server.disturb('/file/report-check/1', { status: 500, body: '' })
    const report = new PrintedReport('1', 'x')
    // The argument is worked out while the spy still passes calls on, so the clock stands still at
    // the real time. The next change puts it 3,600,000 ms, an hour, ahead.
    const later = vi.spyOn(Date, 'now').mockReturnValue(Date.now())
    const loading = report.start()
    later.mockReturnValue(Date.now() + 3_600_000)
    const asked = () => server.requests.filter(({ path }) => path === '/file/report-check/1').length
    // More than one request after that hour shows that the app keeps asking. The report is still
    // loading, and only closing it ends the wait.
    await vi.waitFor(() => expect(asked()).toBeGreaterThan(1), 5000)
    later.mockRestore()
    expect(report.loadState).toBe('loading')
    report.close()
    await loading
  })
})

test.each([
  ['a submission', 'xuhan', '0', submit],
  ['an approval', 'demo', '1', pass],
])(
  'whoever stops waiting for %s is told at once, and it is looked at again',
  async (_, user, approvestatus, title) => {
    await signIn(user)
    const record = makeContract({ approvestatus })
    const { choose, listener } = await open(record)
    // One answer serves both cases. An approval brings no flows, so `flow` is simply undefined
    // there.
    answers.push(({ flows }) => ({ opinion: '', flow: listOf(flows)[0] }))
    server.disturb('review/exec', { delay: 300 })
    const running = choose(title)
    // Cancelling makes sense only once the request is on its way, since before that nothing could
    // be in doubt.
    await vi.waitFor(() =>
      expect(lastRequest('review/exec')?.body).toMatchObject({ bill_ids: [record.id] }),
    )
    const countLogs = () => server.requests.filter(({ path }) => path === 'approval/log').length
    const asked = countLogs()
    overlay.content?.cancel?.()
    // The user is told at once, and the log isn't asked at this moment: the count is still the one
    // from before he cancelled.
    await running
    // A server that is slow to do it is slow to tell of it, too.
    expect([overlay.content?.text, countLogs()]).toEqual(['common.may_be_done', asked])
    server.disturb('review/exec')
    // The status is one higher than before: 0 becomes 1 for the submission, 1 becomes 2 for the
    // approval.
    const rows = [expect.objectContaining({ approvestatus: `${Number(approvestatus) + 1}` })]
    await vi.waitFor(
      () => expect(listener.onRowsChanged).toHaveBeenLastCalledWith([record.id], { rows }),
      { timeout: 10_000 },
    )
  },
)

describe('a record that is deleted', () => {
  const draft = { approvestatus: '0' }
  // `now` is what the server has, `shown` what the list believes, and `lackedRight` a right that
  // is taken from the user. Gives back whether the deletion counts as done, what is left in the
  // store and what the list was told last.
  async function remove(now: JsonMap, shown: JsonMap = {}, lackedRight = 0) {
    await signIn('demo')
    const { rights } = currentSession()
    rights[1700] = (rights[1700] ?? []).filter((right) => right !== lackedRight)
    const record = makeContract({ ...draft, chgno: 0, ...now })
    const listener = { onRowsChanged: vi.fn(), onRecordSaved: vi.fn() }
    const model = await getOrCreateModuleModel(sale)
    const rows = await createBillRows(model, { query: async () => [], listener }, sale)
    // The order matters: `draft` hides the real approval status, so a contract under way looks
    // like a draft to the list, and `shown` has the last word.
    const isDone = await rows.removeRow({ ...record, ...draft, ...shown })
    const stored = contracts().find(record.id)
    return { isDone, stored, told: listener.onRowsChanged.mock.lastCall?.[1] }
  }
  const trashed = { status: '1' }

  // Status 1 means the trash. A draft goes there first, and only what is shown and stored as trash
  // is removed for good. If the two differ, the server's state decides: already in the trash
  // counts as done, taken out of it or approved does not.
  test.each([
    ['a draft', {}, {}, true, trashed],
    ['one that somebody else has put into the trash', trashed, { status: '0' }, true, trashed],
    ['one that lies in the trash', trashed, {}, true, undefined],
    ['one that somebody else has taken out of the trash', {}, trashed, false, { status: '0' }],
    ['one that is approved by now', running, {}, false, running],
  ])('is where the user wants it, or stays: %s', async (_, now, shown, isDone, state) => {
    const end = await remove(now, shown)
    expect(end.isDone).toBe(isDone)
    // No expected state means that the contract has left the store altogether, and the list is
    // told to drop it.
    if (!state) return expect([end.stored, end.told]).toEqual([undefined, { removed: true }])
    expect(end.stored).toMatchObject(state)
    expect(end.told).toMatchObject({ rows: [state] })
  })

  test('stays if nobody knows its status', async () => {
    // With a status other than 0 or 1 the contract is left untouched.
    const { isDone, stored } = await remove({ status: '7' })
    expect([isDone, stored?.status]).toEqual([false, '7'])
  })

  test('stays if it was changed and the user may not delete such a one', async () => {
    // `chgno` 2 marks a contract that was changed, for which a right of its own is needed, here
    // the one that is taken away.
    const { isDone, stored } = await remove({ chgno: 2 }, {}, 170016)
    expect([isDone, stored?.status]).toEqual([false, '0'])
    expect(overlay.content?.text).toBe('sale.no_changes_permission!')
  })

  test('names what its module asks for besides', async () => {
    await signIn('boss')
    const purchases = server.store.recordsOf(purchasesOfServer)
    const isDraft = (row: JsonMap) => row.approvestatus === '0' && row.status === '0'
    const record = purchases.all.find(isDraft) ?? {}
    // The listed row lacks `signdate`, yet the request has to name it. The app must therefore get
    // it from elsewhere before it deletes.
    const { signdate, ...listed } = record
    const listener = { onRowsChanged: vi.fn(), onRecordSaved: vi.fn() }
    const model = await getOrCreateModuleModel(purchase)
    const rows = await createBillRows(model, { query: async () => [], listener }, purchase)
    expect(await rows.removeRow(listed)).toBe(true)
    expect(lastRequest('purchase/save')?.body).toMatchObject({
      data: { edit_mode: 3, fields: { id: record.id, signdate } },
    })
  })

  test('is so also without an answer', async () => {
    server.disturb('sale/save', { loseAnswer: true })
    // The answer is lost but the contract lies in the trash, so the deletion counts as done.
    expect(await remove({})).toMatchObject({ isDone: true, stored: trashed })
    server.disturb('sale/save')
  })

  test('may be so as long as the server can’t be asked', async () => {
    // The delay leaves time to cut off `sale/get` after the save was sent. Cut off earlier, it
    // could stop the deletion before anything is sent.
    server.disturb('sale/save', { loseAnswer: true, delay: 100 })
    const before = server.requests.length
    const removing = remove({})
    const sent = () => server.requests.slice(before).map(({ path }) => path)
    await vi.waitFor(() => expect(sent()).toContain('sale/save'))
    server.disturb('sale/get', { status: 503 })
    // With neither an answer nor a look at the contract, the deletion must not be reported as
    // done. The user is told that it may be.
    expect((await removing).isDone).toBe(false)
    expect(overlay.content?.text).toContain('common.may_be_done')
    server.disturb('sale/get')
    server.disturb('sale/save')
  })
})
