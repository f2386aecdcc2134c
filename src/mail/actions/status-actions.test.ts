/*
 * Runs blocking and deleting against the sample server and looks at what becomes of the stored
 * mail. There, stored is the server's own object, and changing it after the fetch plays a change
 * made elsewhere, while mail keeps what the user saw. The confirmation is answered with yes by a
 * spy on the panels.
 */
import { expect, it, vi } from 'vitest'
import { login, startSignedInSession } from '@/core/session'
import { panels } from '@/ui/dialogs/panels'
import { overlay } from '@/ui/overlay'
import { users } from '../../../sample-server/data/users.ts'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import { fetchMailById } from '../record/fetch-mail'
import { boxIds } from '../record/mail-record'
import { blockMail, confirmAndDeleteMail } from './status-actions'

const server = await connectSampleServer()
const session = await login('demo123', 'demo')
await startSignedInSession(session)

// A mail goes to the deleted ones first, whether its box has a positive or a negative number; one
// that is there already is destroyed.
it.each([
  ['a customer', 7, boxIds.deleted],
  ['the colleagues', -8, boxIds.deleted],
  ['the deleted ones', boxIds.deleted, boxIds.destroyed],
])(
  'deletes the mail of a blocked sender like any other, from the box of %s',
  async (_, from, to) => {
    vi.spyOn(panels, 'show').mockResolvedValue('yes')
    const user = users.find(({ code }) => code === 'demo')
    const [stored] = user ? await server.store.mail.mailsOf(user) : []
    if (!stored) throw new Error('no mail')
    // Set before the fetch, so that both sides agree on the box and nothing counts as changed.
    stored.group_id = from
    const mail = await fetchMailById(session, stored.id)
    if (!mail) throw new Error('no mail')
    await blockMail(mail, 'sender', () => {})
    expect(stored.group_id).toBe(to)
  },
)

it('leaves the mail of a blocked sender to a colleague who has got it meanwhile', async () => {
  vi.spyOn(panels, 'show').mockResolvedValue('yes')
  const user = users.find(({ code }) => code === 'demo')
  const stored = user && (await server.store.mail.mailsOf(user)).at(-1)
  const mail = stored && (await fetchMailById(session, stored.id))
  if (!mail) throw new Error('no mail')
  // Comes after the fetch, so mail still names the former owner and blockMail must notice the
  // difference by itself.
  stored.op_code = 'xuhan'
  await blockMail(mail, 'sender', () => {})
  expect(stored.group_id).toBe(mail.group_id)
})

// The last value is what the first try answers: true where the mail has left the user, false where
// it is still his but changed.
it.each([
  ['sent', { group_id: boxIds.sent, sent: '1' }, false],
  ['rewritten', { file_guid: 'other' }, false],
  ['given to a colleague', { op_code: 'xuhan' }, true],
])(
  'a mail that has been %s elsewhere is not deleted before the user has seen that',
  async (_, change, hasLeft) => {
    vi.spyOn(panels, 'show').mockResolvedValue('yes')
    const user = users.find(({ code }) => code === 'demo')
    const [stored] = user ? await server.store.mail.mailsOf(user) : []
    if (!stored) throw new Error('no mail')
    // Makes it an unsent draft, the kind of mail whose sending or rewriting elsewhere holds a
    // deletion back.
    Object.assign(stored, { in_out: '1', group_id: boxIds.drafts, sent: '0' })
    const mail = await fetchMailById(session, stored.id)
    if (!mail) throw new Error('no mail')
    Object.assign(stored, change)
    expect(await confirmAndDeleteMail(mail)).toBe(hasLeft)
    expect(overlay.content?.text).toBe('mail.changed_meanwhile')
    expect(stored).toMatchObject(change)
    // The first try has copied the server's values into mail, so now both sides agree and the same
    // call deletes.
    expect(await confirmAndDeleteMail(mail)).toBe(true)
    expect(stored.group_id).toBe(boxIds.deleted)
  },
)
