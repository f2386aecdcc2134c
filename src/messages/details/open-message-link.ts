/*
 * Turns the module and record ids of a message into an opened record: without the right it ends
 * silently, with the right but no handler it shows a notice, and otherwise the handler opens the
 * record.
 */
import { debugLog } from '@/core/log'
import { currentSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import { getPermittedModuleHandler, hasModuleRight } from '@/bills/registry/module-handlers'
import type { ChatLinkTarget } from '@/ui/mark-up/mark-up'
import { showInfoToast } from '@/ui/overlay'
import { runOperation } from '@/ui/overlay/run-operation'

/** Opens the record that a message speaks of, if the user may see it. */
export async function openMessageLink({ module_id, record_id }: ChatLinkTarget) {
  if (!hasModuleRight(currentSession(), module_id)) return
  debugLog('message link: ', module_id, record_id)
  const handler = getPermittedModuleHandler(module_id)
  if (!handler) {
    // The two translated parts become one notice of the form "first, second!".
    const texts = ['message.the_function_is_not_open_yet', 'message.so_stay_tuned']
    showInfoToast(`${texts.map((text) => translateKey(text)).join(', ')}!`)
    return
  }
  await runOperation(() => handler.openRecord(record_id))
}
