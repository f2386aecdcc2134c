/*
 * Drives the sharing page against a sample server and checks what is stored and what colleagues
 * may then do. The pickers are mocked and `pages.push` is stubbed, so no other page opens. The
 * tests share one customer and depend on their order: the group '1' saved by the second and
 * 'fangzhi' saved by the third are still there when the fourth begins.
 */
import { expect, test, vi } from 'vitest'
import { currentSession, login, startSignedInSession } from '@/core/session'
import { openUserPicker } from '@/dict/users'
import { overlay } from '@/ui/overlay'
import { pages } from '@/ui/page-stack/pages'
import { openSelectionSheet } from '@/ui/sheets'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import { CustomerSharePage } from './customer-share-page'
import { CustomerShareRouteArgs } from './route-args'
import { addModules } from './share-member'

vi.mock('@/dict/users', () => ({ openUserPicker: vi.fn() }))
vi.mock('@/ui/sheets', () => ({ openSelectionSheet: vi.fn() }))
vi.spyOn(pages, 'push').mockResolvedValue(undefined)

const server = await connectSampleServer()
const signIn = async (name: string) => startSignedInSession(await login('demo123', name))
await signIn('demo')

// Looked after by one salesperson, and by nobody else below the manager.
const [{ id: customerId } = { id: 0 }] = server.store
  .recordsOf((await import('../../../sample-server/data/modules/customer.ts')).customer)
  .all.filter(({ opcode, status }) => opcode === 'jiangnan' && status === '0')
const id = Number(customerId)

/**
 * Checks `loadError` at once, so that a failed load isn't taken for a customer shared with nobody.
 */
async function open() {
  const leave = vi.fn()
  const page = new CustomerSharePage(new CustomerShareRouteArgs(id, 'X', vi.fn()), leave)
  await page.start()
  expect(page.loadError).toBe('')
  return { page, leave }
}

const first = ({ shownMembers: [member] }: CustomerSharePage) => {
  if (!member) throw new Error('shared with nobody')
  return member
}

async function chooseUser(page: CustomerSharePage, code: string) {
  // Answers just the next call of the picker, so each choice has to set it anew.
  vi.mocked(openUserPicker).mockResolvedValueOnce([{ key: code, text: code }])
  await page.addShareUsers()
}

/** What a colleague can do with the customer. */
async function rightsOf(name: string) {
  await signIn(name)
  const data = { bill_id: id }
  // A refused request counts as seeing nothing, and the edit right is then not asked for.
  const seen = await currentSession()
    .loadData('customer/get', { data })
    .catch(() => undefined)
  const answer = seen && (await currentSession().loadData('customer/allowed-edit', { data }))
  // Pages take the current session when they are made, so the next one opened must find 'demo'
  // signed in again.
  await signIn('demo')
  return seen ? (answer?.allowed_edit ? 'changes' : 'sees') : 'nothing'
}

test('a colleague sees and changes what was granted, until it is taken back', async () => {
  expect(await rightsOf('xuhan')).toBe('nothing')
  const { page, leave } = await open()
  await chooseUser(page, 'xuhan')
  // The second choice is skipped by `addMembers`, as a kept entry with the same key is already
  // there.
  await chooseUser(page, 'xuhan')
  expect(page.shownMembers).toHaveLength(1)
  await page.saveCustomerShares()
  expect(leave).toHaveBeenCalledOnce()
  expect(await rightsOf('xuhan')).toBe('sees')

  // A fresh page reads from the server, which shows that the right was stored and not just held in
  // memory.
  const second = (await open()).page
  second.toggleShareEditRight(first(second))
  await second.saveCustomerShares()
  expect(await rightsOf('xuhan')).toBe('changes')

  const third = (await open()).page
  third.deleteShareMember(first(third))
  expect(third.shownMembers).toEqual([])
  await third.saveCustomerShares()
  expect(await rightsOf('xuhan')).toBe('nothing')
})

test('a group can be limited to some modules, which the same save sends', async () => {
  const { page } = await open()
  const group = { key: '1', text: '业务部全体' }
  vi.mocked(openSelectionSheet).mockResolvedValueOnce([group] as never)
  await page.addShareUserGroups()
  const member = first(page)
  await page.toggleShareModuleRestriction(member)
  expect(pages.push).toHaveBeenLastCalledWith('/customer/share/modules', member)
  // The stubbed `push` opens no module page, so the module is added directly. The member stays
  // marked as added, and one entry carries both.
  addModules(member, [{ key: '1700', text: 'Sales' }])
  await page.saveCustomerShares()

  const again = (await open()).page
  const stored = first(again)
  expect(stored).toMatchObject({ key: '1', moduleisnotall: true, modules: [{ key: '1700' }] })
  // A group that is there is not offered again.
  vi.mocked(openSelectionSheet).mockResolvedValueOnce(undefined)
  await again.addShareUserGroups()
  expect(vi.mocked(openSelectionSheet).mock.lastCall?.[0].map(({ key }) => key)).toEqual(['2'])

  await again.toggleShareModuleRestriction(stored)
  await again.saveCustomerShares()
  // Lifting the limit changes the member (2) and removes its module (3), both in one entry.
  expect(server.requests.findLast(({ path }) => path === 'customer/share')?.body).toMatchObject({
    data: [{ edit_mode: 2, fields: { moduleisnotall: '0' }, detail: [{ edit_mode: 3 }] }],
  })
  expect(first((await open()).page).modules).toEqual([])
})

test('a save whose answer was lost is not done twice', async () => {
  const { page, leave } = await open()
  const before = page.shownMembers.length
  await chooseUser(page, 'fangzhi')
  // The server takes the save but its answer is lost; the second call, without options, ends the
  // disturbance.
  server.disturb('customer/share', { loseAnswer: true })
  await page.saveCustomerShares()
  server.disturb('customer/share')
  expect([leave.mock.calls.length, page.isModified]).toEqual([0, true])
  expect(overlay.content?.text).toContain('common.save_failed')

  // Meanwhile the user has thought of something else.
  for (const _time of ['once', 'twice']) {
    // The lost entry has id -1, and the two rounds leave -1 and -2 removed and -3 added. The next
    // save finds 'fangzhi' stored under an id of the server's own, matches it by key with the last
    // of the three, and sends a change instead of another addition.
    const added = page.shownMembers.at(-1)
    if (added) page.deleteShareMember(added)
    await chooseUser(page, 'fangzhi')
  }
  const again = page.shownMembers.at(-1)
  if (again) page.toggleShareEditRight(again)
  await page.saveCustomerShares()
  expect(leave).toHaveBeenCalledOnce()
  const stored = (await open()).page.shownMembers
  expect(stored).toHaveLength(before + 1)
  expect(stored.at(-1)).toMatchObject({ key: 'fangzhi', editctinfo: true })
})

test('two who share the same customer leave each other what they have changed', async () => {
  const memberOf = (page: CustomerSharePage, code: string) => {
    const found = page.shownMembers.filter(({ key }) => key === code)
    // Exactly one entry also proves that merging has left no duplicate.
    expect(found).toHaveLength(1)
    return found[0] ?? first(page)
  }
  const { page: early } = await open()
  early.toggleShareEditRight(memberOf(early, '1'))
  await chooseUser(early, 'xuhan')
  await early.saveCustomerShares()

  // Both pages load the same state before either saves, so `mine` is out of date once `other` has
  // saved.
  const { page: mine } = await open()
  const { page: other } = await open()
  other.toggleShareEditRight(memberOf(other, '1'))
  await chooseUser(other, 'linyue')
  other.deleteShareMember(memberOf(other, 'fangzhi'))
  await other.saveCustomerShares()

  await mine.toggleShareModuleRestriction(memberOf(mine, '1'))
  await chooseUser(mine, 'linyue')
  mine.toggleShareEditRight(memberOf(mine, 'linyue'))
  await mine.saveCustomerShares()
  const { page: now } = await open()
  // `mine` was loaded with the edit right on, but the user chose only `moduleisnotall` there. Just
  // that is carried over, and the right taken back by `other` stays off.
  expect(memberOf(now, '1')).toMatchObject({ moduleisnotall: true, editctinfo: false })
  // Both added 'linyue'. The entry of `mine` is matched by key with the stored one and becomes a
  // change that grants the edit right.
  expect(memberOf(now, 'linyue').editctinfo).toBe(true)
  expect(now.shownMembers.map(({ key }) => key)).toEqual(['1', 'xuhan', 'linyue'])

  // Whom the user takes out goes, also if somebody has shared with him anew.
  const { page: third } = await open()
  // One save sends both the removal of the old entry and a new one, so 'linyue' is stored under
  // another id than `third` has loaded.
  now.deleteShareMember(memberOf(now, 'linyue'))
  await chooseUser(now, 'linyue')
  await now.saveCustomerShares()
  // The id known to `third` is gone from the server, so the removal is matched by key. It counts
  // because its id is above 0, which means it was once stored.
  third.deleteShareMember(memberOf(third, 'linyue'))
  await third.saveCustomerShares()
  expect((await open()).page.shownMembers.map(({ key }) => key)).toEqual(['1', 'xuhan'])
  await chooseUser(now, 'linyue')
  await now.saveCustomerShares()

  // Whom somebody has taken out doesn't come back with a change, and nobody reads that it was saved.
  const { page: late, leave } = await open()
  now.deleteShareMember(memberOf(now, 'xuhan'))
  await now.saveCustomerShares()
  late.toggleShareEditRight(memberOf(late, 'xuhan'))
  await late.saveCustomerShares()
  expect([overlay.content?.text, leave.mock.calls.length]).toEqual(['common.changed_meanwhile', 0])
  // The failed save has still taken up the server's list, so 'xuhan' is gone from the page.
  expect(late.shownMembers.map(({ key }) => key)).toEqual(['1', 'linyue'])
})
