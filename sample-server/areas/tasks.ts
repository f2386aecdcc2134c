// The work lists that the company has set up: bills of one module from which those of another are to be made.
import { call, type Area } from '../calls.ts'
import { toDefinition, type FormGroup } from '../data/forms/form.ts'
import { names } from '../data/forms/vocabulary.ts'
import { billModules } from '../data/modules/index.ts'
import type { BillModule, TaskList } from '../data/modules/module.ts'
import { hasRight } from '../bills/rights.ts'
import { pageFields, pageRows } from '../lists.ts'
import type { Store } from '../store.ts'
import { findModule, findRecord, rowsBelow, visibleRows } from './bills.ts'

const taskFields = { fix: 'integer', task_id: 'integer' } as const
const batchFields = { date_field: 'text', date_range: 'texts', ...pageFields } as const

const shownFields = (group: FormGroup | undefined, shown: string[]) =>
  (group?.forms[0]?.fields ?? [])
    .filter(({ name }) => shown.includes(name.toLowerCase()))
    .map(toDefinition)

function toWireTask({ moduleId }: BillModule, { id, name, from, kind, right }: TaskList) {
  const { main } = findModule(from)
  return {
    module_id: moduleId,
    task_type: 0,
    task_id: id,
    task_name: name.zh,
    form_type: 'main',
    import_kind: kind,
    import_ext_type: 0,
    tag_num: right,
    select_main: {},
    import_interface: {},
    task_field: {
      main: shownFields(main, [...(main.forms[1]?.overview ?? []), 'deliverydate']),
      product: shownFields(main.sub[0], names('goodscode goodscname goodsnum')),
    },
    sub: { fix_form: [{ task_type: 0, task_id: id, form_type: 'product', sub: {} }] },
  }
}

export default (store: Store): Area => {
  const area: Area = {}
  for (const module of billModules) {
    const { tasks = [] } = module
    if (!tasks.length) continue
    const path = (name: string) => `${module.module}/task-${name}`
    const recordsOf = (id: number) =>
      store.recordsOf(findModule(tasks.find((task) => task.id === id)?.from ?? 0))
    const leftOf = (id: number) => {
      const kind = tasks.find((task) => task.id === id)?.kind
      return store.leftBy(module.imports?.find((other) => other.kind === kind)?.leftBy ?? [])
    }

    area[path('structure')] = call({}, ({ account: { user } }) => ({
      custom_task: tasks
        .filter(({ right }) => hasRight(user, right))
        .map((task) => toWireTask(module, task)),
    }))
    area[path('batch')] = call({ ...taskFields, ...batchFields }, ({ body, account: { user } }) => {
      const records = recordsOf(body.task_id)
      const goodsLeft = leftOf(body.task_id)
      const waiting = visibleRows(records, user).filter(
        (row) => row.execstatus === '1' && goodsLeft(records.rowsOf('product', row)).length,
      )
      return pageRows(waiting.toReversed(), body)
    })
    area[path('get')] = call({ ...taskFields, bill_id: 'text' }, ({ body, account }) =>
      findRecord(recordsOf(body.task_id), account.user, Number(body.bill_id)),
    )
    area[path('product')] = call({ ...taskFields, bill_id: 'text' }, ({ body, account }) =>
      leftOf(body.task_id)(
        rowsBelow(recordsOf(body.task_id), account.user, 'product', Number(body.bill_id)),
      ),
    )
  }
  return area
}
