// What turns out to be wrong in the warehouse while it is under way is declared invalid, as a whole or in part.
import type { JsonMap } from '@/core/json'
import { currentSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import type { BlockKind } from '@/bills/model/block-kind'
import type { ModuleAction } from '@/bills/model/module'
import { runOperation } from '@/ui/overlay/run-operation'
import { isBooked } from './standing'

/** The server answers 0 when it has done it. */
const abandon = (path: string, data: JsonMap) =>
  runOperation(async () => (await currentSession().getPostData(path, { data }))?.data === 0, {
    waiting: translateKey('mail.processing'),
    done: translateKey('public.operation_success'),
  })

export const abandonBill: ModuleAction = {
  title: 'warehouse.document_is_invalid',
  icon: 'article',
  async run({ id, module: { module_name, fields }, listener }) {
    if (!(await abandon(`${module_name}/abandon`, { bill_id: id }))) return
    const row = {
      [fields.id]: id,
      [fields.approve_status]: '0',
      [fields.exec_status]: '0',
      status: '1',
    }
    listener.onRowsChanged([id], { rows: [row] })
  },
}

/** For the goods of a module; those of a bill that isn't under way yet are simply deleted. */
export const abandonRow =
  (moduleName: string, keyField: string): BlockKind['rowActions'] =>
  (row, changer, bill) => {
    const detail_id = Number(row[keyField])
    if (detail_id <= 0 || !isBooked(bill)) return []
    return [
      {
        title: translateKey('warehouse.product_obsolete'),
        async action() {
          if (await abandon(`${moduleName}/abandon-detail`, { detail_id })) changer.forgetRow(row)
        },
      },
    ]
  }
