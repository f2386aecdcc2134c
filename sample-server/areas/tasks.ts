// The work lists that the company has set up: bills of one module from which those of another are to be made.
import { call, existing, type Area } from '../calls.ts'
import { toDefinition, type FormGroup } from '../data/forms/form.ts'
import { names } from '../data/forms/vocabulary.ts'
import { billModules } from '../data/modules/index.ts'
import type { BillModule, Row, TaskList } from '../data/modules/module.ts'
import { hasRight } from '../bills/rights.ts'
import { pageFields, pageRows } from '../lists.ts'
import type { Store } from '../store.ts'
import { findModule, findRecord, rowsBelow, visibleRows } from './bills.ts'

const taskFields = { fix: 'integer', task_id: 'integer' } as const
const batchFields = { date_field: 'text', date_range: 'texts', ...pageFields } as const

/**
 * Field names are put into lower case before the comparison, so an entry of shown with a capital
 * never matches. The result keeps the order of the form, not that of shown, and a missing group
 * gives an empty list.
 */
const shownFields = (group: FormGroup | undefined, shown: string[]) =>
  (group?.forms[0]?.fields ?? [])
    .filter(({ name }) => shown.includes(name.toLowerCase()))
    .map(toDefinition)

function toWireTask({ moduleId }: BillModule, task: TaskList) {
  const { id, name, from, kind, right, isOfProducts, isOwn } = task
  // The forms are those of the module that the bills come from, while module_id names the module
  // that is to receive them.
  const { main } = findModule(from)
  const task_type = Number(!!isOwn)
  return {
    module_id: moduleId,
    task_type,
    task_id: id,
    task_name: name.zh,
    form_type: 'main',
    import_kind: kind,
    import_ext_type: Number(!!isOfProducts),
    tag_num: right,
    select_main: {},
    import_interface: {},
    task_field: {
      main: shownFields(main, [...(main.forms[1]?.overview ?? []), 'deliverydate']),
      product: shownFields(main.sub[0], names('goodscode specno goodscname goodsnum')),
    },
    sub: { fix_form: [{ task_type, task_id: id, form_type: 'product', sub: {} }] },
  }
}

export default (store: Store): Area => {
  const area: Area = {}
  for (const module of billModules) {
    const { tasks = [] } = module
    if (!tasks.length) continue
    const path = (name: string) => `${module.module}/task-${name}`
    const find = (id: number) =>
      existing(
        tasks.find((task) => task.id === id),
        `任务 ${id}`,
        `task ${id}`,
      )
    const recordsOf = (id: number) => store.recordsOf(findModule(find(id).from))
    // Finds the module's import of this kind and lets the store make a function from it that takes
    // rows of goods and returns those still left. For a kind without an import the store is asked
    // with three undefined values.
    const leftFor = (kind: number) => {
      const { leftBy, inPlace, within } = module.imports?.find((other) => other.kind === kind) ?? {}
      return store.leftBy(leftBy, inPlace, within)
    }

    area[path('structure')] = call({}, ({ account: { user } }) => ({
      custom_task: tasks
        .filter(({ right }) => hasRight(user, right))
        .map((task) => toWireTask(module, task)),
    }))
    area[path('batch')] = call({ ...taskFields, ...batchFields }, ({ body, account: { user } }) => {
      const records = recordsOf(body.task_id)
      // Unless the task names other kinds in waitsFor, only its own import kind counts, and
      // without a when every row passes that test.
      const { kind, waitsFor = [kind], when = () => true } = find(body.task_id)
      const leftovers = waitsFor.map(leftFor)
      const hasGoodsLeft = (row: Row) => {
        const goods = records.rowsOf('product', row)
        // One kind with goods left is enough: if a task waits for two kinds and the first has 0
        // rows left but the second 3, the bill stays in the list.
        return leftovers.some((leftOf) => leftOf(goods).length)
      }
      // The goods are looked up last, so a bill that fails one of the simple tests never costs
      // that search. An execstatus of '1' is what the steps approve and execute lead to.
      const waiting = visibleRows(records, user).filter(
        (row) => row.execstatus === '1' && row.status !== '1' && when(row) && hasGoodsLeft(row),
      )
      // Reversed before it is cut into pages, so page one holds the records that come last in the
      // store.
      return pageRows(waiting.toReversed(), body)
    })
    area[path('get')] = call({ ...taskFields, bill_id: 'text' }, ({ body, account }) =>
      findRecord(recordsOf(body.task_id), account.user, Number(body.bill_id)),
    )
    // What is left is measured by the task's own kind alone; waitsFor plays no part here.
    area[path('product')] = call({ ...taskFields, bill_id: 'text' }, ({ body, account }) =>
      leftFor(find(body.task_id).kind)(
        rowsBelow(recordsOf(body.task_id), account.user, 'product', Number(body.bill_id)),
      ),
    )
  }
  return area
}
