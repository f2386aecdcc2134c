/*
 * Runs the message centre, the details page, message links and the push service against one sample
 * server. The tests share its store and one signed-in session, so marks and deletions last from
 * one test to the next, and the sign-out has to come in the final one. Page pushes are replaced by
 * a spy and requests are recorded, so a test compares what was sent, what the list shows and what
 * the server has stored.
 */
import { afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { fireAppEvent } from '@/core/events'
import { currentSession, login, signOut, startSignedInSession } from '@/core/session'
import { overlay } from '@/ui/overlay'
import { pages } from '@/ui/page-stack/pages'
import type { OpenedNotification } from '@/platform/push'
import { connectSampleServer } from '../../tests/unit/sample-server.ts'
import { MessagePage } from './centre/message-page'
import { MessageDetailsPage, openMessageLink } from './details/message-details-page'
import { openPushExtras } from './push/push-payload'
import { PushService } from './push/push-service'
import { parseSystemMessage, toMessageKey } from './system-message'
import './module-handler'

const server = await connectSampleServer()
const openPage = vi.spyOn(pages, 'push').mockResolvedValue(undefined)
/**
 * What was sent to one path, in the order of sending; beforeEach empties the record, so counts
 * start at zero in each test.
 */
const bodies = (path: string) =>
  server.requests.filter((sent) => sent.path === path).map(({ body }) => body)

beforeAll(async () => {
  // With pages.push replaced, this loader isn't expected to run; it rejects in case it does.
  pages.routes = { '/sale/view': { page: () => Promise.reject(new Error('not shown')) } }
  await startSignedInSession(await login('demo123', 'demo'))
})
beforeEach(() => {
  openPage.mockClear()
  server.requests.splice(0)
})
afterEach(() => {
  // Also undone here because a test that fails halfway would otherwise leave the error in place
  // for the next one.
  server.disturb('message/read-status')
  overlay.hide()
})

// A known code survives the way there and back, as 6 does through "remind". The 3 becomes
// "unknown" and goes back as 0, so the original number is lost. For is_finished both 1 and "1"
// count, but true doesn't.
it.each([
  [{ message_type: 6, is_finished: '1' }, 'remind', 6, true],
  [{ message_type: 3, is_finished: 1 }, 'unknown', 0, true],
  [{ is_finished: true }, 'unknown', 0, false],
])('reads %o', (map, kind, code, is_finished) => {
  const message = parseSystemMessage(map)
  expect(message).toMatchObject({ message_type: kind, is_finished })
  expect(toMessageKey(message).message_type).toBe(code)
})

it('takes what comes with an announcement for files, whatever the server says of their kind', async () => {
  const result = { data: [{ id: 1, name: 'holidays.docx', url: '/file/download/1/a' }] }
  server.disturb('message/attachment', { body: JSON.stringify({ err_code: 0, result }) })
  // Type 5 has to be read as an announcement, or load would return before it asks for files.
  const page = new MessageDetailsPage(parseSystemMessage({ id: 1, message_type: 5 }))
  await page.start()
  server.disturb('message/attachment')
  expect(page.files.map(({ kind }) => kind)).toEqual(['file'])
})

describe('the message centre', () => {
  async function open(args = {}) {
    const page = new MessagePage(args)
    await page.start()
    const { list } = page.rows
    await list.loadMore()
    return { page, list }
  }

  it('goes on below the oldest message, marks what was opened and what was chosen', async () => {
    const { list } = await open()
    const [first, second] = list.rows
    if (!first || !second) throw new Error('no messages')
    // Taken before the next page is loaded, as it must equal the last_id which that request sends.
    const oldest = list.rows.at(-1)?.message_id
    const { row_count } = list.pageCounts
    await list.loadMore()
    // Here the server counts only what is left.
    expect(list.pageCounts.row_count).toBe(row_count)
    expect(bodies('message/recently').slice(0, 2)).toMatchObject([
      { page_index: 1, last_id: 0, op_code: 'demo', un_read: false },
      { page_index: 2, last_id: oldest },
    ])
    // An id that came twice would make the set smaller, so this shows that the two pages don't
    // overlap.
    expect(new Set(list.rows.map(({ id }) => id)).size).toBe(list.rows.length)

    await list.openRow(first)
    // The row is read from the list again because marking put a new object there, while `first`
    // still says unread. The second opening therefore sends no mark, and one request is expected
    // below.
    await list.openRow(list.rows[0] ?? first)
    expect(openPage).toHaveBeenCalledWith('/message/view', first)
    const key = toMessageKey(first)
    expect(bodies('message/read-status')).toEqual([{ messages: [{ ...key, is_read: true }] }])

    const markChosen = () => list.options.batchActions?.()[0]?.action?.()
    list.selection.enterMultiSelectMode()
    await markChosen()
    // Nothing is selected yet, so the action ends with a hint and the count stays at the one from
    // the opening.
    expect(bodies('message/read-status')).toHaveLength(1)
    list.selection.toggleRow(list.rowKey(second))
    server.disturb('message/read-status', { status: 500 })
    await markChosen()
    // The batch action doesn't hand back its promise, so awaiting markChosen doesn't wait for the
    // server.
    await vi.waitFor(() => expect(overlay.content?.look).toBe('error'))
    // After the failure the selection mode is still on and the row still unread, which lets the
    // same choice be sent again below.
    expect([list.selection.mode, list.rows[1]?.is_read]).toEqual([true, false])
    server.disturb('message/read-status')
    await markChosen()
    await vi.waitFor(() => expect(list.selection.mode).toBe(false))
    expect(list.rows[1]?.is_read).toBe(true)
    expect(server.store.messages.find('demo', second.id)?.isRead).toBe(true)

    // What a search has found lies above the list that shows it, too.
    const { list: above } = await open()
    // "Mark unread" is offered because the first message was opened above and is now read; for an
    // unread one this search would find nothing.
    const [unread, remove] = ['message.mark_unread', 'public.delete'].map((title) =>
      above.options.rowActions?.(above.rows[0] ?? first).find((action) => action.title === title),
    )
    await unread?.action?.()
    // The action ran on the second list. The first one follows through the event, here for the
    // mark and below for the deletion.
    await vi.waitFor(() => expect(list.rows[0]?.is_read).toBe(false))
    await remove?.action?.()
    await vi.waitFor(() => expect(list.findRow(list.rowKey(first))).toBeUndefined())
  })

  it('shows messages without ids of their own, and goes on below the oldest that has one', async () => {
    // The ids run from 900 down to 851, and the first entry is replaced by an empty one. The next
    // page must still ask below 851, the lowest that is there.
    const data = Array.from({ length: 50 }, (_, index) => ({ message_id: 900 - index }))
    const body = JSON.stringify({ err_code: 0, result: { data: [{}, ...data.slice(1)] } })
    server.disturb('message/recently', { body })
    const { list } = await open()
    expect(list.rows).toHaveLength(50)
    await list.loadMore()
    server.disturb('message/recently')
    expect(bodies('message/recently').at(-1)).toMatchObject({ last_id: 851 })
  })

  it('shows one module, and what is unread', async () => {
    const { page, list } = await open({ unread: true })
    expect(page.title).toBe('message.unread_messages')
    expect(list.rows.every(({ is_read }) => !is_read)).toBe(true)
    // chooseModule takes a place in the list of modules and not an id, hence the search for 1700.
    await page.chooseModule(page.modules.findIndex(({ id }) => id === 1700))
    expect(new Set(list.rows.map(({ message_type }) => message_type))).toEqual(
      new Set(['approval']),
    )
  })
})

it('leads from a message to the record that it means', async () => {
  // Three outcomes: 1700 opens its record, 9999 is not permitted and stays silent, and 0 is
  // permitted but has no handler, so a notice appears.
  const link = (module_id: number) => openMessageLink({ module_id, record_id: 7 })
  await link(1700)
  expect(openPage).toHaveBeenCalledWith('/sale/view', expect.objectContaining({ billId: 7 }))
  openPage.mockClear()
  // Not his module.
  await link(9999)
  expect(overlay.content).toBeUndefined()
  await link(0)
  expect(overlay.content?.text).toBe('message.the_function_is_not_open_yet, message.so_stay_tuned!')
  overlay.hide()
  expect(openPage).not.toHaveBeenCalled()
})

describe('a push message', () => {
  it('opens what it points to', async () => {
    // Asked of the store at this point, since an earlier test has deleted a message.
    const id = server.store.messages.messagesOf('demo')[0]?.id
    // Numbers may arrive as text, and the whole payload as JSON text.
    await openPushExtras(JSON.stringify({ module_id: '900', id: `${id}`, type: '0' }))
    expect(openPage).toHaveBeenLastCalledWith('/message/view', expect.objectContaining({ id }))
    await vi.waitFor(() =>
      expect(server.store.messages.find('demo', Number(id))?.isRead).toBe(true),
    )
    // The extras may also lie as JSON text under a single key. With type 1002 and no id, they lead
    // to the unread messages.
    await openPushExtras({ 'cn.jpush.android.EXTRA': '{"module_id": 900, "type": 1002}' })
    expect(openPage).toHaveBeenLastCalledWith('/message', { unread: true })
    openPage.mockClear()
    // Who taps it must not wonder why nothing happens.
    server.disturb('message/get', { status: 500 })
    await openPushExtras({ module_id: 900, id, type: 0 })
    expect(overlay.content?.look).toBe('error')
    server.disturb('message/get')
    await openPushExtras({ module_id: 900, id: 999_999, type: 0 })
    expect(overlay.content?.text).toBe('common.bill_not_exist')
    // Without a module_id nothing opens and nothing is thrown, whereas one that isn't a number is
    // rejected with the field's name. Broken JSON is rejected with a TypeError.
    await openPushExtras({ id: 4 })
    await openPushExtras({})
    await expect(openPushExtras({ module_id: 'abc' })).rejects.toThrow('module_id')
    await expect(openPushExtras('[')).rejects.toThrow(TypeError)
    // Covers every payload since the spy was cleared, from the failing server on.
    expect(openPage).not.toHaveBeenCalled()
  })

  it('reaches the phone from the sign-in to the sign-out', async () => {
    // Only these two are faked, so the three seconds below pass at once while promises and the
    // rest of the clock run as usual.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    const session = currentSession()
    const client = {
      setAuth: vi.fn(async () => {}),
      requestAuthority: vi.fn(async () => {}),
      setUp: vi.fn(async () => {}),
      getRegistrationId: async () => ({ id: 'r1' }),
      setTags: vi.fn(async () => {}),
      deleteTags: vi.fn(async () => {}),
      deleteAlias: vi.fn(async () => {}),
      setBadge: vi.fn(async () => {}),
      clearNotifications: vi.fn(async () => {}),
      getLaunchNotification: async () => ({}),
      addListener: vi.fn(async (_event: string, _listener: (n: OpenedNotification) => void) => ({
        remove: async () => {},
      })),
    }
    server.disturb('push/register', { status: 500 })
    await new PushService(session, client).startPushService()
    vi.advanceTimersByTime(3000)
    vi.useRealTimers()
    // The tag is the session's guid in lower case without hyphens: "AB-1C" would become "ab1c".
    const tags = [session.guid.toLowerCase().replaceAll('-', '')]
    await vi.waitFor(() => expect(client.setTags).toHaveBeenCalledWith({ tags }))
    // What the server has not heard, it is told when the user comes back.
    server.disturb('push/register')
    fireAppEvent('appLifecycleStateResumed')
    // The attempt that got the 500 and the one after the resume make two.
    await vi.waitFor(() => expect(bodies('push/register')).toHaveLength(2))
    expect(bodies('push/register')[1]).toMatchObject({ rid: 'r1', brand: 'Unknown' })

    // Picks the listener out of the first addListener call, so the test can play the user's tap on
    // a notification.
    const [, opened] = client.addListener.mock.calls[0] ?? []
    opened?.({ extras: { module_id: 900, type: 1002 } })
    expect(client.setBadge).toHaveBeenCalledWith({ count: 0 })
    await vi.waitFor(() => expect(openPage).toHaveBeenLastCalledWith('/message', { unread: true }))

    // The sign-out must get through although the server fails here: one attempt is made, and the
    // phone's notifications, alias and tags are cleared all the same.
    server.disturb('push/un-register', { status: 500 })
    await signOut(session)
    expect(bodies('push/un-register')).toEqual([{ rid: 'r1' }])
    expect(client.clearNotifications).toHaveBeenCalledOnce()
    // The alias may be deleted after signOut has resolved, so the test waits for it.
    await vi.waitFor(() => expect(client.deleteAlias).toHaveBeenCalledOnce())
    expect(client.deleteTags).toHaveBeenCalledWith({ tags })
  })
})
