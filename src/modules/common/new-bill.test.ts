/*
 * Checks which purchases can be made from one waiting bill, and how the first of them opens. Both
 * tests go through `offersOf`, which hands a made-up task to `actionsFor` of the purchase module.
 * The second runs the action of the first offer and reads the route and its arguments from a spy
 * on `pages.push`.
 */
import { expect, test, vi } from 'vitest'
import { login, startSignedInSession } from '@/core/session'
import { BillEditRouteArgs } from '@/bills/model/route-args'
import type { CustomTask } from '@/bills/model/custom-task'
import { pages } from '@/ui/page-stack/pages'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import purchase from '../purchase'

await connectSampleServer()
await startSignedInSession(await login('demo123', 'boss'))

const [products, accessories] = ['task.new_finished_products', 'task.purchase_new_accessories']

// With `import_ext_type` 3 no kind is left, since it is neither 0 nor the number of one of them.
// In the user's own list, `task_type` 1, the record decides instead: `producttype` 1 leaves the
// accessories.
test.each([
  ['a list of the company, for both kinds', { import_ext_type: 0 }, {}, [products, accessories]],
  ['one for products', { import_ext_type: 1 }, {}, [products]],
  ['one for accessories', { import_ext_type: 2 }, {}, [accessories]],
  ['one for neither', { import_ext_type: 3 }, {}, []],
  ['one that is only looked at', { task_type: 2 }, {}, []],
  ['what waits for the user', { task_type: 1 }, { producttype: 1 }, [accessories]],
])('purchases are made from %s', (_name, given, record, expected) => {
  expect(offersOf(given, record).map(({ title }) => title)).toEqual(expected)
})

// An `import_kind` of 0 is still a number, so the entry is offered, but the bill gets no source.
// Only the user's own list adds values.
test.each([
  ['as its import tells, where the company has set up the list', {}, undefined, 210105],
  ['empty, where that has no import', { import_kind: 0 }, undefined, undefined],
  ["as made from a task, in the user's own list", { task_type: 1 }, { billtype: 1 }, 210105],
])('a purchase begins %s', async (_name, given, values, importKind) => {
  pages.routes = { '/purchase/edit': { page: () => Promise.reject(new Error('not shown')) } }
  const push = vi.spyOn(pages, 'push').mockResolvedValue(undefined)
  offersOf(given)[0]?.action?.()
  // The test doesn't get the result of the action, so it waits for the call itself.
  await vi.waitFor(() => expect(push).toHaveBeenCalled())
  const [route, args] = push.mock.lastCall ?? []
  push.mockRestore()
  expect([route, args]).toMatchObject(['/purchase/edit', { options: { kind: 'product' } }])
  const { options } = args instanceof BillEditRouteArgs ? args : {}
  expect([options?.values, options?.source?.importKind]).toEqual([values, importKind])
})

function offersOf(given: Partial<CustomTask>, record = {}) {
  const task: CustomTask = {
    task_type: 0,
    task_id: 7,
    task_name: '',
    module_name: 'purchase',
    import_kind: 210105,
    tag_num: 0,
    import_ext_type: 0,
    bill_id_name: 'id',
    hasProducts: true,
    structure: {},
    ...given,
  }
  const opener = { onRowsChanged: vi.fn(), onRecordSaved: vi.fn() }
  return purchase.tasks?.actionsFor(task, { id: '1', record, productIds: [], opener }) ?? []
}
