/*
 * Runs the cards of the workspace, the to-do settings and the opening of warnings against a sample
 * server. One server and one signed-in session serve all tests, so a test that disturbs a path
 * lifts that again, and stored arrangements are removed where a later test must not find them. The
 * recorded requests show what was asked for and how often; held or hanging answers make the
 * moments between two requests visible.
 */
import { expect, it, vi } from 'vitest'
import { currentSession, login, startSignedInSession } from '@/core/session'
import { preferences } from '@/platform/preferences'
import { overlay } from '@/ui/overlay'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import { TodoSettingsPage } from '../to-dos/todo-settings-page'
import { openWarningItem, splitCaption } from '../warnings/warning-items'
import { Workspace } from './workspace'

const server = await connectSampleServer()
await startSignedInSession(await login('demo123', 'demo'))

const namesPath = 'workspace/get-todo-items-name'
const labels = ({ todos }: Workspace) => todos.items.map(({ label }) => label)
const asked = () => server.requests.map(({ path }) => path)

it('a card that fails says so, keeps what it shows and leaves the others alone', async () => {
  const agenda = vi.fn(async () => {})
  const workspace = new Workspace(agenda)
  const { todos, warnings, statistics } = workspace
  const [ranking, unseen] = statistics
  if (!ranking || !unseen) throw new Error('no statistics')
  // Only this statistics card is loaded beforehand. The other one stays new, and reloading the
  // workspace doesn't ask for it.
  await ranking.card.reload()
  await workspace.reloadWorkspaceCards()
  const before = labels(workspace)
  expect(before.slice(0, 2)).toEqual(['待批合同', '待批报价'])
  expect(todos.items[0]?.count).toBeGreaterThan(0)

  server.disturb(namesPath, { status: 500, body: '{}' })
  // Empties the record in place, so that what follows counts only the requests of the next reload.
  server.requests.splice(0)
  await workspace.reloadWorkspaceCards()
  // Without an answer of its own, the call gives the path back to the sample server.
  server.disturb(namesPath)
  expect(todos.error).not.toBe('')
  expect(labels(workspace)).toEqual(before)
  expect([warnings.error, warnings.items.length, ranking.card.error]).toEqual(['', 2, ''])
  expect(asked()).toEqual([namesPath, 'workspace/get-warning-items', 'workspace/get-chart-item'])
  expect(unseen.card.isNew).toBe(true)
  expect(agenda).toHaveBeenCalledTimes(2)

  // Whoever tries again sees that it does.
  const release = server.hold(namesPath)
  // The answer is held back, so the error must be gone while the retry is still under way.
  const retry = todos.reload()
  await vi.waitFor(() => expect(todos.error).toBe(''))
  release()
  await retry
  expect(todos.error).toBe('')
})

it('to-dos keep the order of the user, show before the server answers and hide foreign modules', async () => {
  await new Workspace(async () => {}).todos.reload()
  const page = new TodoSettingsPage()
  await page.start()
  const [first, , third] = page.items
  if (!first || !third) throw new Error('too few to-dos')
  page.move(third, first)
  await page.save()

  // The names never come, so what the card shows can only be the stored arrangement.
  server.disturb(namesPath, { hang: true })
  const workspace = new Workspace(async () => {})
  void workspace.todos.reload()
  await vi.waitFor(() => expect(labels(workspace).slice(0, 2)).toEqual(['未读邮件', '待批合同']))
  // Counts are left out when the arrangement is stored, so there is none before the server has
  // counted.
  expect(workspace.todos.items[0]?.count).toBeUndefined()
  server.disturb(namesPath)
  const next = new Workspace(async () => {})
  await next.todos.reload()
  expect(labels(next).slice(0, 2)).toEqual(['未读邮件', '待批合同'])
  // He may not see payments.
  expect(currentSession().modules).not.toContain(3202)
  expect(labels(next)).not.toContain('待批付款')

  // Where the server names none, the arrangement outlives it.
  server.disturb(namesPath, { status: 200, body: '{"err_code":0,"result":[]}' })
  // With no names from the server, the card falls back on the stored rows and their order.
  const last = new Workspace(async () => {})
  await last.todos.reload()
  server.disturb(namesPath)
  expect(labels(last)).toEqual(labels(next))
  await preferences.remove(currentSession().preferenceKey('todo_item_setting'))
})

it('an order that is saved while the first to-dos are on their way stays', async () => {
  const { todos } = new Workspace(async () => {})
  const key = currentSession().preferenceKey('todo_item_setting')
  await preferences.remove(key)
  // The card has already found nothing stored when it waits here. It reads the setting again once
  // the names are there, and so finds the order saved in between.
  const release = server.hold(namesPath)
  const loading = todos.reload()
  await vi.waitFor(() => expect(asked().at(-1)).toBe(namesPath))
  const saved = JSON.stringify([{ id: 200_001, module_id: 200, label: '未读邮件' }])
  await preferences.set(key, saved)
  release()
  await loading
  expect(todos.items[0]?.label).toBe('未读邮件')
  // The card stores its own list only if that second reading finds none; otherwise it would
  // overwrite the user's order.
  expect(await preferences.get(key)).toBe(saved)
  await preferences.remove(key)
})

it('to-dos stay what they are where the server only counts them', async () => {
  const { todos } = new Workspace(async () => {})
  await todos.reload()
  const [first] = todos.items
  const path = 'workspace/get-todo-items'
  // Empty fields are dropped before the answer is laid over the item, so the nulls don't wipe out
  // its module, kind and label.
  const result = [{ id: first?.id, module_id: null, kind: null, label: null, count: 7 }]
  server.disturb(path, { body: JSON.stringify({ err_code: 0, result }) })
  await todos.recount()
  server.disturb(path)
  expect(todos.items[0]).toEqual({ ...first, count: 7 })
})

it('a caption that comes with the count stands on the home page and in its settings', async () => {
  const { todos } = new Workspace(async () => {})
  await todos.reload()
  const result = [{ id: todos.items[0]?.id, label: 'Renamed', count: 7 }]
  const path = 'workspace/get-todo-items'
  server.disturb(path, { body: JSON.stringify({ err_code: 0, result }) })
  await todos.recount()
  const settings = new TodoSettingsPage()
  await settings.start()
  // If stored to-dos are shown first, start() ends before the server has answered, so the caption
  // has to be waited for.
  await vi.waitFor(() => expect(settings.items[0]?.label).toBe('Renamed'))
  server.disturb(path)
  expect(todos.items[0]?.label).toBe('Renamed')
})

it('to-dos can be put in order also while nobody can count them', async () => {
  const path = 'workspace/get-todo-items'
  // With nothing stored, start() waits for the server. The failed count is only logged, and the
  // names alone fill the list.
  await preferences.remove(currentSession().preferenceKey('todo_item_setting'))
  server.disturb(path, { status: 500 })
  const settings = new TodoSettingsPage()
  await settings.start()
  server.disturb(path)
  expect(settings.items.length).toBeGreaterThan(1)
})

it('to-dos that are counted before they have come are not taken for none', async () => {
  const { todos } = new Workspace(async () => {})
  await todos.recount()
  // Counting maps an empty list to an empty list and must not mark the card as filled, or it would
  // look as if there were nothing to do.
  expect(todos.isFilled).toBe(false)
})

it('warnings come two by two, each once', async () => {
  const { warnings } = new Workspace(async () => {})
  await warnings.reload()
  server.requests.splice(0)
  // The next turn may come before the answer.
  await Promise.all([1, 2, 3, 4].map(() => warnings.loadMore()))
  expect(warnings.items.map(({ id }) => id)).toEqual([1, 2, 3, 4, 5, 6, 7])
  // The reload took page one. All four turns pass the check in loadMore together, but they run one
  // after another: three fetch 3 and 4, 5 and 6, then 7, and the last finds no more pages and asks
  // nothing.
  expect(asked()).toHaveLength(3)
  // Rows that move on to the next page meanwhile come again.
  const result = [{ id: 1 }, { id: 2 }]
  const path = 'workspace/get-warning-items'
  // A page count of 3 makes loadMore ask for a second page. It brings the same two ids, which are
  // dropped as already seen.
  server.disturb(path, { body: JSON.stringify({ err_code: 0, result, page_count: 3 }) })
  await warnings.reload()
  await warnings.loadMore()
  server.disturb(path)
  expect(warnings.items.map(({ id }) => id)).toEqual([1, 2])
})

// At two per page, 5 rows make 3 pages and 2 rows make 1. Without any count a full page means that
// more may follow: the first has two warnings, the second only one, so it ends after 2 requests.
it.each([
  [{ row_count: 5 }, 3],
  [{ row_count: 2 }, 1],
  [{}, 2],
])('warnings that the server counts by %o are asked for %i times', async (counts, times) => {
  const { warnings } = new Workspace(async () => {})
  const path = 'workspace/get-warning-items'
  const answer = (...ids: number[]) => {
    const result = ids.map((id) => ({ id, module_id: 17 }))
    server.disturb(path, { body: JSON.stringify({ err_code: 0, result, ...counts }) })
  }
  server.requests.splice(0)
  answer(1, 2)
  await warnings.reload()
  answer(3)
  // More turns than any case needs, to show that the asking stops.
  for (let turn = 0; turn < 4; turn += 1) await warnings.loadMore()
  server.disturb(path)
  expect(asked()).toHaveLength(times)
})

it('no more warnings are shown than the server counts', async () => {
  const { warnings } = new Workspace(async () => {})
  const path = 'workspace/get-warning-items'
  const result = [{ id: 1 }, { id: 2 }]
  // The second row is cut off, and one row makes one page, so loading ends although fewer than two
  // warnings were found.
  server.disturb(path, { body: JSON.stringify({ err_code: 0, result, row_count: 1 }) })
  await warnings.reload()
  server.disturb(path)
  expect(warnings.items.map(({ id }) => id)).toEqual([1])
})

it('a warning whose number got lost opens as soon as it can be counted', async () => {
  const path = 'workspace/get-warning-item'
  // Each tap makes a new item without a count, so the number has to be fetched before anything
  // opens.
  const tap = () => openWarningItem({ id: 1, module_id: 17, label: '' })
  server.disturb(path, { status: 500 })
  await tap()
  expect(overlay.content?.look).toBe('error')
  server.disturb(path)
  await tap()
  // This message comes from opening the module, so the tap got past the count.
  expect(overlay.content?.text).toBe('public.not_yet_open!')
})

it('a warning is counted anew when the user comes back from what it means', async () => {
  const path = 'workspace/get-warning-item'
  const item = { id: 3, module_id: 17, label: '', count: 999 }
  // An answer that tells nothing leaves what is known.
  server.disturb(path, { body: '{"err_code":0,"result":null}' })
  // A known count isn't asked for before opening, only afterwards. The empty answer then leaves
  // 999 in place.
  await openWarningItem(item)
  server.disturb(path)
  expect(item.count).toBe(999)
  await openWarningItem(item)
  expect(item.count).toBeLessThan(999)
})

// Only the ends are trimmed, so taking out a part from the middle leaves two spaces. A closing
// bracket before the first opening one prevents a match, and the caption stays whole.
it.each([
  ['[合同]七天内交货', '[合同]', '七天内交货'],
  ['Due [Contracts] soon', '[Contracts]', 'Due  soon'],
  ['a] b [c]', '', 'a] b [c]'],
])('the caption %j begins with where it belongs', (caption, scope, text) => {
  expect(splitCaption(caption)).toEqual({ scope, text })
})
