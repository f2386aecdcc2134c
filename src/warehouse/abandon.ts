// What turns out to be wrong in the warehouse while it is under way is declared invalid, as a whole or in part.
import { textOf, type JsonMap } from '@/core/json'
import { currentSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import { runSentOperation } from '@/bills/actions/sent-operation'
import { Bill } from '@/bills/model/bill'
import type { BlockKind } from '@/bills/model/block-kind'
import type { ModuleAction } from '@/bills/model/module'
import { isLive } from '@/bills/model/standing'
import { showConfirmDialog } from '@/ui/dialogs'
import { processingText } from '@/ui/overlay/run-operation'
import { isBooked } from './standing'

/** The server answers 0 when it has done it. `recheck` tells later whether it has, if no answer comes. */
const abandon = (path: string, data: JsonMap, recheck: () => Promise<boolean>) =>
  runSentOperation(
    processingText(),
    async (signal) => {
      const answer = await currentSession().getPostData(path, { data, signal })
      if (textOf(answer?.data) !== '0') throw new Error(translateKey('common.failed'))
      return true
    },
    recheck,
  )

export const abandonBill: ModuleAction = {
  title: 'warehouse.document_is_invalid',
  icon: 'article',
  async run({ id, module: { module_name, fields }, session, listener }) {
    const question = `${translateKey('warehouse.confirm_document_is_invalid')}?`
    if ((await showConfirmDialog(question)) !== 'yes') return
    const data = { bill_id: id }
    const tell = (record: JsonMap) => listener.onRowsChanged([id], { rows: [record] })
    const recheck = async () => {
      const record = await session.loadData(`${module_name}/get`, { data })
      if (!record || isLive(record)) return false
      tell(record)
      return true
    }
    if (!(await abandon(`${module_name}/abandon`, data, recheck))) return
    tell({
      [fields.id]: id,
      [fields.approve_status]: '0',
      [fields.exec_status]: '0',
      status: '1',
    })
  },
}

/** Single goods; those of a bill that isn't under way yet are simply deleted. */
export const abandonRow: BlockKind['rowActions'] = (row, changer, { bill, name, keyField }) => {
  const detail_id = Number(row[keyField])
  if (detail_id <= 0 || !isBooked(bill)) return []
  const recheck = async () => {
    const stored = new Bill(bill.model, bill.id).blocks.find((block) => block.name === name)
    await stored?.load()
    if (stored?.table.rows.has(detail_id)) return false
    changer.forgetRow(row)
    return true
  }
  return [
    {
      title: translateKey('warehouse.product_obsolete'),
      dangerous: true,
      confirmText: translateKey('warehouse.confirm_product_obsolete'),
      async action() {
        const path = `${bill.model.module.module_name}/abandon-detail`
        if (await abandon(path, { detail_id }, recheck)) changer.forgetRow(row)
      },
    },
  ]
}
