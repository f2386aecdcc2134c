import { defineAsyncComponent } from 'vue'
import { textOf, type JsonMap } from '@/core/json'
import { currentSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import { showBottomSheetPanel, showConfirmDialog } from '@/ui/dialogs'
import type { ActionMenuEntry } from '@/ui/menus/action-menu'
import { waitForResult } from '@/ui/overlay/run-operation'
import type { BillModule } from '../../model/module'
import type { ModuleModel } from '../../model/module-model'
import type { RecordListener } from '../../model/route-args'
import { hasUserRight } from '../../rights'
import { settleCurrentState, tellCurrentState } from '../current-state'
import { isUnderWay } from '../../model/standing'
import { ChangeRequest } from './change-request'

const ChangeRequestSheet = defineAsyncComponent(() => import('./ChangeRequestSheet.vue'))

/** Asks to change a record that is under way. */
export function buildChangeMenu(
  model: ModuleModel,
  record: JsonMap,
  listener: RecordListener,
  /** Runs when the record is open for the change. */
  goOn: () => unknown,
): ActionMenuEntry[] {
  const { module } = model
  const { change, fields } = module
  if (!change || !isUnderWay(module, record)) return []
  if (!hasUserRight(change.right, textOf(record[fields.op_code]))) return []
  const title = translateKey(change.title)
  const recheck = () => tellCurrentState(model, record, listener)
  const openChangeRequest = async () => {
    if (change.isChecked && !(await checkApplyCanChange(module, record))) return
    const request = new ChangeRequest(module, record, recheck)
    const isApplied = await showBottomSheetPanel<boolean>(
      ChangeRequestSheet,
      { title, request },
      { height: '80%' },
    )
    // Also without an answer: the server may have opened the record all the same.
    if (request.isSent) await settleCurrentState(model, record, listener)
    if (isApplied) await goOn()
  }
  return [{ title, icon: 'published_with_changes', action: openChangeRequest }]
}

/** Whether the server lets the record be changed, and the user still wants it then. */
async function checkApplyCanChange({ module_name, fields }: BillModule, record: JsonMap) {
  const data = { bill_id: Number(record[fields.id]) }
  const answer = await waitForResult(async ({ signal }) => {
    const path = `${module_name}/apply-can-change`
    // Whoever has no objection need not say so.
    return (await currentSession().loadData(path, { data, signal })) ?? {}
  })
  if (answer?.is_pop !== true) return !!answer
  return (await showConfirmDialog(textOf(answer.msg))) === 'yes'
}
