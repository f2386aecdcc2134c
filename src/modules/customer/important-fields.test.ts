/*
 * Checks that what a list keeps back of a customer is masked elsewhere too: on his page, in the
 * answer to whether he has secrets, and among duplicates. Opening a row remembers its flags, and
 * the second of the four, as in '0100', hides the important fields. The tests share one server, so
 * an answer disturbed in one has to be restored in the next; each signs in anew.
 */
import { expect, test, vi } from 'vitest'
import { login, startSignedInSession } from '@/core/session'
import { createBillRows } from '@/bills/list/bill-rows'
import { getOrCreateModuleModel } from '@/bills/model/module-model'
import { pages } from '@/ui/page-stack/pages'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import customer from '.'
import duplicates from './duplicates'
import { importantFields } from './important-fields'

const server = await connectSampleServer()
// Opening a row is needed here only for what it remembers, not for the page.
vi.spyOn(pages, 'push').mockResolvedValue(undefined)

test('what a list hides of a customer stays hidden on his page, whatever his record says', async () => {
  await startSignedInSession(await login('demo123', 'demo'))
  const model = await getOrCreateModuleModel(customer)
  const rows = createBillRows(model, { query: async () => [] }, customer)
  // The record itself hides nothing, so a mask can come only from the remembered row.
  const shownOf = (id: number) => rows.rewriteText('0574', 'telno', { id, operpurview: '0000' })
  expect(shownOf(3)).toBe('0574')
  await rows.openListRow({ id: 3, operpurview: '0100' })
  expect([shownOf(3), shownOf(4)]).toEqual(['******', '0574'])
  // Nor does his log tell it.
  expect([3, 4].map((id) => customer.hasSecrets?.({ id }))).toEqual([true, false])
  // Neither answer has the table in it, and the field names known before must outlast both.
  for (const result of ['null', '{}']) {
    server.disturb('common/cache-data', { body: `{"err_code":0,"result":${result}}` })
    await importantFields().reload()
    expect(shownOf(3)).toBe('******')
  }
  // A later row of the same customer replaces the remembered one, so it can also lift the mask.
  await rows.openListRow({ id: 3, operpurview: '0000' })
  expect(shownOf(3)).toBe('0574')
})

test('whoever has claimed a customer sees on his page what the public pool had hidden', async () => {
  await startSignedInSession(await login('demo123', 'demo'))
  server.disturb('common/cache-data')
  const model = await getOrCreateModuleModel(customer)
  const rows = createBillRows(model, { query: async () => [] }, customer)
  const free = { id: 5, opcode: 'linyue', status: '2', operpurview: '0100' }
  const shownAs = (opcode: string) => {
    const record = { id: 5, opcode, status: '0', operpurview: '0000' }
    rows.onRecordLoaded(record)
    return rows.rewriteText('0574', 'telno', record)
  }
  await rows.openListRow(free)
  // The order matters: the record of xuhan leaves the remembered row alone, whereas that of demo,
  // the user, drops it for good.
  expect(['xuhan', 'demo'].map(shownAs)).toEqual(['******', '0574'])
  // What a list hides from him although he looks after the customer stays so.
  await rows.openListRow({ ...free, opcode: 'demo' })
  // The remembered row was already his own, so taking the customer on is no reason to forget it.
  expect(shownAs('demo')).toBe('******')
})

test('what is hidden of his contacts stays so where they are found as duplicates', async () => {
  await startSignedInSession(await login('demo123', 'demo'))
  server.disturb('common/cache-data')
  // The ids are crossed on purpose: contact 4 belongs to customer 3 and contact 3 to customer 4.
  // Going by the contact's id would mask the wrong address.
  const result = [
    { id: 3, linkid: 4, linkemail: 'a@example.com' },
    { id: 4, linkid: 3, linkemail: 'b@example.com' },
  ]
  server.disturb('customer/repeat-check', { body: JSON.stringify({ err_code: 0, result }) })
  const page = new duplicates.searchPage(duplicates)
  await page.start()
  importantFields().rememberRow({ id: 3, operpurview: '0100' })
  page.searchByText([{ field: page.box.fields?.[3], text: 'example' }])
  await vi.waitFor(() => expect(page.rows.list.rows).toHaveLength(2))
  const shown = page.rows.list.rows.map((row) =>
    page.rows.rewriteText(String(row.linkemail), 'linkemail', row),
  )
  expect(shown).toEqual(['******', 'b@example.com'])
})
