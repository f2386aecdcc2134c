/*
 * Checks `checkCustomerBeforeSave` against a sample server whose answers are replaced path by path
 * with `server.disturb`. The first test looks at the request that goes out, the table at how an
 * answer becomes a verdict and a message, and the last test at a question in between. Server and
 * session are shared, so the table and the last test end by calling `disturb` for `customer/check`
 * without an answer.
 */
import { expect, it, vi } from 'vitest'
import { login, startSignedInSession } from '@/core/session'
import { Bill } from '@/bills/model/bill'
import { getOrCreateModuleModel } from '@/bills/model/module-model'
import { showConfirmDialog } from '@/ui/dialogs'
import { overlay } from '@/ui/overlay'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import customer from './index'
import { checkCustomerBeforeSave } from './customer-check'

// Unless a test sets an answer, the mock gives undefined, which the check takes for a refusal.
vi.mock('@/ui/dialogs', () => ({ showConfirmDialog: vi.fn() }))

const server = await connectSampleServer()
await startSignedInSession(await login('demo123', 'demo'))

it('sends what the server compares, and nothing else', async () => {
  const result = [
    { id: 1, field_name: 'custname', kind: '0' },
    { id: 2, field_name: 'linkid', kind: '1' },
    { id: 3, field_name: 'linkname', kind: '1' },
    // Only a text counts as a kind.
    { id: 4, field_name: 'custno', kind: 0 },
  ]
  server.disturb('customer/check-field', { body: JSON.stringify({ err_code: 0, result }) })
  const bill = new Bill(await getOrCreateModuleModel(customer), 7)
  await bill.loadForEditing()
  const [row] = bill.blocks.find(({ name }) => name === 'contact')?.table.rows.values() ?? []
  row?.findFormField('linkname')?.enterText('Ann')
  // Read before the field changes, because the check must send the owner as loaded and not the one
  // just entered.
  const inCharge = bill.head?.data.opcode
  bill.head?.findFormField('opcode')?.setFormFieldValue('xuhan')
  expect(await checkCustomerBeforeSave(bill)).toBe(true)
  const request = server.requests.findLast(({ path }) => path === 'customer/check')
  const contact = {
    edit_mode: 2,
    columns: [
      { id: 2, value: row?.data.linkid ?? -1 },
      { id: 3, field_name: 'linkname', value: 'Ann' },
    ],
  }
  // `toMatchObject` ignores extra keys but compares the length of arrays, so the single column of
  // `cust` proves that `custno` with its numeric kind was dropped.
  expect(request?.body).toMatchObject({
    bill_id: 7,
    op_code: inCharge,
    confirm: { is_end: false, is_email_suf: false, result: false, call_point: 0 },
    cust: {
      edit_mode: 2,
      columns: [{ id: 1, field_name: 'custname', value: bill.head?.data.custname }],
    },
    contact: expect.arrayContaining([contact]),
  })
})

// Once `is_end` is true, `result` alone decides: false lets the save go on, true stops it. The
// last case carries a question too, which is no longer put.
it.each([
  [{ is_end: true, result: false, pop_info: 'Known as 12' }, true, 'success', 'Known as 12'],
  [{ is_end: true, result: true, pop_info: 'Known as 12' }, false, 'error', 'Known as 12'],
  [{ is_end: true, result: true }, false, 'error', 'common.save_failed'],
  [
    { is_end: true, result: true, confirm_info: 'All the same?' },
    false,
    'error',
    'common.save_failed',
  ],
])('takes %j for a verdict', async (result, isAllowed, look, text) => {
  server.disturb('customer/check', { body: JSON.stringify({ err_code: 0, result }) })
  const bill = new Bill(await getOrCreateModuleModel(customer), -1)
  await bill.loadForEditing()
  expect(await checkCustomerBeforeSave(bill)).toBe(isAllowed)
  expect(overlay.content).toMatchObject({ look, text })
  server.disturb('customer/check')
})

it('goes on where the server has asked, and does not say then that nothing was found', async () => {
  const answer = (result: object) =>
    server.disturb('customer/check', { body: JSON.stringify({ err_code: 0, result }) })
  const point = { is_email_suf: true, result: true, call_point: 2 }
  answer({ ...point, is_end: false, confirm_info: 'Known as 12. All the same?' })
  vi.mocked(showConfirmDialog).mockImplementationOnce(async () => {
    // The save goes on behind it: what comes from outside the app waits.
    expect(overlay.isBusy).toBe(true)
    // Set while the question is open, so that the second round comes to an end. Otherwise the
    // server would ask again, and the mock, set for one call, would answer undefined.
    answer({ is_end: true, result: false })
    return 'yes'
  })
  const bill = new Bill(await getOrCreateModuleModel(customer), -1)
  await bill.loadForEditing()
  expect(await checkCustomerBeforeSave(bill, {}, 'Nothing found')).toBe(true)
  const request = server.requests.findLast(({ path }) => path === 'customer/check')
  // The second request must repeat the point that the server named in its first answer.
  expect(request?.body).toMatchObject({ confirm: { ...point, is_end: false } })
  expect(overlay.content?.text).not.toBe('Nothing found')
  server.disturb('customer/check')
})
