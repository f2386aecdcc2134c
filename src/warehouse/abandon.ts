// What turns out to be wrong in the warehouse while it is under way is declared invalid, as a whole or in part.
import { textOf, type JsonMap } from '@/core/json'
import { currentSession } from '@/core/session'
import { asQuestion, translateKey } from '@/core/translations'
import { refuseMoved } from '@/bills/actions/current-state'
import { runSentOperation } from '@/bills/actions/sent-operation'
import { Bill } from '@/bills/model/bill'
import type { BlockKind } from '@/bills/model/block-kind'
import type { ModuleAction } from '@/bills/model/module'
import { IN_TRASH, isLive } from '@/bills/model/standing'
import { showConfirmDialog } from '@/ui/dialogs'
import { waitForResult, processingText } from '@/ui/overlay/run-operation'
import { isBooked } from './standing'

/**
 * `isDone`: whether the server has done it, be it for somebody else. It is asked before, and again later if no answer
 * comes.
 */
async function abandon(
  path: string,
  data: JsonMap,
  { isDone, tell }: { isDone: () => Promise<boolean>; tell: () => void },
) {
  const before = await waitForResult(async () => ({ isDone: await isDone() }))
  if (!before) return
  const send = async (signal: AbortSignal) => {
    const answer = await currentSession().writeData(path, { data, signal })
    // The server answers 0 when it has done it.
    if (textOf(answer?.data) !== '0') throw new Error(translateKey('common.failed'))
    return true
  }
  const recheck = async () => {
    if (!(await isDone())) return false
    tell()
    return true
  }
  if (before.isDone || (await runSentOperation(processingText(), send, recheck))) tell()
}

export const abandonBill: ModuleAction = {
  title: 'warehouse.document_is_invalid',
  icon: 'article',
  async run({ id, record: shown, module, session, listener }) {
    const question = asQuestion(translateKey('warehouse.confirm_document_is_invalid'))
    if ((await showConfirmDialog(question)) !== 'yes') return
    const { module_name, fields } = module
    const data = { bill_id: id }
    const isDone = async () => {
      const record = await session.loadData(`${module_name}/get`, { data })
      if (!record) throw new Error(translateKey('common.bill_not_exist'))
      if (!isLive(record)) return true
      refuseMoved(module, shown, record, listener)
      return false
    }
    const abandoned = {
      [fields.id]: id,
      [fields.approve_status]: '0',
      [fields.exec_status]: '0',
      status: IN_TRASH,
    }
    const tell = () => listener.onRowsChanged([id], { rows: [abandoned] })
    await abandon(`${module_name}/abandon`, data, { isDone, tell })
  },
}

/** Single goods; those of a bill that isn't under way yet are simply deleted. */
export const abandonRow: BlockKind['rowActions'] = (row, changer, { bill, name, keyField }) => {
  const detail_id = Number(row[keyField])
  if (detail_id <= 0 || !isBooked(bill)) return []
  const isDone = async () => {
    const stored = new Bill(bill.model, bill.id).findBlock(name)
    await stored?.load()
    return stored?.table.rows.has(detail_id) === false
  }
  return [
    {
      title: translateKey('warehouse.product_obsolete'),
      dangerous: true,
      confirmText: translateKey('warehouse.confirm_product_obsolete'),
      action() {
        const path = `${bill.model.module.module_name}/abandon-detail`
        return abandon(path, { detail_id }, { isDone, tell: () => changer.forgetRow(row) })
      },
    },
  ]
}
