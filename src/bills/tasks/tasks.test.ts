/*
 * Runs the task page, the loading of tasks and their cards, the add menu and the module models
 * against a sample server. The tests share one server, one signed-in session and the tasks loaded
 * at the start, so whoever disturbs a path has to restore it. Sheets are replaced by a mock that
 * answers in the user's place. Several tests make a request fail or come back empty and then ask
 * again, to show that such an answer isn't kept.
 */
import { expect, test, vi } from 'vitest'
import { currentSession, login, startSignedInSession } from '@/core/session'
import { FormLayout, parseFormSetFields } from '@/forms/layouts/form-layout'
import { formLayoutService } from '@/forms/layouts/layout-service'
import type { PagedRows } from '@/ui/lists/paged-rows'
import { overlay } from '@/ui/overlay'
import { pages } from '@/ui/page-stack/pages'
import purchase from '@/modules/purchase'
import sale from '@/modules/sale'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import { loadListBoxes } from '../model/list-boxes'
import { CustomTaskRouteArgs } from '../model/route-args'
import { getOrCreateModuleModel } from '../model/module-model'
import { loadCustomTasks, type ChosenBill } from '../model/custom-task'
import { CustomTaskPage } from './custom-task-page'
import { loadTaskCards } from './task-cards'
import { buildTaskMenu } from '../actions/task-menu'

interface Sheet {
  props: { list: PagedRows<Record<string, unknown>> }
}

/**
 * Mocks are moved above the imports, so the function they use has to be hoisted as well.
 */
const showSheet = vi.hoisted(() => vi.fn<(panel: Sheet) => Promise<string[] | undefined>>())
vi.mock('@/ui/dialogs/panels', () => ({ panels: { show: showSheet } }))

/**
 * The server has to be connected before the login, which already sends requests.
 */
const server = await connectSampleServer()
await startSignedInSession(await login('demo123', 'boss'))
const tasks = await loadCustomTasks(currentSession(), 'purchase')

/**
 * The requests pile up over the whole file, hence the tests look at the last one or at a
 * difference.
 */
const requestsTo = (path: string) => server.requests.filter((request) => request.path === path)

test('one bill of a task is chosen, with all of its goods or with some', async () => {
  const [task] = tasks
  if (!task) throw new Error('no task')
  // The title repeats the id, so the actions tell which bill was handed on.
  const actionsFor = vi.fn(({ id }: ChosenBill) => [{ title: id }])
  const page = new CustomTaskPage(new CustomTaskRouteArgs(task, actionsFor))
  await page.start()
  await page.list.loadMore()
  expect(requestsTo('purchase/task-batch').at(-1)?.body).toEqual({
    fix: 0,
    task_id: 7,
    date_field: 'createtime',
    date_range: ['', ''],
    page_size: 50,
    page_index: 1,
  })
  const [first, second] = page.list.rows
  if (!first || !second) throw new Error('no bills')
  expect(page.actions).toEqual([])
  await page.checkCustomTaskBill(first, true)
  const all = page.productIds.length
  expect(all).toBeGreaterThan(0)
  expect(page.actions).toEqual([{ title: `${first.id}` }])
  // A whole bill is handed on with an empty list, though the page itself knows the ids of all its
  // goods.
  expect(actionsFor.mock.lastCall?.[0].productIds).toEqual([])

  // The sheet opens with the chosen goods ticked, here all of them, and the answer leaves out the
  // first. Of 3 goods, 2 stay chosen.
  showSheet.mockImplementation(async ({ props: { list } }) => {
    await list.loadMore()
    expect(list.selection.getSelectedKeys()).toHaveLength(all)
    return list.selection.getSelectedKeys().slice(1).map(String)
  })
  await page.list.openRow(first)
  // With a single good nothing would be left in the answer, and the bill would lose its tick:
  // hence the comparison with 1.
  expect([page.isChosen(first), page.productIds.length]).toEqual([all > 1, all - 1])
  expect(page.actions).toHaveLength(1)
  expect(actionsFor.mock.lastCall?.[0].productIds).toHaveLength(all - 1)
  // Ticking the bill has already fetched it, and opening it uses the same answer.
  expect(requestsTo('purchase/task-get')).toHaveLength(1)

  server.disturb('purchase/task-product', { status: 500, body: '' })
  const checking = page.checkCustomTaskBill(second, true)
  // The tick is set before the first wait, so it shows while the goods are still being fetched.
  expect(page.isChosen(second)).toBe(true)
  await checking
  expect(page.isChosen(second)).toBe(false)
  expect(overlay.content).toBeDefined()
  server.disturb('purchase/task-product')
  // The failed answer wasn't kept: the same bill can be asked for again, and takes the place of
  // the first.
  await page.checkCustomTaskBill(second, true)
  expect([page.isChosen(first), page.isChosen(second)]).toEqual([false, true])
  // An empty answer for a bill that isn't chosen leaves the other one as it was.
  showSheet.mockResolvedValueOnce([])
  await page.list.openRow(first)
  expect(page.isChosen(second)).toBe(true)

  // The first one is known already, a third one has to be asked for.
  const third = { ...second, id: first.id === 1 ? 2 : 1 }
  // The later call wins, even if the answer for the third bill comes after it.
  await Promise.all([page.checkCustomTaskBill(third, true), page.checkCustomTaskBill(first, true)])
  expect(page.isChosen(first)).toBe(true)
  // Getting the first page again drops both the choice and the bills fetched so far.
  await page.list.refresh()
  expect(page.actions).toEqual([])
  // Others may have taken some of its goods.
  const asked = requestsTo('purchase/task-product').length
  await page.checkCustomTaskBill(first, true)
  expect(requestsTo('purchase/task-product')).toHaveLength(asked + 1)

  // What the server doesn't name can't be chosen.
  const nameless = { ...first, id: undefined }
  await page.checkCustomTaskBill(nameless, true)
  expect(page.isChosen(nameless)).toBe(false)
})

test('the import of a task says what its bills are known by', async () => {
  const task = { task_type: 0, form_type: 'main', import_interface: { bill_id_name: 'ContractID' } }
  // Three cases: a name that is given, the same name in a task of type 2, and no name. Only the
  // first is used, in lower case; the others fall back to "id".
  const result = {
    custom_task: [task, { ...task, task_type: 2 }, { ...task, import_interface: {} }],
  }
  server.disturb('purchase/task-structure', { body: JSON.stringify({ err_code: 0, result }) })
  const names = (await loadCustomTasks(currentSession(), 'purchase')).map((one) => one.bill_id_name)
  server.disturb('purchase/task-structure')
  expect(names).toEqual(['contractid', 'id', 'id'])
})

test("the user's own list shows what its form does, and goods as they name it themselves", async () => {
  // Answers for the form by the name and style that the task asks with, "mine" and 0.
  const result = [
    { name: 'mine', style: 0, data: [{ field_name: 'ContractNo', field_caption: 'No.' }] },
  ]
  server.disturb('purchase/task-field', { body: JSON.stringify({ err_code: 0, result }) })
  const goods = { field_name: 'GoodsCode', field_caption: 'Article' }
  // Only the goods name fields here, so those of the bills must come from the form. List and
  // detail view have different form ids, and only 998 gets a layout.
  const own = {
    task_type: 1,
    form_id: 999,
    form_id_detail_view: 998,
    task_name: 'mine',
    sub: { fix_form: [{ task_field: { product: [goods] } }] },
  }
  const answer = { body: JSON.stringify({ err_code: 0, result: { custom_task: [own] } }) }
  server.disturb('purchase/task-structure', answer)
  const [task] = await loadCustomTasks(currentSession(), 'purchase')
  server.disturb('purchase/task-structure')
  if (!task) throw new Error('no task')
  const layout = new FormLayout(998, 0)
  layout.phone = layout.tablet = parseFormSetFields([{ field_name: 'ContractNo' }])
  formLayoutService().registerFormLayout(layout)
  const { bills, record, products } = await loadTaskCards(task)
  expect(bills.fields.map(({ label }) => label)).toEqual(['No.'])
  // Form 999 has no layout, so the list goes without one, while the opened bill takes that of 998.
  // Both show the same fields.
  expect([bills.layout, record.layout, record.fields]).toEqual([undefined, layout, bills.fields])
  // The goods have no layout from a form, so one is made from the field they name.
  expect(products.layout?.fields).toMatchObject([{ field_name: 'goodscode' }])
})

test('the add menu leads to the tasks of a module that has some', () => {
  const push = vi.spyOn(pages, 'push').mockResolvedValue(undefined)
  const customTasks = tasks.filter(({ task_id }) => [7, 10].includes(task_id))
  // Gives the module a task route of its own: one of the two tasks leads there, the other to the
  // common page.
  const module = { ...sale, tasks: { route: '/purchase/my_task', actionsFor: () => [] } }
  for (const { action } of buildTaskMenu({ module, customTasks })) action?.()
  expect(push.mock.calls.map(([route]) => route)).toEqual(['/custom_task', '/purchase/my_task'])
  // The same tasks give no entries when the module itself has no task route.
  expect(buildTaskMenu({ module: sale, customTasks })).toEqual([])
})

test('a module opens without its tasks and its boxes, and asks for them again', async () => {
  const refused = { body: JSON.stringify({ err_code: 1, err_msg: 'no boxes' }) }
  server.disturb('purchase/task-structure', { status: 500, body: '' })
  server.disturb('box/get', refused)
  const { customTasks, boxes } = await getOrCreateModuleModel(purchase)
  // A list that has opened asks again for what lies below a box.
  await expect(loadListBoxes(currentSession(), purchase.module_id, 11)).rejects.toThrow('no boxes')
  server.disturb('purchase/task-structure')
  server.disturb('box/get')
  // Both failures end as empty lists in the model, whereas the direct call for boxes above
  // rejects.
  expect([customTasks, boxes]).toEqual([[], []])
  const model = await getOrCreateModuleModel(purchase)
  // Neither list may be empty now: the second call has asked the server again.
  expect([model.customTasks, model.boxes]).not.toContainEqual([])
})

test('a module whose fields the server has not told asks for them again', async () => {
  // An answer that succeeds but holds null counts as untold, not as a module without fields.
  server.disturb('sale/field-list', { body: JSON.stringify({ err_code: 0, result: null }) })
  const fieldsOf = async () => (await getOrCreateModuleModel(sale)).listForm.definitions
  const untold = await fieldsOf()
  server.disturb('sale/field-list')
  expect(untold).toEqual([])
  expect(await fieldsOf()).not.toEqual([])
})
