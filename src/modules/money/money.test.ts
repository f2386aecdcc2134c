/*
 * Checks the modules for money received and for payments against a sample server: first the tags
 * and actions of records in a list, then the page on which payments are noted. Tests write records
 * straight into the server's store, open a page or a row on them and look at what the rules fill
 * in or what a save stores. The store, the session, the mocked dialog and the spy on the page
 * stack are shared, so each payment test sets the amounts and rows it relies on, and disturbed
 * paths stay so until they are reset.
 */
import { h } from 'vue'
import { renderToString } from 'vue/server-renderer'
import { beforeEach, expect, test, vi } from 'vitest'
import { isJsonMap, textOf, type JsonMap } from '@/core/json'
import { login, startSignedInSession } from '@/core/session'
import { loadLocalization } from '@/core/translations'
import type { ModuleDefinition } from '@/bills/definition'
import { BillEditPage } from '@/bills/edit/bill-edit-page'
import BillTotals from '@/bills/edit/BillTotals.vue'
import { RowEditRouteArgs } from '@/bills/edit/row-edit-args'
import { RowEditPage } from '@/bills/edit/row-edit-page'
import { createBillRows } from '@/bills/list/bill-rows'
import { getOrCreateModuleModel } from '@/bills/model/module-model'
import { BillEditRouteArgs } from '@/bills/model/route-args'
import { dictionaryCache } from '@/dict/dictionary-cache'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { showConfirmDialog } from '@/ui/dialogs'
import { overlay } from '@/ui/overlay'
import { pages } from '@/ui/page-stack/pages'
import { payIn as receiptsOfServer } from '../../../sample-server/data/modules/pay-in.ts'
import { payment as paymentsOfServer } from '../../../sample-server/data/modules/payment.ts'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import payIn from './pay-in'
import payment from './payment'

// Unless a test gives an answer, the dialog returns undefined. That isn't 'yes', so confirmAmount
// refuses the save.
vi.mock('@/ui/dialogs', () => ({ showConfirmDialog: vi.fn() }))
/**
 * No page is really opened; the spy only keeps the route and arguments, which choose hands back.
 */
const openPage = vi.spyOn(pages, 'push').mockResolvedValue(undefined)
// The void matters: mockClear returns the mock, and Vitest would call a function returned from
// beforeEach as clean-up.
beforeEach(() => void openPage.mockClear())

const server = await connectSampleServer()
await startSignedInSession(await login('demo123', 'boss'))

/**
 * The query stays empty because tests pass their records directly. A box number that the model
 * lacks leaves the box undefined.
 */
async function rowsOf(module: ModuleDefinition, box_value = 0) {
  const model = await getOrCreateModuleModel(module)
  const box = model.boxes.find((other) => other.box_value === box_value)
  return createBillRows(model, { query: async () => [], box: () => box }, module)
}

/** Chooses something in the menu of a record, and answers what it opens. */
async function choose(module: ModuleDefinition, record: JsonMap, title: string) {
  // If no entry has this title, nothing runs and the answer is the former call, or undefined when
  // there was none in this test.
  const entries = await (await rowsOf(module)).buildRowMoreActions(record)
  await entries.find((entry) => entry.title === title)?.action?.()
  return openPage.mock.lastCall
}

test.each([
  ['in the trash', { status: '1', slipstatus: '3' }, 0, 'cancel'],
  ['registered', { slipstatus: '1' }, 2, 'register'],
  ['registered by a server that does not say so', {}, 2, 'register'],
  ['in a box of those that are claimed', { slipstatus: '2' }, 7, 'not_all_claiming'],
  [
    'with its own number, whatever the box',
    { slipstatus: '2', ___boxvalue_field: 6 },
    2,
    'to_be_confirm',
  ],
  ['claimed without a number', { slipstatus: '2' }, 0, undefined],
  ['confirmed', { slipstatus: '3' }, 2, 'confirm'],
  ['finished', { slipstatus: '4' }, 2, 'finish'],
])('money received tells how far it is: %s', async (_, record, box, tag) => {
  // The record is spread last, so its own status replaces the '0'. Only slipstatus '2' looks at a
  // box number, and the one in the record goes before that of the list: 6 beats 2.
  const tags = (await rowsOf(payIn, box)).buildStatusTags({ status: '0', ...record })
  expect(tags.map(({ caption }) => caption)).toEqual(tag ? [`common.bill_tag_${tag}`] : [])
})

test('money received is deleted as long as nobody has claimed it, and can always get files', async () => {
  const rows = await rowsOf(payIn)
  const titles = (record: JsonMap) => rows.rowActions(record).map(({ title }) => title)
  // Deleting depends on slipstatus '1' and the other entry on status '0'; the four records cover
  // each combination of the two.
  expect(titles({ slipstatus: '1', status: '0' })).toEqual(['common.delete', 'common.operator'])
  expect(titles({ slipstatus: '1', status: '1' })).toEqual(['common.delete'])
  expect(titles({ slipstatus: '2', status: '0' })).toEqual(['common.operator'])
  expect(titles({ slipstatus: '3', status: '1' })).toEqual([])
  const record = { id: 1, slipstatus: '2', status: '0' }
  expect(await choose(payIn, record, 'sale.modify_attachments')).toMatchObject([
    '/payIn/edit/file',
    { billId: 1, options: { only: { parts: ['attachment'] } } },
  ])
})

test('what was paid is noted, and more than was requested only if the user insists', async () => {
  const payments = server.store.recordsOf(paymentsOfServer)
  const record = payments.all.findLast((row) => row.approvestatus === '2' && row.execstatus === '1')
  if (!record) throw new Error('no payment')
  // This row has no currency, which counts as that of the request, so its 0.1 is taken as it
  // stands.
  payments.putRows('paid_detail', record, [
    { id: 7, paymentreqid: record.id, recguid: 'paid', paydate: '2026-05-04', paymoney: 0.1 },
  ])
  // With plain numbers, 0.3 - 0.1 is slightly less than 0.2, so the proposal expected below also
  // shows that the rest is rounded properly.
  payments.put({ ...record, reqmoney: 0.3 })

  const [route, args] = (await choose(payment, record, 'payment.payment_details')) ?? []
  expect(route).toBe('/payment/real_detail')
  const leave = vi.fn()
  // The arguments come from the menu entry itself, so its limit to paid_detail is tested along
  // with the page.
  const page = new BillEditPage(payment, args as BillEditRouteArgs, leave)
  await page.start()
  expect(page.title).toBe('payment.payment_details')
  expect(page.blocks.map(({ name }) => name)).toEqual(['paid_detail'])

  // That is no total of what is paid.
  expect(await renderToString(h(BillTotals, { bill: page.bill }))).toContain('申请金额')

  const [part] = page.blocks
  if (!part) throw new Error('no part')
  // isAdded marks the row as not yet accepted: leaving its page before finishRow takes the row out
  // again.
  const add = async () => {
    const row = part.addRecord()
    if (!row) throw new Error('no row')
    const options = { isAdded: true }
    const rowPage = new RowEditPage(new RowEditRouteArgs(page.edited, part, row.recordId, options))
    await rowPage.start()
    return { row, rowPage }
  }
  // What is wrong in a copy leads to that row. The page has this one tab alone.
  const copy = part.addCopy({ paydate: '2026-05-04' })
  await page.save()
  expect(openPage.mock.lastCall).toMatchObject(['/row/edit', { rowId: copy?.recordId }])
  expect(page.tab).toBe(0)
  // Left in, the copy would stop the later saves too and spoil the counts of rows.
  if (copy) part.removeRecords(copy.recordId)

  // Who only looks at a proposal leaves nothing behind, however late its rate has come.
  server.disturb('common/change-rate', { delay: 50 })
  const seen = await add()
  await seen.row.settle()
  expect(seen.row.data.rmbratio).toBeGreaterThan(0)
  // The names of the banks come without a choice.
  const banks = () => dictionaryCache().getCachedDictionary('DictBankAcco')
  await vi.waitFor(() => expect(banks()?.isFull).toBe(true))
  await seen.rowPage.confirmLeave()
  // What remains is the payment of 0.1 stored at the start.
  expect(part.recordsOf()).toHaveLength(1)

  const { row, rowPage } = await add()
  // The order counts: finishRow accepts the row before confirmLeave runs, so this time the row
  // stays.
  expect([rowPage.finishRow(), await rowPage.confirmLeave()]).toEqual([true, true])
  expect(part.recordsOf()).toHaveLength(2)
  const valueOf = (name: string) => row.findFormField(name)?.value
  expect([valueOf('paymoney'), valueOf('opcode')]).toEqual([0.2, 'boss'])
  // preparePayment takes the currency from the request and sets it through the field, so that the
  // rule for the rate runs as well.
  expect(valueOf('moneykind')).toBe(textOf(record.moneykind))
  await vi.waitFor(() => expect(valueOf('rmbratio')).toBeGreaterThan(0))
  await pick(row, 'paybankid', '2')
  await vi.waitFor(() => expect(valueOf('payaccount')).toBe('5740 0000 2002'))
  await pick(row, 'moneykind', '2')
  await vi.waitFor(() => expect(valueOf('rmbratio')).toBeGreaterThan(1))
  row.findFormField('moneykind')?.applyDictionarySelection([])
  // The rule sets the rate to 1 before it waits for anything, so it can be read at once.
  expect(valueOf('rmbratio')).toBe(1)
  await pick(row, 'moneykind', '2')
  await vi.waitFor(() => expect(valueOf('rmbratio')).toBeGreaterThan(1))

  // Dollars count more than what was requested.
  row.findFormField('rmbratio')?.enterText('7')
  // The stored 0.1 and 0.1 at a rate of 7 make 0.8. That is 0.5 above the 0.3 requested, far more
  // than the 0.07 that centsOfOthers lets pass, so the save has to ask.
  row.findFormField('paymoney')?.enterText('0.1')
  // This answer serves one question only; a second one would get undefined.
  vi.mocked(showConfirmDialog).mockResolvedValueOnce('no')
  await page.save()
  // No texts are loaded yet, so the question consists of keys around the two amounts.
  expect(showConfirmDialog).toHaveBeenCalledExactlyOnceWith(
    'payment.actually_paid(0.8)payment.greater_than_application(0.3),payment.ok_to_savepublic.question_mark',
  )
  expect(leave).not.toHaveBeenCalled()

  // What was requested is paid without a question.
  await pick(row, 'moneykind', '1')
  // 0.1 and 0.2 must make exactly 0.3. Added as plain numbers they come out slightly higher, which
  // could raise the question again.
  row.findFormField('paymoney')?.enterText('0.2')
  await page.save()
  // The one call is the question refused before; this save added none.
  expect(showConfirmDialog).toHaveBeenCalledOnce()
  expect(leave).toHaveBeenCalledOnce()
  const body = server.requests.findLast(({ path }) => path === 'payment/save')?.body
  expect(isJsonMap(body) && body.data).toMatchObject({ edit_mode: -1 })
  const stored = payments.rowsOf('paid_detail', record)
  expect(stored.map(({ paymoney }) => paymoney)).toEqual([0.1, 0.2])
  // Nobody entered this name: bankNameOf adds it at the save, from the number of the chosen bank.
  expect(stored[1]?.paybankname).toBe('甬江银行')
})

test('what is still to be paid is proposed once it is known what other currencies are worth', async () => {
  // The 503 below only shows if no rates are left from the tests before, hence a new session.
  await startSignedInSession(await login('demo123', 'boss'))
  const payments = server.store.recordsOf(paymentsOfServer)
  const record = payments.all.findLast((row) => row.approvestatus === '2' && row.execstatus === '1')
  if (!record) throw new Error('no payment')
  payments.putRows('paid_detail', record, [
    { id: 8, paymentreqid: record.id, recguid: 'dollars', paymoney: 10, moneykind: '2' },
  ])
  payments.put({ ...record, reqmoney: 100, moneykind: '1' })
  const [, args] = (await choose(payment, record, 'payment.payment_details')) ?? []
  const page = new BillEditPage(payment, args as BillEditRouteArgs, vi.fn())
  await page.start()
  const [part] = page.blocks
  const row = part?.addRecord()
  if (!part || !row) throw new Error('no row')
  const rowPage = new RowEditPage(
    new RowEditRouteArgs(page.edited, part, row.recordId, { isAdded: true }),
  )
  // A payment in another currency is already there, so sumPaid needs the rates before a rest can
  // be proposed.
  server.disturb('common/change-rate', { status: 503 })
  await rowPage.start()
  expect(rowPage.loadState).toBe('failed')
  server.disturb('common/change-rate')
  // The same page is started again, so a failed load must leave the row fit for another attempt.
  await rowPage.start()
  expect(rowPage.loadState).toBe('ready')
  // Taken one to one, the 10 already paid would leave 90. Less than 50 means that each of them
  // counted for more than 5.
  expect(row.data.paymoney).toBeLessThan(50)
  page.close()
})

test('what is still to be paid goes by the rate of the request', async () => {
  const payments = server.store.recordsOf(paymentsOfServer)
  const record = payments.all.findLast((row) => row.approvestatus === '2' && row.execstatus === '1')
  if (!record) throw new Error('no payment')
  payments.put({ ...record, reqmoney: 1000, moneykind: '2', rmbrate: 7 })
  // At the rate of 7 in the request, these 3500 are worth 500, which leaves 500 of the 1000.
  payments.putRows('paid_detail', record, [
    { id: 9, paymentreqid: record.id, recguid: 'yuan', paymoney: 3500, moneykind: '1' },
  ])
  const only = { title: '', parts: ['paid_detail'] }
  const args = new BillEditRouteArgs(Number(record.id), undefined, { only })
  const page = new BillEditPage(payment, args, vi.fn())
  await page.start()
  const [part] = page.blocks
  const row = part?.addRecord()
  if (!part || !row) throw new Error('no row')
  await page.edited.prepareRow(part, row)
  expect(row.data.paymoney).toBe(500)

  // It stays what it is worth, until somebody writes another amount.
  for (const [currency, amount] of [
    ['1', 3500],
    ['2', 500],
  ] as const) {
    // One unit of currency 1 is worth 1/7 of the request's, so the rest of 500 becomes 3500; back
    // in currency 2 it is 500 again.
    await pick(row, 'moneykind', currency)
    await row.settle()
    expect(row.data.paymoney).toBe(amount)
  }
  // The bank has a rate of its own.
  await pick(row, 'moneykind', '3')
  await row.settle()
  // At 8 against 7, a unit is worth 8/7 of the request's, and 500 / (8/7) is 437.5.
  row.findFormField('rmbratio')?.enterText('8')
  await row.settle()
  expect(row.data.paymoney).toBe(437.5)
  // An amount that was typed is no longer a proposal, so the next change of currency leaves it
  // alone.
  row.findFormField('paymoney')?.enterText('70')
  await pick(row, 'moneykind', '1')
  await row.settle()
  expect(row.data.paymoney).toBe(70)
})

test('whoever pays the rest in another currency is not asked for the cents that are left over there', async () => {
  // beforeEach clears only the spy on the page stack, so questions of earlier tests would still
  // count here.
  vi.mocked(showConfirmDialog).mockClear()
  const payments = server.store.recordsOf(paymentsOfServer)
  const record = payments.all.findLast((row) => row.approvestatus === '2' && row.execstatus === '1')
  if (!record) throw new Error('no payment')
  payments.put({ ...record, reqmoney: 100, moneykind: '1', rmbrate: 1 })
  payments.putRows('paid_detail', record, [])
  const only = { title: '', parts: ['paid_detail'] }
  const leave = vi.fn()
  const page = new BillEditPage(
    payment,
    new BillEditRouteArgs(Number(record.id), undefined, { only }),
    leave,
  )
  await page.start()
  const [part] = page.blocks
  const row = part?.addRecord()
  if (!part || !row) throw new Error('no row')
  await page.edited.prepareRow(part, row)
  await pick(row, 'moneykind', '2')
  await row.settle()
  // With a unit worth about 7.165, the rest is 13.957 and is rounded up to 13.96. That counts as
  // roughly 100.02, and the excess of 0.02 stays below the 0.07 that one cent of the other
  // currency is worth.
  expect(row.data.paymoney).toBe(13.96)
  await page.save()
  expect(leave).toHaveBeenCalledOnce()
  expect(showConfirmDialog).not.toHaveBeenCalled()
})

test('a payment names its bank and the account there, also if they come late', async () => {
  await startSignedInSession(await login('demo123', 'boss'))
  const payments = server.store.recordsOf(paymentsOfServer)
  const record = payments.all.findLast((row) => row.approvestatus === '2' && row.execstatus === '1')
  if (!record) throw new Error('no payment')
  payments.putRows('paid_detail', record, [])
  const only = { title: '', parts: ['paid_detail'] }
  const page = new BillEditPage(
    payment,
    new BillEditRouteArgs(Number(record.id), undefined, { only }),
    vi.fn(),
  )
  await page.start()
  const [part] = page.blocks
  const row = part?.addRecord({ paymoney: 1, moneykind: '1' })
  if (!part || !row) throw new Error('no row')
  // The failure has to be in place before prepareRow, which asks for the banks.
  server.disturb('dictionary/get-full', { status: 503 })
  await page.edited.prepareRow(part, row)
  // The number is set without an entry from the dictionary, so the account can't be taken from a
  // choice.
  row.findFormField('paybankid')?.setFormFieldValue('1')
  await row.settle()
  expect(row.data.payaccount).toBeUndefined()
  server.disturb('dictionary/get-full')
  // The save catches up: checkPayments loads the banks since a row has a bank number, then name
  // and account can be filled in.
  await page.save()
  expect(payments.rowsOf('paid_detail', record)).toMatchObject([
    { paybankname: '甬江银行', payaccount: '5740 0000 1001' },
  ])
})

/**
 * Chooses as a user would, which the currency rule requires before it proposes an amount anew. An
 * unknown key changes nothing and raises no error.
 */
async function pick(row: RecordRowModel, name: string, key: string) {
  const field = row.findFormField(name)
  const dictionary = await dictionaryCache().loadDictionary(field?.dict_name ?? '')
  const item = dictionary?.items.find((entry) => entry.key === key)
  if (item) field?.applyDictionarySelection([item])
}

test('whoever deletes money that somebody claims meanwhile reads that it is being claimed', async () => {
  vi.stubGlobal('document', { documentElement: {} })
  // From here on keys are translated, so tests that compare keys have to run before this one.
  await loadLocalization({ languageCode: 'zh', countryCode: 'CN' })
  const receipts = server.store.recordsOf(receiptsOfServer)
  const record = receipts.all.find(({ id }) => Number(id) % 4 === 0)
  if (!record) throw new Error('no money')
  receipts.put({ ...record, status: '0', approvestatus: '1' })
  const rows = await rowsOf(payIn)
  // The row passed in still says '1', as a list loaded earlier would, so deleting is offered and
  // the refusal comes from the state of the stored record.
  expect(await rows.removeRow({ id: record.id, status: '0', slipstatus: '1' })).toBe(false)
  expect(overlay.content?.text).toContain('此记录的状态已变为：待认领')
})
