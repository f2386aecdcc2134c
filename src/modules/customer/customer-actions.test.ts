/*
 * Tests the customer menu, the customer rows and the list page against a sample server, with the
 * dialogs, the user picker and the selection sheet replaced by mocks. The server's store, the
 * session and the recorded listener calls are shared by the tests, so what one of them changes is
 * still there for the next. A disturbed path keeps its altered answer until disturb is called with
 * the path alone.
 */
import { expect, it, vi } from 'vitest'
import { getOrCreateModuleModel } from '@/bills/model/module-model'
import type { JsonMap } from '@/core/json'
import { login, startSignedInSession } from '@/core/session'
import { openUserPicker } from '@/dict/users'
import { showConfirmDialog } from '@/ui/dialogs'
import { overlay } from '@/ui/overlay'
import { pages } from '@/ui/page-stack/pages'
import { openSelectionSheet } from '@/ui/sheets'
import { customer as customersOfServer } from '../../../sample-server/data/modules/customer.ts'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import { importantFields } from './important-fields'
import { CustomerActions, type CustomerPlace } from './customer-actions'
import { CustomerListPage } from './customer-list-page'
import { CustomerRows } from './customer-rows'
import customerModule from '.'

// Vitest hoists these mocks above the imports, so the code under test already gets the
// replacements. The dialog answers yes by default; the picker and the sheet return undefined until
// a test gives them a choice.
vi.mock('@/ui/dialogs', () => ({ showConfirmDialog: vi.fn(async () => 'yes') }))
vi.mock('@/dict/users', () => ({ openUserPicker: vi.fn() }))
vi.mock('@/ui/sheets', () => ({ openSelectionSheet: vi.fn() }))

const server = await connectSampleServer()
await startSignedInSession(await login('demo123', 'demo'))

/**
 * Holds the arguments of each onRowsChanged call: [[3], {}] is a change of customer 3 without new
 * values. Assertions take entries out with pop or splice, so that the later checks for an empty
 * list mean something.
 */
const told: unknown[] = []
const listener = {
  onRowsChanged: (...change: unknown[]) => void told.push(change),
  onRecordSaved: () => {},
}

const titlesOf = async (customer: JsonMap, place?: CustomerPlace) =>
  (await new CustomerActions(customer, listener, place).load()).map(({ title }) => title)

/** Chooses an entry of the customer's menu and says yes to its question. */
async function run(customer: JsonMap, title: string, place?: CustomerPlace) {
  const entries = await new CustomerActions(customer, listener, place).load()
  // Taken before the click, because the end is recognised by a higher count together with an
  // overlay that no longer blocks. Otherwise a message left by an earlier run would pass for the
  // result of this one.
  const before = overlay.count
  entries.find((entry) => entry.title === title)?.action?.()
  expect(showConfirmDialog).toHaveBeenCalled()
  await vi.waitFor(() => expect([overlay.count > before, overlay.blocks]).toEqual([true, false]))
}

const customer = { id: 3, custno: 'C3', status: '0', opcode: 'demo' }

// Customer 3 passes through one state after another: followed, given away with status '2',
// claimed, claimed by somebody else. Each step relies on what the one before left in the store, so
// their order matters.
it('marks a customer, gives him away and claims him back', async () => {
  await run(customer, 'customer.set_to_follow')
  // Following changes nothing in the row itself, so the very same values come back.
  expect(told.pop()).toEqual([[3], { rows: [customer] }])
  expect(await titlesOf(customer)).toContain('customer.unsubscribe')
  expect(await titlesOf({ ...customer, id: 4 })).toContain('customer.set_to_follow')

  await run(customer, 'customer.into_the_open_sea')
  expect(told.pop()).toEqual([[3], { rows: [{ ...customer, status: '2' }] }])
  const lost = { ...customer, status: '2' }
  expect(await titlesOf(lost, 'pool')).not.toContain('customer.unsubscribe')
  // Wherever else he shows, the user can go on following him, or begin to.
  const offered = await titlesOf(lost)
  expect(offered).toEqual(
    expect.arrayContaining(['customer.unsubscribe', 'customer.set_as_common']),
  )
  expect(offered).not.toContain('customer.transfer_clerk')

  await run(lost, 'customer.set_as_own_client')
  expect(told.pop()).toEqual([[3], {}])
  // Once more, since the answer got lost.
  await run(lost, 'customer.set_as_own_client')
  // The customer is already his, and a repeated claim must still end as a success.
  expect([overlay.content?.look, told.pop()]).toEqual(['success', [[3], {}]])
  // Somebody was faster.
  const customers = server.store.recordsOf(customersOfServer)
  customers.put({ ...customers.find(3), opcode: 'xuhan' })
  await run(lost, 'customer.set_as_own_client')
  expect(overlay.content?.text).toContain('已被其他人领取')
  // The row is to go, not to be refreshed, since the customer now belongs to xuhan.
  expect(told.pop()).toEqual([[3], { removed: true }])
  // Whoever has too many customers already leaves him where he is.
  customers.put({ ...customers.find(3), status: '2' })
  const refused = { failed: [{ log_info: '已达上限' }], succeed: [] }
  server.disturb('customer/claim', { body: JSON.stringify({ err_code: 0, result: refused }) })
  await run(lost, 'customer.set_as_own_client')
  // The reason given by the server becomes the message. No change is told, because the customer is
  // still free.
  expect([overlay.content?.text, told.length]).toEqual(['已达上限', 0])
  // So does who can't be asked about.
  server.disturb('customer/get', { status: 500, body: '{}' })
  // The claim is still answered with the refusal from above; now looking up the customer fails as
  // well.
  await run(lost, 'customer.set_as_own_client')
  server.disturb('customer/get')
  expect([overlay.content?.text, told.length]).toEqual(['已达上限', 0])
  // Servers differ in what they list.
  for (const [result, look] of [
    [null, 'error'],
    [{ succeed: [], failed: [] }, 'error'],
    [{ failed: [{ bill_id: 3 }] }, 'info'],
    [{ succeed: [3] }, 'success'],
  ]) {
    // Neither a missing result nor two empty lists say what happened, so both are errors. A failed
    // entry without a reason gives a mere notice, and the bare id 3 in succeed is enough for
    // success.
    server.disturb('customer/claim', { body: JSON.stringify({ err_code: 0, result }) })
    await run(lost, 'customer.set_as_own_client')
    const changes = look === 'success' ? [[[3], {}]] : []
    // Reading with splice(0) also empties the list, so a surplus call fails in its own round and
    // can't leak into the next.
    expect([overlay.content?.look, told.splice(0)]).toEqual([look, changes])
  }
  server.disturb('customer/claim')
})

it('decides on claims where they wait for it', async () => {
  // By opcode he is still demo's, while renlingopcode names xuhan, who wants him. Once the claim
  // is approved, opcode becomes xuhan and status goes back to '0'.
  const claim = { ...customer, id: 5, status: '3', renlingopcode: 'xuhan' }
  const customers = server.store.recordsOf(customersOfServer)
  customers.put({ ...customers.find(5), ...claim })
  // Without a place the decision is not offered, although the row is the same as the one that is
  // run with 'claims' below.
  expect(await titlesOf(claim)).not.toContain('customer.examination_passed')
  expect(await titlesOf(claim, 'pool')).not.toContain('customer.transfer_clerk')
  // Both a null list and an explicit refusal end in an error. Unlike a refused claim, each still
  // reports the row, without values, as the claim may have been decided elsewhere.
  for (const result of [{ succeed: null }, { succeed: [], failed: [{ log_info: '已审批' }] }]) {
    server.disturb('customer/review-claim', { body: JSON.stringify({ err_code: 0, result }) })
    await run(claim, 'customer.examination_passed', 'claims')
    expect([overlay.content?.look, told.splice(0)]).toEqual(['error', [[[5], {}]]])
  }
  server.disturb('customer/review-claim')
  await run(claim, 'customer.examination_passed', 'claims')
  expect(told.pop()).toEqual([[5], {}])
  expect(customers.find(5)).toMatchObject({ opcode: 'xuhan', status: '0' })
})

it('gives a customer to a colleague only after a question that names him', async () => {
  const colleague = { key: 'xuhan', text: '徐涵' }
  vi.mocked(openUserPicker).mockResolvedValue([colleague])
  // Reads the store anew on each call, so it sees what the server holds and not the row the menu
  // was built from.
  const ownerOf = () => server.store.recordsOf(customersOfServer).find(6)?.opcode
  const before = ownerOf()
  const entries = await new CustomerActions({ ...customer, id: 6 }, listener).load()
  const transfer = entries.find(({ title }) => title === 'customer.transfer_clerk')
  // Holds for one question only. The second click gets the default yes again, and only then may
  // the owner change.
  vi.mocked(showConfirmDialog).mockResolvedValueOnce('no')
  transfer?.action?.()
  // The action isn't awaited, so the test waits for the question before it looks at the owner.
  await vi.waitFor(() =>
    expect(showConfirmDialog).toHaveBeenLastCalledWith('customer.confirm_transfer'),
  )
  expect(ownerOf()).toBe(before)
  transfer?.action?.()
  await vi.waitFor(() => expect(ownerOf()).toBe('xuhan'))
})

it('gives nobody away who has gone to somebody else meanwhile', async () => {
  vi.mocked(openUserPicker).mockResolvedValue([{ key: 'linyue', text: '林悦' }])
  const customers = server.store.recordsOf(customersOfServer)
  const seen = { ...customer, id: 8 }
  // The store now says xuhan while the row in hand still says demo, like a list that was loaded
  // earlier.
  customers.put({ ...customers.find(8), status: '0', opcode: 'xuhan' })
  for (const title of ['customer.transfer_clerk', 'customer.into_the_open_sea']) {
    await run(seen, title)
    expect(overlay.content?.text).toBe('common.changed_meanwhile')
    // The id comes without values, since those of the row in hand are known to be outdated.
    expect(told.pop()).toEqual([[8], {}])
  }
  expect(customers.find(8)).toMatchObject({ status: '0', opcode: 'xuhan' })
})

it('lets nobody give away whom he may only look at, unless that can’t be asked', async () => {
  const seen = { ...customer, id: 9, opcode: 'boss' }
  const parting = ['customer.into_the_open_sea', 'customer.transfer_clerk']
  // The filter keeps the order of the menu, so comparing with the whole list also checks that
  // giving away to the pool comes before the transfer.
  const offered = async () => (await titlesOf(seen)).filter((title) => parting.includes(title))
  const answer = (allowed_edit: boolean) => ({
    body: JSON.stringify({ err_code: 0, result: { allowed_edit } }),
  })
  server.disturb('customer/allowed-edit', answer(false))
  expect(await offered()).toEqual([])
  // A failed request counts like a permission: only a clear false takes the two entries away.
  for (const other of [answer(true), { status: 500, body: '{}' }]) {
    server.disturb('customer/allowed-edit', other)
    expect(await offered()).toEqual(parting)
  }
  server.disturb('customer/allowed-edit')
})

it('shows that a customer is deleted where nobody approves any, and that he goes for good the next time', async () => {
  const model = await getOrCreateModuleModel(customerModule)
  const { approver } = model
  // The model is shared by all who ask for this module. Its approver is therefore put back before
  // the assertions, where a failure would skip the restoring.
  model.approver = 'nobody'
  const rows = new CustomerRows(model, { query: async () => [] })
  // Both rows have the same approvestatus, so the difference comes from status alone: '0' gives no
  // tag and the ordinary question, '1' the tag of a cancelled bill and the warning that deletion
  // is final.
  const shown = ['0', '1'].map((status) => {
    const row = { ...customer, status, approvestatus: '0' }
    const [deletion] = rows.rowActions(row)
    return [rows.buildStatusTags(row).map(({ caption }) => caption), deletion?.confirmText]
  })
  model.approver = approver
  expect(shown).toEqual([
    [[], 'common.delete_confirm'],
    [['common.bill_tag_cancel'], 'common.delete_for_good'],
  ])
})

it('shows whose a customer is when the answer to his transfer got lost', async () => {
  vi.mocked(openUserPicker).mockResolvedValue([{ key: 'xuhan', text: '徐涵' }])
  const model = await getOrCreateModuleModel(customerModule)
  const saved = vi.fn()
  const options = { query: async () => [], listener: { ...listener, onRecordSaved: saved } }
  const row = server.store.recordsOf(customersOfServer).find(7) ?? {}
  // Gets a copy, so that changes to the row's fields don't reach the store and pass for the
  // server's work.
  const entries = await new CustomerRows(model, options).buildRowMoreActions({ ...row })
  // The transfer takes place but its answer never arrives. That onRecordSaved still gets xuhan
  // shows that the new owner is found out in another way.
  server.disturb('customer/transfer', { loseAnswer: true })
  entries.find(({ title }) => title === 'customer.transfer_clerk')?.action?.()
  await vi.waitFor(() =>
    expect(saved).toHaveBeenCalledWith(7, expect.objectContaining({ opcode: 'xuhan' })),
  )
  server.disturb('customer/transfer')
})

it('tells contacts of one name apart by their addresses, where these may be seen, and names those last who have left', async () => {
  const result = ['ann@old.example', 'ann@a.example', 'ann@b.example', ''].map(
    (linkemail, index) => ({ linkid: index, linkname: 'Ann', linkemail, isbreak: !index }),
  )
  server.disturb('customer/contact', { body: JSON.stringify({ err_code: 0, result }) })
  const offered = async (row: JsonMap) => {
    const entries = await new CustomerActions(row, listener).load()
    entries.find(({ title }) => title === 'customer.send_email')?.action?.()
    await vi.waitFor(() => expect(openSelectionSheet).toHaveBeenCalled())
    const [options] = vi.mocked(openSelectionSheet).mock.lastCall ?? []
    // Clearing also wipes the recorded arguments, so they are read first. Without it, the wait in
    // the next call would be met at once by this sheet.
    vi.mocked(openSelectionSheet).mockClear()
    return options?.map(({ text }) => text)
  }
  expect(await offered(customer)).toEqual([
    'Ann <ann@a.example>',
    'Ann <ann@b.example>',
    'Ann',
    'Ann <ann@old.example> (customer.terminated)',
  ])
  // Has to be loaded before the masked customer is shown: the address then appears as ****** while
  // the name stays readable.
  await importantFields().load()
  const hidden = { ...customer, operpurview: '0100' }
  expect(await offered(hidden)).toContain('Ann <******> (customer.terminated)')
  // The mail must not show it either.
  pages.routes = { '/mail/compose': { page: vi.fn() } }
  // Opens no page, but records what the mail page would be given.
  const push = vi.spyOn(pages, 'push').mockResolvedValue(undefined)
  vi.mocked(openSelectionSheet).mockImplementationOnce(async ([first]) => first)
  await offered(hidden)
  await vi.waitFor(() => expect(push).toHaveBeenCalled())
  // The mail needs the real address in spite of the mask on the sheet, and secret repeats it as
  // the one to be kept from view.
  expect(push.mock.lastCall?.[1]).toMatchObject({ to: 'ann@a.example', secret: 'ann@a.example' })
  server.disturb('customer/contact')
})

it('shows as many followed customers as the server does once one has gone to the public pool', async () => {
  const followed = { ...customer, id: 10 }
  const customers = server.store.recordsOf(customersOfServer)
  customers.put({ ...customers.find(10), ...followed })
  await run(followed, 'customer.set_to_follow')
  const page = new CustomerListPage(customerModule)
  await page.start()
  page.kind = 'follow'
  await page.reload()
  // Without this check his absence at the end would prove nothing.
  expect(page.rows.has(10)).toBe(true)
  // The store is changed before the list is told, so that a list that asks the server again finds
  // him in the pool.
  customers.put({ ...customers.find(10), status: '2' })
  page.rows.onRowsChanged([10], { rows: [{ ...followed, status: '2' }] })
  await vi.waitFor(() => expect(page.rows.has(10)).toBe(false))
})

// Customer 3 was followed in the first test, yet following is offered again: while the request for
// the marks is held, the menu must appear without waiting for it.
it('offers what can be done with a customer before the server tells how he is marked', async () => {
  // Marks fetched in the old session could otherwise answer in place of the held request.
  await startSignedInSession(await login('demo123', 'demo'))
  const release = server.hold('customer/get-common')
  expect(await titlesOf(customer)).toContain('customer.set_to_follow')
  // Lets the held request finish, so it doesn't stay open after the test.
  release()
})
