// The work lists that the company has set up for its buyers: contracts whose goods are to be bought.
import { call, type Area } from '../calls.ts'
import { toDefinition } from '../data/forms/form.ts'
import { sale } from '../data/modules/sale.ts'
import { pageFields, pageRows } from '../lists.ts'
import type { Store } from '../store.ts'
import { findRecord, rowsBelow, visibleRows } from './bills.ts'

const taskFields = { fix: 'integer', task_id: 'integer' } as const
const batchFields = { date_field: 'text', date_range: 'texts', ...pageFields } as const

const shownFields = (fields: typeof sale.main.forms, names: string[]) =>
  (fields[0]?.fields ?? [])
    .filter(({ name }) => names.includes(name.toLowerCase()))
    .map(toDefinition)

export default (store: Store): Area => {
  const records = store.recordsOf(sale)
  const goods = sale.main.sub.find(({ name }) => name === 'product')
  return {
    'purchase/task-structure': call({}, () => ({
      custom_task: [
        {
          module_id: 2101,
          task_type: 0,
          task_id: 7,
          task_name: '待采购合同',
          form_type: 'main',
          import_kind: 210106,
          import_ext_type: 0,
          tag_num: 210101,
          select_main: {},
          import_interface: {},
          task_field: {
            main: shownFields(sale.main.forms, ['contractno', 'custname', 'deliverydate']),
            product: shownFields(goods?.forms ?? [], ['goodscode', 'goodscname', 'goodsnum']),
          },
          sub: { fix_form: [{ task_type: 0, task_id: 7, form_type: 'product', sub: {} }] },
        },
      ],
    })),
    'purchase/task-batch': call({ ...taskFields, ...batchFields }, ({ body, account }) =>
      pageRows(
        visibleRows(records, account.user)
          .filter(({ execstatus }) => execstatus === '1')
          .toReversed(),
        body,
      ),
    ),
    'purchase/task-get': call({ ...taskFields, bill_id: 'integer' }, ({ body, account }) =>
      findRecord(records, account.user, body.bill_id),
    ),
    'purchase/task-product': call({ ...taskFields, bill_id: 'integer' }, ({ body, account }) =>
      rowsBelow(records, account.user, 'product', body.bill_id),
    ),
  }
}
