// What the home page shows: to-dos, warnings and the company's figures.
import { mayOpen } from '../bills/rights.ts'
import { call, existing, type Area } from '../calls.ts'
import { charts, type Figures } from '../data/charts.ts'
import { customer } from '../data/modules/customer.ts'
import { billModules } from '../data/modules/index.ts'
import type { BillModule, Row } from '../data/modules/module.ts'
import { quotation } from '../data/modules/quotation.ts'
import { sale } from '../data/modules/sale.ts'
import { employees, manages, type User } from '../data/users.ts'
import {
  mailsToApprove,
  todoKinds,
  unreadMails,
  unreadMessages,
  warnings,
  type TodoKind,
} from '../data/workspace.ts'
import { pageFields, pageRows } from '../lists.ts'
import type { Store } from '../store.ts'
import { waitingFor } from './approval.ts'
import { showPage, visibleRows } from './bills.ts'

/**
 * Only the exact text '1' rules a row out, so a row without a status is kept as well.
 */
const isKept = ({ status }: Row) => status !== '1'

export default (store: Store): Area => {
  // A user who may not open the module gets an empty list instead of a refusal. A warning then
  // counts 0 for him, and one closed module does not spoil an answer that covers several.
  const rowsOf = (
    user: User,
    { module, holds }: { module: BillModule; holds: (row: Row) => boolean },
  ) => (mayOpen(user, module) ? visibleRows(store.recordsOf(module), user).filter(holds) : [])

  // Mails and messages are recognised by their fixed ids and counted from their own stores. Every
  // other kind is counted as the bills of its module that wait for this user, and gives 0 if the
  // module is unknown or closed to him.
  const countTodos = async (user: User, kind: TodoKind) => {
    const { mail, messages } = store
    if (kind.id === unreadMails)
      return (await mail.mailsOf(user)).filter(({ read }) => read !== '1').length
    if (kind.id === mailsToApprove) return (await mail.waitingFor(user)).length
    if (kind.id === unreadMessages)
      return messages.messagesOf(user.code).filter(({ isRead }) => !isRead).length
    const module = billModules.find(({ moduleId }) => moduleId === kind.moduleId)
    return module && mayOpen(user, module) ? waitingFor(store, user, module).length : 0
  }

  const toTodo = ({ id, moduleId, kind, icon, label }: TodoKind) => ({
    id,
    module_id: moduleId,
    kind: kind ?? 0,
    icon_class: '',
    label: label.zh,
    icon_name: icon,
  })

  const findWarning = (id: number) =>
    existing(
      warnings.find((other) => other.id === id),
      `预警 ${id}`,
      `warning ${id}`,
    )

  const toWarning = ({ id, module, label }: (typeof warnings)[number]) => ({
    id,
    module_id: module.moduleId,
    label: label.zh,
  })

  /** The records that a warning counts. */
  const warnedOf = call({ id: 'integer', ...pageFields }, ({ body, account: { user } }) => {
    const warning = findWarning(body.id)
    // The order is turned before the cut, so that the first page shows the records stored last.
    // Only the rows of that page then go through showPage.
    const page = pageRows(rowsOf(user, warning).toReversed(), body)
    return showPage(page, warning.module, user)
  })

  return {
    'workspace/get-todo-items-name': call({}, () => todoKinds.map(toTodo)),

    'workspace/get-todo-items': call({}, ({ account: { user } }) => {
      // Called before the first count begins, so that whatever it changes at once in the store is
      // already in the numbers.
      store.remind()
      return Promise.all(
        todoKinds.map(async (kind) => ({ ...toTodo(kind), count: await countTodos(user, kind) })),
      )
    }),

    'workspace/get-warning-items-name': call(pageFields, ({ body }) =>
      pageRows(warnings.map(toWarning), body),
    ),

    'workspace/get-warning-item': call({ id: 'integer' }, ({ body, account: { user } }) => ({
      count: rowsOf(user, findWarning(body.id)).length,
    })),

    'workspace/get-warning-items': call(pageFields, ({ body, account: { user } }) =>
      pageRows(
        warnings.map((warning) => ({ ...toWarning(warning), count: rowsOf(user, warning).length })),
        body,
      ),
    ),

    'workspace/get-warning': warnedOf,
    'customer/get-warning': warnedOf,

    'workspace/get-chart-item': call(
      { id: 'integer', begin_date: 'text?', end_date: 'text?', items: 'integers?' },
      ({ body: { id, begin_date, end_date, items }, account: { user } }) => {
        const recordsOf = (module: BillModule) => rowsOf(user, { module, holds: isKept })
        // All figures are cut to what the user may see: records pass through rowsOf, and staff
        // holds himself and those he manages. Contracts with execstatus '3', which the step abort
        // sets, are left out.
        const figures: Figures = {
          customers: recordsOf(customer),
          quotations: recordsOf(quotation),
          // What was broken off brings no money.
          contracts: recordsOf(sale).filter(({ execstatus }) => execstatus !== '3'),
          staff: employees.filter((other) => other === user || manages(user, other)),
          // Handed over as a function, so mails are read only when a chart asks for them.
          mailsOf: (other) => store.mail.mailsOf(other),
        }
        // Compared as texts, an empty start sorts before every date and '9999' after the usual
        // ones: '2024-03-05' lies between them.
        const range = { from: begin_date ?? '', to: end_date ?? '9999' }
        // An unknown chart id gives an empty list. Without items all types of the chart are sent,
        // whereas an empty list of items selects none.
        const asked = (charts[id] ?? []).filter(({ type }) => !items || items.includes(type))
        // The id of an item joins chart and type: chart 3 with type 2 becomes 32. That stays
        // unambiguous as long as the types are below 10.
        return Promise.all(
          asked.map(
            async ({ moduleId, type, kind, title, series = [], showLabel = false, points }) => ({
              module_id: moduleId,
              id: id * 10 + type,
              type,
              title: title.zh,
              chart_type: `ChartType.${kind}`,
              series1: series[0]?.zh ?? '',
              series2: series[1]?.zh ?? '',
              show_label: showLabel,
              data: await points(figures, range),
            }),
          ),
        )
      },
    ),
  }
}
