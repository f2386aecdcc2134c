/*
 * Plays the approval page against a sample server, signed in as one user, and checks what becomes
 * of bills when answers get lost, others interfere or the user cancels. Tests change the server's
 * records behind the page's back, disturb or hold single request paths, then approve and compare
 * the reported ends with the number of requests sent. The server and its records are shared by all
 * tests: `choose` makes contracts wait again, and `beforeEach` clears just three disturbed paths,
 * so a test that disturbs another path has to restore it itself.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { onAppEvent } from '@/core/events'
import type { JsonMap } from '@/core/json'
import { currentSession, login, startSignedInSession } from '@/core/session'
import { ApprovalsChanged } from '@/bills/actions/approval/approvals-changed'
import { ReviewModel } from '@/bills/model/review-model'
import { ApprovalListArgs } from '@/bills/registry/module-handlers'
import { overlay } from '@/ui/overlay'
import { waitingFor } from '../../sample-server/areas/approval.ts'
import { billModules } from '../../sample-server/data/modules/index.ts'
import { findUser } from '../../sample-server/bills/rights.ts'
import { formatDateTime } from '../../sample-server/texts.ts'
import { connectSampleServer } from '../../tests/unit/sample-server.ts'
import { ApprovalPage, type Outcome } from './approval-page'

/** The user says the same to all that is asked; what he is told of the outcome is kept. */
let told: readonly Outcome[] = []
// Vitest lifts this above the imports; that works because `told` is touched only once a panel is
// shown.
vi.mock('@/ui/dialogs/panels', () => ({
  panels: {
    show: async ({ props }: { props: { outcomes?: Outcome[] } }) => {
      // The sheet that asks for an opinion has no outcomes. The report has them, but a single bill
      // that is done gets a toast instead of a report, so `told` then keeps what it held before.
      if (props.outcomes) told = props.outcomes
      return { opinion: 'fine' }
    },
  },
}))

const server = await connectSampleServer()
await startSignedInSession(await login('demo123', 'demo'))

const moduleOf = (id: number) => {
  const module = billModules.find(({ moduleId }) => moduleId === id)
  if (!module) throw new Error(`no module ${id}`)
  return module
}
const contracts = server.store.recordsOf(moduleOf(1700))
/**
 * Kept before any test spies on `put`, so that a replacement can still store a record without
 * calling itself.
 */
const put = contracts.put.bind(contracts)
const pending = { status: '0', approvestatus: '1', execstatus: '0', opcode: 'xuhan' }

/** The manager's page with his contracts, of which the first few are chosen. */
async function choose(count: number) {
  // Earlier tests have decided some of these, so the last five are set back to waiting each time.
  for (const row of contracts.all.slice(-5)) contracts.put({ ...row, ...pending })
  const page = new ApprovalPage()
  await page.start()
  const list = page.lists.find(({ module }) => module.module_id === 1700)
  if (!list) throw new Error('no contracts')
  // A new list asks for its count by itself, but for no rows; without this there would be nothing
  // to choose.
  await list.entries.loadMore()
  const ids = list.entries.rows.slice(0, count).map(({ flag_id }) => flag_id)
  for (const id of ids) list.entries.selection.toggleRow(id)
  return { page, list, ids }
}

/**
 * Writes straight to the server's records, as if somebody else had done it: the page still shows
 * the old values.
 */
const change = (id: number | undefined, values: JsonMap) =>
  contracts.put({ ...contracts.find(id ?? 0), ...values })

/**
 * Adds to the end of the server's log, under the approval type that belongs to module 1700.
 */
function log(bill_id: number | undefined, [op_code, op_name]: [string, string], type: number) {
  server.store.approvalLog.push({
    id: server.store.approvalLog.length + 1,
    approval_type: 170001,
    bill_id: bill_id ?? 0,
    operation_type: type,
    operation_name: `operation ${type}`,
    operation_time: formatDateTime(Date.now()),
    op_code,
    op_name,
    note: '',
  })
}

/** The server does what it is told next, and then can't be reached any more. */
function breakOff() {
  server.disturb('review/exec', { loseAnswer: true })
  // The other paths fail from the moment the decision is stored, not earlier, so what the page
  // asks beforehand is still answered. The first `put` uses this up, so a test must not change a
  // contract between this call and the decision.
  vi.spyOn(contracts, 'put').mockImplementationOnce((row) => {
    for (const path of ['approval/get-data', 'approval/log']) server.disturb(path, unreachable)
    return put(row)
  })
}
const unreachable = { status: 503, body: '{}' }
const noAnswer = 'common.request_server_error\ncommon.may_be_done'

function reconnect() {
  // Without a second argument a disturbance is taken away.
  for (const path of ['review/exec', 'approval/get-data', 'approval/log']) server.disturb(path)
}

const ends = () => told.map(({ end, reason = '' }) => [end, reason])
/**
 * Requests are never cleared between tests, so a count means something only beside one taken
 * earlier.
 */
const countSent = (wanted = 'review/exec') =>
  server.requests.filter(({ path }) => path === wanted).length

beforeEach(() => {
  told = []
  reconnect()
})
// Gives `contracts.put` back its own behaviour; the mocked panels are no spies and stay as they
// are.
afterEach(() => vi.restoreAllMocks())

test('each of many bills has an end of its own, whatever others have done meanwhile', async () => {
  const { page, list, ids } = await choose(5)
  const [, takenBack, decided, deleted, ownElsewhere] = ids
  change(takenBack, { approvestatus: '0' })
  log(takenBack, ['xuhan', 'Hannah'], 6)
  // The amount differs from the listed one as well, yet the end expected below is a refusal that
  // names who decided, not a notice that the bill has changed.
  change(decided, { approvestatus: '2', execstatus: '1', contractmoney: 1 })
  log(decided, ['boss', 'Lan'], 4)
  log(decided, ['boss', 'Lan'], 3)
  change(deleted, { status: '1' })
  log(deleted, ['xuhan', 'Hannah'], 1)
  // Passed by the user himself elsewhere: that counts as done, not as a refusal.
  change(ownElsewhere, { approvestatus: '2', execstatus: '1' })
  log(ownElsewhere, ['demo', 'Jenny'], 4)

  await page.approve('aotPass', page.chosen)
  expect(ends()).toEqual([
    ['done', ''],
    ['refused', 'Hannah -- operation 6'],
    ['refused', 'Lan -- operation 4'],
    ['refused', expect.stringContaining(`${contracts.find(deleted ?? 0)?.contractno}`)],
    ['done', ''],
  ])
  // Refused bills leave the list along with the done ones, since they no longer wait for the user.
  expect(list.entries.rows.filter(({ flag_id }) => ids.includes(flag_id))).toEqual([])
  expect(page.chosen).toEqual([])
  const waiting = waitingFor(server.store, findUser('demo'), moduleOf(1700))
  expect(list.count).toBe(waiting.length)
})

test('a lost answer is looked up, and never sent again before', async () => {
  const { page, ids } = await choose(3)
  server.disturb('review/exec', { loseAnswer: true })
  await page.approve('aotPass', page.chosen.slice(0, 1))
  expect(contracts.find(ids[0] ?? 0)).toMatchObject({ approvestatus: '2' })
  expect(page.chosen).toHaveLength(2)

  // Now nothing can be looked up either: the rest isn't even sent.
  breakOff()
  let sent = countSent()
  await page.approve('aotPass', page.chosen)
  // The first was sent and its fate is unknown, which ends the loop in `send`. The second is added
  // as failed without a reason, so of two bills one request went out.
  expect(ends()).toEqual([
    ['failed', expect.stringContaining('common.may_be_done')],
    ['failed', ''],
  ])
  expect(countSent()).toBe(sent + 1)
  expect(page.chosen).toHaveLength(2)

  reconnect()
  // An approval leaves its traces in the bill.
  change(ids[1], { contractmoney: 1 })
  sent = countSent()
  await page.approve('aotPass', page.chosen)
  expect(ends()).toEqual([
    ['done', ''],
    ['done', ''],
  ])
  // Of the two, the first is found to have been passed already, in spite of its changed amount,
  // and isn't sent again; the second goes out for the first time.
  expect(countSent()).toBe(sent + 1)
  expect(page.chosen).toEqual([])
})

describe('where the next step of an approval is the same user’s', () => {
  beforeEach(() => {
    // Each stored contract is set back to waiting, so a bill that was just passed waits for the
    // same user again. The row itself is altered, so whoever handed it over sees that too.
    vi.spyOn(contracts, 'put').mockImplementation((row) => put(Object.assign(row, pending)))
  })

  test('a bill stays in his list, and no try passes more than one step', async () => {
    const { page, list, ids } = await choose(2)
    // Held on to, because a bill that is done is no longer chosen, though it stays in the list and
    // is passed again below.
    const [chosen] = page.chosen
    const { count } = list
    // He has passed an earlier step on another device.
    log(ids[0], ['demo', 'Jenny'], 4)
    await page.approve('aotPass', page.chosen.slice(0, 1))
    // One done bill brings a toast and no report, hence no ends. It hasn't left, so the count
    // stays the same, and of two chosen bills one remains.
    expect([ends(), list.count, page.chosen.length]).toEqual([[], count, 1])
    expect(list.entries.findRow(ids[0] ?? 0)).toBeDefined()

    server.disturb('review/exec', { loseAnswer: true })
    const sent = countSent()
    await page.approve('aotPass', chosen ? [chosen, ...page.chosen] : [])
    expect(ends()).toEqual([
      ['done', ''],
      ['done', ''],
    ])
    // Both answers were lost, but each bill was sent once and found to be done.
    expect([countSent(), page.chosen]).toEqual([sent + 2, []])

    // This one doesn't arrive.
    server.disturb('review/exec', { status: 503, body: '{}' })
    await page.approve('aotPass', chosen ? [chosen] : [])
    // The log already tells of an earlier step of his on this bill; it must not be taken for the
    // one that failed now.
    expect(ends()).toEqual([['failed', noAnswer]])
  })

  test('whoever opens the list anew takes no step again that was never answered', async () => {
    const { page, ids } = await choose(1)
    breakOff()
    await page.approve('aotPass', page.chosen)
    expect(ends().map(([end]) => end)).toEqual(['failed'])
    reconnect()
    // The new page knows nothing of the earlier try by itself, and `choose` has made the bill wait
    // again.
    const [again, sent] = [await choose(1), countSent()]
    await again.page.approve('aotPass', again.page.chosen)
    // Success is told without a further request: the lost step is recognised as done. The bill
    // stays listed, as its next step is the user's too.
    expect([overlay.content?.text, countSent()]).toEqual(['common.success', sent])
    expect(again.list.entries.findRow(ids[0] ?? 0)).toBeDefined()
  })

  test('who looks what has become of an earlier try takes nothing from the one under way', async () => {
    const { page, ids } = await choose(1)
    const step = { operation: 'aotPass', ids, opinion: '' } as const
    const look = () => new ReviewModel(170001).hasArrived(step, { isTold: false })
    const sent = countSent()
    let answer = () => {}
    const until = new Promise<void>((resolve) => (answer = resolve))
    // The request is received but gets its failure only when `answer` is called, which leaves time
    // to look while the try is under way.
    server.disturb('review/exec', { ...unreachable, until })
    const approval = page.approve('aotPass', page.chosen)
    await vi.waitFor(() => expect(countSent()).toBe(sent + 1))
    log(ids[0], ['demo', 'Jenny'], 4)
    expect(await look()).toBe(true)

    // Once more, at the same moment as the try itself.
    const tellLog = server.hold('approval/log')
    const asked = countSent('approval/log')
    const looking = look()
    await vi.waitFor(() => expect(countSent('approval/log')).toBe(asked + 1))
    // Released once the other look waits at the log, so that both ask for it at the same time and
    // get their answers together.
    answer()
    await vi.waitFor(() => expect(countSent('approval/log')).toBe(asked + 2))
    tellLog()
    await Promise.all([approval, looking])
    // The try has found its own trace although `look` saw the same one twice: looking doesn't use
    // it up.
    expect([ends(), overlay.content?.text]).toEqual([[], 'common.success'])
  })

  test.each([
    ['a log that tells nothing', { body: '{"err_code":0,"result":null}' }],
    ['a log that is refused', { body: '{"err_code":403,"err_msg":"No right","result":null}' }],
    ['a log that fails', { status: 500, body: '{}' }],
  ])('%s keeps nobody from trying again', async (_, answer) => {
    const { page } = await choose(1)
    const { chosen } = page
    server.disturb('approval/log', answer)
    server.disturb('review/exec', { status: 503, body: '{}' })
    await page.approve('aotPass', chosen)
    expect(ends()).toEqual([['failed', noAnswer]])
    server.disturb('review/exec')
    // The second try succeeds and shows no report, so the failure of the first would otherwise
    // still stand here.
    told = []
    const sent = countSent()
    await page.approve('aotPass', chosen)
    // Sent again, since a log that gives no answer proves nothing about the earlier try.
    expect([ends(), countSent()]).toEqual([[], sent + 1])
  })
})

test('who rejects a bill once more without an answer doesn’t reject what was mended since', async () => {
  const { page, ids } = await choose(2)
  const { chosen } = page
  const [first = 0, second = 0] = ids
  breakOff()
  await page.approve('aotReturnDraft', chosen.slice(0, 1))
  expect(ends().map(([end]) => end)).toEqual(['failed'])
  reconnect()
  expect(contracts.find(first)).toMatchObject({ approvestatus: '0' })

  for (const id of [first, second]) change(id, { ...pending, contractmoney: 4711 })
  const sent = countSent()
  await page.approve('aotReturnDraft', chosen)
  // The first was rejected by the lost request, so that try counts and the mended bill is left
  // alone. The second was never sent, and its amount is no longer the one listed.
  expect(ends()).toEqual([
    ['done', ''],
    ['failed', 'common.changed_meanwhile'],
  ])
  expect(countSent()).toBe(sent)
})

test('a bill that was submitted anew since the answer got lost is passed anew', async () => {
  const { page, ids } = await choose(1)
  const [id = 0] = ids
  breakOff()
  await page.approve('aotPass', page.chosen)
  reconnect()
  // Logged after the lost pass, this new submission keeps that pass from counting for the bill as
  // it is now.
  log(id, ['xuhan', 'Hannah'], 1)
  change(id, pending)
  await page.approve('aotPass', page.chosen)
  expect(contracts.find(id)).toMatchObject({ approvestatus: '2' })
})

test('what the server does not accept stays in the list, what it could not do stays chosen', async () => {
  const { page, list } = await choose(1)
  const [chosen] = page.chosen
  server.disturb('review/exec', { status: 503, body: '{}' })
  await page.approve('aotReturnDraft', page.chosen)
  expect(ends()).toEqual([['failed', noAnswer]])
  expect(page.chosen).toEqual([chosen])

  const body = JSON.stringify({ err_code: 403, err_msg: 'No right', result: null })
  server.disturb('review/exec', { body })
  await page.approve('aotReturnDraft', page.chosen)
  // The server has answered with an error of its own, so this is a refusal and no failure: the
  // bill is no longer chosen, but stays listed because it hasn't left.
  expect(ends()).toEqual([['refused', 'No right']])
  expect(page.chosen).toEqual([])
  expect(list.entries.rows[0]).toEqual(chosen?.entry)
})

test('a bill that has changed since it was listed is shown again, and passed only then', async () => {
  const { page, list, ids } = await choose(2)
  const [changed = 0] = ids
  change(changed, { contractmoney: 730181.16 })
  await page.approve('aotPass', page.chosen)
  expect(ends()).toEqual([
    ['failed', 'common.changed_meanwhile'],
    ['done', ''],
  ])
  expect(contracts.find(changed)).toMatchObject({ approvestatus: '1' })
  // The list has put a new row with the current values in place of the old one, and the choice
  // follows it. The next try compares with these values and goes through.
  expect(page.chosen).toEqual([{ list, entry: list.entries.findRow(changed) }])
  expect(page.chosen[0]?.entry).toMatchObject({ contractmoney: 730181.16 })

  await page.approve('aotPass', page.chosen)
  expect(contracts.find(changed)).toMatchObject({ approvestatus: '2' })
})

test('whoever has read or changed a bill on its own page decides on it at once', async () => {
  const { page, list, ids } = await choose(2)
  const [read = 0, saved = 0] = ids
  change(read, { contractmoney: 4712 })
  // A loaded record carries its id in a field of the module, while a saved one comes with its id
  // and perhaps just the changed values. Both update the listed row, so the check before sending
  // finds no difference.
  list.onRecordLoaded({ ...contracts.find(read) })
  change(saved, { contractmoney: 4713 })
  list.onRecordSaved(saved, { contractmoney: 4713 })
  await page.approve('aotPass', page.chosen)
  expect(ends().map(([end]) => end)).toEqual(['done', 'done'])
})

test('what a deputy has decided leaves the list with what the user decides himself', async () => {
  const { page, list, ids } = await choose(1)
  // `followChanges` refreshes a list only if all its rows are loaded, so they are fetched first.
  while (!list.entries.allLoaded) await list.entries.loadMore()
  const deputys = list.entries.rows.at(1)?.flag_id
  change(deputys, { approvestatus: '2', execstatus: '1' })
  await page.approve('aotPass', page.chosen)
  // Only the user's own bill is named. With six rows, his pass leaves five while the server counts
  // four; that difference makes the list refresh and drop the deputy's bill.
  await page.followChanges(new ApprovalsChanged(new Map([[170001, ids]])))
  expect(list.entries.findRow(deputys ?? 0)).toBeUndefined()
  expect(list.entries.rows).toHaveLength(list.count)
})

test('a decision that is cancelled before it was sent stays unsent', async () => {
  const { page, ids } = await choose(1)
  const answer = server.hold('sale/get')
  const [asked, sent] = [countSent('sale/get'), countSent()]
  const rejection = page.approve('aotReturnDraft', page.chosen)
  // The page is now reading the bill to compare it, so the cancel falls after the start of the job
  // but before anything is sent.
  await vi.waitFor(() => expect(countSent('sale/get')).toBe(asked + 1))
  overlay.content?.cancel?.()
  answer()
  await rejection
  expect([ends(), countSent()]).toEqual([[['failed', '']], sent])
  expect(contracts.find(ids[0] ?? 0)).toMatchObject(pending)
})

test('what is passed while the user already looks at other lists is told all the same', async () => {
  const { page, ids } = await choose(1)
  const hear = vi.fn()
  const release = onAppEvent(ApprovalsChanged, hear)
  const answer = server.hold('review/exec')
  const sent = countSent()
  const approval = page.approve('aotPass', page.chosen)
  await vi.waitFor(() => expect(countSent()).toBe(sent + 1))
  overlay.content?.cancel?.()
  expect(overlay.content?.text).toBe('common.may_be_done')
  // The cancelled job still waits for its last bill, so a second decision is turned away before
  // any sheet opens.
  await page.approve('aotPass', page.chosen)
  expect(overlay.content?.text).toBe('approval.still_sending')
  // This replaces the page's lists. The outcome still refers to the old list, from which the event
  // takes its approval type and ids.
  page.selectApprovalShowKind('approved')
  answer()
  await approval
  expect(hear).toHaveBeenCalledExactlyOnceWith(new ApprovalsChanged(new Map([[170001, ids]])))
  release()
})

test('nobody passes a bill as long as he may not have read it as it is now, but others in the meantime', async () => {
  // Otherwise the structure could come from what earlier tests have loaded, and the disturbance
  // would have no effect.
  currentSession().cache.clearExpiringCache()
  server.disturb('sale/structure', { status: 500, body: '{}' })
  const { page, list } = await choose(1)
  const hasBills = ({ module }: typeof list) =>
    waitingFor(server.store, findUser('demo'), moduleOf(module.module_id)).length > 0
  const other = page.lists.find((one) => one !== list && hasBills(one))
  await other?.entries.loadMore()
  const [readable] = other?.entries.rows ?? []
  other?.entries.selection.toggleRow(readable?.flag_id ?? 0)
  const sent = countSent()
  await page.approve('aotPass', page.chosen)
  // Sorted, because the order of the ends depends on the order of the modules.
  expect(
    ends()
      .map(([end]) => end)
      .toSorted(),
  ).toEqual(['done', 'failed'])
  expect([countSent(), page.chosen.length]).toEqual([sent + 1, 1])

  server.disturb('sale/structure')
  await page.approve('aotPass', page.chosen)
  // The structure is asked for again with the next decision, so the bill that had failed can now
  // be compared and sent.
  expect([countSent(), page.chosen]).toEqual([sent + 2, []])
})

test('how many bills of a module wait is asked again until it is known', async () => {
  server.disturb('approval/get-count', { status: 500, body: '{}' })
  const before = countSent('approval/get-count')
  const page = new ApprovalPage()
  await page.start()
  // One question for each list, all of which fail at first.
  const asked = before + page.lists.length
  await vi.waitFor(() => expect(countSent('approval/get-count')).toBe(asked))
  server.disturb('approval/get-count')
  const contractsToPass = page.lists.find(({ module }) => module.module_id === 1700)
  // The question is repeated after a delay, for which the usual second of waiting may be too
  // short.
  await vi.waitFor(() => expect(contractsToPass?.count).toBeGreaterThan(0), 3000)
  page.close()
})

test('behind its bills stands the module, whatever the to-do is called that leads to them', async () => {
  const page = new ApprovalPage(new ApprovalListArgs(1700, 170001, '待批合同'))
  await page.start()
  // The title is the caption of the to-do, whereas the module's name comes from the catalogue.
  expect([page.title, page.lists[0]?.module.name]).toEqual(['待批合同', 'module.sale'])
  page.close()
})

test('bills of which the server tells no fields of their own still show their numbers', async () => {
  // Without `data` an entry has nothing but the common fields, so the list falls back to the
  // common layout.
  const result = { data: [{ id: 7, title: 'SC-7', op_name: 'Hannah' }] }
  server.disturb('approval/get-data', { body: JSON.stringify({ err_code: 0, result }) })
  const { list } = await choose(0)
  expect(list.drawing.layout?.phone.map(({ field_name }) => field_name)).toContain('flag_title')
  server.disturb('approval/get-data')
  await list.entries.refresh()
  expect(list.drawing.layout?.phone.map(({ field_name }) => field_name)).toContain('contractno')
})
