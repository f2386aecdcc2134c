import { expect, test, vi } from 'vitest'
import { login, startSignedInSession } from '@/core/session'
import type { CustomTask } from '@/bills/tasks/custom-task'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import purchase from '../purchase'

await connectSampleServer()
await startSignedInSession(await login('demo123', 'boss'))

const [products, accessories] = ['task.new_finished_products', 'task.purchase_new_accessories']

test.each([
  ['a list of the company, for both kinds', { import_ext_type: 0 }, {}, [products, accessories]],
  ['one for products', { import_ext_type: 1 }, {}, [products]],
  ['one for accessories', { import_ext_type: 2 }, {}, [accessories]],
  ['one for neither', { import_ext_type: 3 }, {}, []],
  ['one that is only looked at', { task_type: 2 }, {}, []],
  ['what waits for the user', { task_type: 1 }, { producttype: 1 }, [accessories]],
])('purchases are made from %s', (_name, given, record, expected) => {
  const task: CustomTask = {
    task_type: 0,
    task_id: 7,
    task_name: '',
    module_name: 'purchase',
    import_kind: 210105,
    tag_num: 0,
    import_ext_type: 0,
    bill_id_name: 'id',
    fields: [],
    productFields: undefined,
    ...given,
  }
  const opener = { onRowsChanged: vi.fn(), onRecordSaved: vi.fn() }
  const offered = purchase.tasks?.actionsFor(task, { id: '1', record, productIds: [], opener })
  expect(offered?.map(({ title }) => title)).toEqual(expected)
})
