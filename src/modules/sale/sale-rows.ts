/*
 * Adds the change of executor to the further actions of a contract in the list. The entry appears
 * only for a row that is under way and whose op_code passes the right; choosing it leads to the
 * user picker and then to the post.
 */
import { textOf, type JsonMap } from '@/core/json'
import { translateKey } from '@/core/translations'
import { isUnderWay } from '@/bills/actions/follow-on-bills'
import { BillRows } from '@/bills/list/bill-rows'
import { hasUserRight } from '@/bills/rights'
import { openUserPicker } from '@/dict/users'
import { menuEntry } from '@/ui/menus/action-menu'
import { runOperation } from '@/ui/overlay/run-operation'

const EXECUTOR_RIGHT = 170017

export class SaleRows extends BillRows {
  protected override async buildFurtherActionItems(row: JsonMap) {
    const { module } = this.model
    const mayAssign =
      isUnderWay(module, row) && hasUserRight(EXECUTOR_RIGHT, textOf(row[module.fields.op_code]))
    const assign = () => this.assignSaleExecutor(row)
    return [
      ...(await super.buildFurtherActionItems(row)),
      ...(mayAssign ? [menuEntry('sale.change_executor', 'person_add', assign)] : []),
    ]
  }

  private async assignSaleExecutor(row: JsonMap) {
    const [user] = (await openUserPicker()) ?? []
    if (!user) return
    const id = this.idOf(row)
    const data = { idlist: `${id}`, opcode: user.key, assigntype: '0' }
    // The row is updated inside the operation, and only after a truthy result. Key and name go in
    // together, or the list would show the former name beside the new code.
    const assign = async () => {
      const isDone = await this.session.postForResult('sale/executor', data)
      if (isDone) this.onRecordSaved(id, { opcode: user.key, opname: user.text })
      return isDone
    }
    await runOperation(assign, {
      waiting: translateKey('sale.changing_please_wait'),
      done: translateKey('public.operation_success'),
    })
  }
}
