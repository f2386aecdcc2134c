/*
 * Changes stored mails of the sample server, or the rows themselves, between two page loads or
 * while a row is open, and checks what MailRows and MailListPage still show afterwards. The tests
 * share one store and run in order: what the first one marks as read stays so, and later counts go
 * by the read flag. Where a row is opened, pages.push is mocked and makes the change itself.
 */
import { expect, it, vi } from 'vitest'
import { pause } from '@/core/pause'
import { login, setCurrentSession } from '@/core/session'
import { pages } from '@/ui/page-stack/pages'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import { users, type User } from '../../../sample-server/data/users.ts'
import { boxIds } from '../record/mail-record'
import { MailListPage } from './mail-list-page'
import { MailRows } from './mail-rows'

const server = await connectSampleServer()
setCurrentSession(await login('demo123', 'demo'))
const mails = await server.store.mail.mailsOf(users.find(({ code }) => code === 'demo') as User)
// Unread, unpinned and in group 0, each of them fits the query below, so the expected numbers can
// be taken from `mails`.
for (const mail of mails) Object.assign(mail, { group_id: 0, read: '0', sort_id: 0 })

const data = { group_id: 0, un_read: true, un_reply: false, attached: false }
const newList = () =>
  new MailRows(() => ({ path: 'mail/batch-get', data }), new AbortController().signal).list

it('no unread mail is missing below those that have been read meanwhile', async () => {
  const list = newList()
  await list.loadMore()
  for (const row of list.rows.slice(0, 5)) {
    // The row needs the mark as well as the stored mail, for findLeft judges by the rows which
    // ones no longer fit un_read.
    row.read = true
    Object.assign(server.store.mail.findAny(row.id ?? 0) ?? {}, { read: '1' })
  }
  while (!list.allLoaded) await list.loadMore()
  // The five that were read stay listed, so the full number is expected, not five fewer.
  expect(list.rows).toHaveLength(mails.length)
})

it.each([40, 50, 270])(
  'no mail is missing below %i that others have taken away meanwhile',
  async (count) => {
    const list = newList()
    await list.loadMore()
    const unread = mails.filter(({ read }) => read === '0')
    const taken = unread.slice(0, count)
    for (const mail of taken) mail.group_id = boxIds.deleted
    while (!list.allLoaded) await list.loadMore()
    for (const mail of taken) mail.group_id = 0
    const left = unread.slice(count).map(({ id }) => id)
    // Taken mails of the first page may still be listed, since findLeft looks at read, replied and
    // pinned but not at the group.
    expect(list.rows.map(({ id }) => id)).toEqual(expect.arrayContaining(left))
    expect(list.pageCounts.row_count).toBe(left.length)
  },
)

it('an old mail that is pinned does not tell how far down the list has got', async () => {
  const oldest = mails.toSorted((one, other) => one.id - other.id)[0]
  Object.assign(oldest ?? {}, { sort_id: -1, read: '0' })
  const list = newList()
  await list.loadMore()
  const [pinned, ...others] = list.rows.map(({ id }) => id ?? 0)
  expect(pinned).toBe(oldest?.id)
  // Here it keeps its place when it is pinned no more, but not on the server.
  for (const mail of [oldest, list.rows[0]]) Object.assign(mail ?? {}, { sort_id: 0 })
  await list.loadMore()
  // Rows that came pinned are left out of the place: with 3 pinned above 90 and 80, last_id is 80,
  // not 3.
  expect(server.requests.at(-1)?.body).toMatchObject({ last_id: Math.min(...others) })
  while (!list.allLoaded) await list.loadMore()
  expect(list.rows).toHaveLength(mails.filter(({ read }) => read === '0').length)
})

it.each([
  ['boss', true],
  ['demo', false],
])('a mail that %s had to approve stays when it is approved no more: %s', async (code, stays) => {
  const list = newList()
  await list.loadMore()
  const row = list.rows[0]
  if (!row) throw new Error('no mail')
  Object.assign(row, { approve_status: '1', approve_op_code: code })
  // It answers undefined and leaves the group alone, so only the lost approval can make
  // openMailFromList tell "gone"; the user is demo, not boss.
  vi.spyOn(pages, 'push').mockImplementation(async () => void (row.approve_status = '0'))
  await list.openRow(row)
  expect(list.rows.includes(row)).toBe(stays)
})

it('what is done in one list shows in the one below it, too', async () => {
  const [below, above] = [newList(), newList()]
  for (const list of [below, above]) await list.loadMore()
  const [noted, deleted, returned] = above.rows
  if (!noted || !deleted || !returned) throw new Error('too few mails')
  // One way each: the answer true, another group, and a mere edit. The first two are told as
  // "gone", the last as "edited".
  vi.spyOn(pages, 'push').mockImplementation(async (_, mail) => {
    if (mail === deleted) return true
    if (mail === returned) returned.group_id = boxIds.drafts
    return void (noted.note_content = 'urgent')
  })
  for (const mail of [noted, deleted, returned]) await above.openRow(mail)
  for (const list of [below, above]) {
    expect(list.rows[0]?.note_content).toBe('urgent')
    for (const mail of [deleted, returned]) {
      // The key is the id, so a mail of one list also finds the separate record in the other.
      expect(list.findRow(list.rowKey(mail))).toBeUndefined()
    }
  }
})

it.each([
  ['has been sent', { in_out: '1', sent: '1', group_id: boxIds.sent }],
  ['a colleague has got', { op_code: 'xuhan' }],
])('what %s meanwhile leaves the list, and no second try deletes it', async (_, change) => {
  const list = newList()
  await list.loadMore()
  const [row] = list.rows
  const stored = server.store.mail.findAny(row?.id ?? 0)
  if (!row || !stored) throw new Error('no mail')
  // The row still shows an unsent outgoing mail while the stored one has moved on.
  Object.assign(row, { in_out: '1', sent: '0' })
  Object.assign(stored, change)
  // Deleting comes first in rowActions, with or without an approval pending.
  await list.options.rowActions?.(row)[0]?.action?.()
  expect(stored).toMatchObject(change)
  expect(list.rows.includes(row)).toBe(false)
})

it('an account stays chosen when an older answer tells of them once more', async () => {
  const page = new MailListPage()
  const release = server.hold('mail/get-pop3')
  await page.start()
  server.disturb('mail/get-pop3')
  // Who opens the boxes doesn't wait for it.
  await page.prepareBoxes()
  // Entry 0 stands for all accounts, so this is the first real one.
  const account = page.accounts.menu.options[1]
  if (!account) throw new Error('no account')
  await page.accounts.menu.choose(account)
  release()
  // The late answer must change nothing, so there is no sign to wait for; loadAccounts drops it
  // because the menu has been replaced.
  await pause(200)
  expect(page.accounts.value).toBe(account.value)
})

it('a page keeps the accounts of whom it shows, whoever another page shows', async () => {
  const page = new MailListPage()
  page.people.choose(['linyue'])
  await page.applyFilter(page.people)
  const other = new MailListPage()
  await other.start()
  // start() doesn't wait for the accounts, so they may come later.
  await vi.waitUntil(() => other.receiveAccounts.length)
  const shown = [page, other].map(({ receiveAccounts: [first] }) => first?.email_addr)
  expect(shown).toEqual(['linyue@example.com', 'demo@example.com'])
})
