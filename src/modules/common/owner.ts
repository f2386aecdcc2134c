import { textOf, type JsonMap } from '@/core/json'
import { currentSession } from '@/core/session'
import { equalsIgnoringCase } from '@/core/text'
import { translateKey } from '@/core/translations'
import type { RecordListener } from '@/bills/model/route-args'
import { hasSameStatus } from '@/bills/model/standing'
import { waitForResult } from '@/ui/overlay/run-operation'

/**
 * Whether a record still has the owner that the user has seen, and is neither free nor deleted: whoever gives it away
 * otherwise takes it from somebody else. If not, the user is told so and shown whose it is.
 */
export const hasSameOwner = (
  module_name: string,
  id: number,
  shown: JsonMap,
  listener: RecordListener,
) =>
  waitForResult(async ({ signal }) => {
    const options = { data: { bill_id: id }, signal }
    const record = await currentSession().loadData(`${module_name}/get`, options)
    if (record && isSame(shown, record)) return true
    listener.onRowsChanged([id], {})
    throw new Error(translateKey('common.changed_meanwhile'))
  })

function isSame(before: JsonMap, now: JsonMap) {
  const [owner, other] = [textOf(before.opcode), textOf(now.opcode)]
  // The owner may be hidden.
  const isSameOwner = !owner || !other || equalsIgnoringCase(owner, other)
  return isSameOwner && hasSameStatus('status', before, now)
}
