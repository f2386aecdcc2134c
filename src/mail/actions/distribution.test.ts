/*
 * Checks how giving away and filing a mail cope with a client that knows less than the server.
 * Each test fetches a mail, then lets the server's copy move on or an answer get lost, and runs
 * the action with the outdated one. The store is shared, so these changes outlast their test.
 */
import { expect, it, vi } from 'vitest'
import { login, startSignedInSession } from '@/core/session'
import { openUserPicker } from '@/dict/users'
import { overlay } from '@/ui/overlay'
import { users } from '../../../sample-server/data/users.ts'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import { fetchMailById } from '../record/fetch-mail'
import { boxIds } from '../record/mail-record'
import { distributeMailTo, mergeMail } from './distribution'

// The module has just this one export here; another one that the tested code came to need would
// have to be added.
vi.mock('@/dict/users', () => ({ openUserPicker: vi.fn() }))

const server = await connectSampleServer()
const session = await login('demo123', 'demo')
await startSignedInSession(session)

it.each([
  ['given to somebody else', distributeMailTo, { op_code: 'xuhan' }],
  ['thrown away', mergeMail, { group_id: boxIds.deleted }],
])('a mail that was %s meanwhile stays where it is', async (_, operate, change) => {
  // Somebody other than the 'xuhan' of the first case, so the last check can tell whose change has
  // won.
  vi.mocked(openUserPicker).mockResolvedValue([{ key: 'linyue', text: '林悦' }])
  const user = users.find(({ code }) => code === 'demo')
  const [stored] = user ? await server.store.mail.mailsOf(user) : []
  const seen = stored && (await fetchMailById(session, stored.id))
  if (!stored || !seen) throw new Error('no mail')
  // stored is the server's own object, while seen was fetched before and still shows the old
  // state.
  Object.assign(stored, change)
  const onListChanged = vi.fn()
  await operate(seen, onListChanged)
  expect(overlay.snackBar || overlay.content?.text).toBe('mail.changed_meanwhile')
  expect(onListChanged).not.toHaveBeenCalled()
  expect(stored).toMatchObject(change)
})

it('a mail that was filed elsewhere meanwhile stays with that customer', async () => {
  const user = users.find(({ code }) => code === 'demo')
  const stored =
    user && (await server.store.mail.mailsOf(user)).find(({ group_id }) => group_id === 0)
  const seen = stored && (await fetchMailById(session, stored.id))
  if (!stored || !seen) throw new Error('no mail')
  Object.assign(stored, { cust_id: 13, group_id: 13 })
  // The caller believes in customer 1, the server has 13; filing by the outdated copy would show
  // in the store.
  await mergeMail({ ...seen, cust_id: 1 }, vi.fn())
  expect(stored).toMatchObject({ cust_id: 13, group_id: 13 })
})

it.each([
  ['he still sees', {}, {}],
  ['he sees no more', { body: '{"err_code":404,"err_msg":"no such mail"}' }, {}],
  ['comes from a list without owners', {}, { op_code: null }],
])(
  'a mail that was given away without an answer, and that %s, leaves the list with the next try',
  async (_, answer, listed) => {
    vi.mocked(openUserPicker).mockResolvedValue([{ key: 'linyue', text: '林悦' }])
    const user = users.find(({ code }) => code === 'demo')
    const [stored] = user ? await server.store.mail.mailsOf(user) : []
    const mail = stored && (await fetchMailById(session, stored.id))
    if (!mail) throw new Error('no mail')
    // Changes the listed copy only: the server still knows the owner that the list leaves out.
    Object.assign(mail, listed)
    const onListChanged = vi.fn()
    server.disturb('mail/distribute', { loseAnswer: true })
    await distributeMailTo(mail, onListChanged)
    // Without an answer the client can't know that the mail is gone, so the list stays until the
    // second try finds out.
    expect(onListChanged).not.toHaveBeenCalled()
    server.disturb('mail/get', answer)
    await distributeMailTo(mail, onListChanged)
    expect(onListChanged).toHaveBeenCalledOnce()
    // The cases share one server, and a 404 left on 'mail/get' would reach the next one.
    for (const path of ['mail/distribute', 'mail/get']) server.disturb(path)
  },
)
