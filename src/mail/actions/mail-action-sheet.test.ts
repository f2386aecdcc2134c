/*
 * Checks which entries the action sheet offers, by reading what it hands to the mocked grid
 * instead of drawing anything. The sessions come from the sample server, so ownership and rights
 * are those of its users. The first cases run as demo, the later ones sign in as somebody else.
 */
import { expect, it, vi } from 'vitest'
import { login, startSignedInSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import { showActionGrid } from '@/ui/menus/action-grid'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import { parseMailControlSet } from '../accounts/control-set'
import { boxIds, newMailRecord } from '../record/mail-record'
import { showMailActionSheet } from './mail-action-sheet'

// Vitest moves this above the imports, so the sheet gets the mock, too.
vi.mock('@/ui/menus/action-grid')

await connectSampleServer()
await startSignedInSession(await login('demo123', 'demo'))

const received = { in_out: '0', group_id: boxIds.inbox }
const draft = { in_out: '1', group_id: boxIds.drafts }

// The last row shows that can_edit_mail doesn't open a colleague's draft: it covers received mails
// in the inbox.
it.each([
  ['a received mail', received, { can_edit_mail: true }, true],
  ['a received mail', received, {}, false],
  ['a received mail', received, undefined, false],
  ["one's own draft", { ...draft, op_code: 'DEMO' }, undefined, true],
  ["a colleague's draft", { ...draft, op_code: 'xuhan' }, { can_edit_mail: true }, false],
])('whether %s can be edited: %o under the rules %o: %s', async (_, values, rules, expected) => {
  await showMailActionSheet(
    { ...newMailRecord(), ...values },
    { from: 'list', rules: rules && parseMailControlSet(rules), onListChanged() {} },
  )
  // Calls pile up over the cases, so the last one is the one to read.
  const titles = vi.mocked(showActionGrid).mock.lastCall?.[0].map(({ title }) => title)
  expect(titles?.includes(translateKey('public.edit'))).toBe(expected)
})

it.each([
  ['xuhan', ['mail.add_as_new_customer', 'mail.add_as_new_contact']],
  ['accountant', ['mail.add_as_new_contact']],
  ['buyer', []],
])('%s is offered only what he may do with customers: %j', async (user, expected) => {
  await startSignedInSession(await login('demo123', user))
  const context = { from: 'list', rules: undefined, onListChanged() {} } as const
  await showMailActionSheet({ ...newMailRecord(), ...received }, context)
  const titles = vi.mocked(showActionGrid).mock.lastCall?.[0].map(({ title }) => title) ?? []
  // Compares with bare keys, so it relies on translateKey giving those back here.
  expect(titles.filter((title) => title.startsWith('mail.add_as'))).toEqual(expected)
})
