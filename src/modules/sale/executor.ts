/*
 * Hands one contract to a user chosen in a dialog. The run goes from picking and confirming to the
 * owner check and the post, and an empty choice, an answer other than yes or a failed check ends
 * it with nothing sent.
 */
import { textOf } from '@/core/json'
import { translateKey } from '@/core/translations'
import type { ModuleAction } from '@/bills/model/module'
import { openUserPicker } from '@/dict/users'
import { showConfirmDialog } from '@/ui/dialogs'
import { runOperation } from '@/ui/overlay/run-operation'
import { hasSameOwner } from '../common/owner'

/** Has somebody else carry out a contract. */
export const changeExecutor: ModuleAction = {
  title: 'sale.change_executor',
  icon: 'person_add',
  right: 170017,
  async run({ id, record, module, session, listener }) {
    const title = translateKey('sale.change_executor')
    const [user] = (await openUserPicker({ title })) ?? []
    if (!user) return
    const number = textOf(record[module.fields.bill_no])
    const question = translateKey('sale.confirm_executor', number, user.text)
    if ((await showConfirmDialog(question)) !== 'yes') return
    // Checked after both dialogs and right before the post, because the record in hand was read
    // before the user took his time over them.
    if (!(await hasSameOwner(module.module_name, id, record, listener))) return
    const data = { idlist: `${id}`, opcode: user.key, assigntype: '0' }
    // He may look after it from now on.
    const tell = () => listener.onRowsChanged([id], {})
    // The listener hears of the row on success, and the same callback serves as recheck.
    const isDone = await runOperation(() => session.postForResult('sale/executor', data), {
      waiting: translateKey('sale.changing_please_wait'),
      done: translateKey('public.operation_success'),
      unanswered: translateKey('common.may_be_done'),
      recheck: tell,
    })
    if (isDone) tell()
  },
}
