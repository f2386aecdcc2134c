import { isTrue, textOf, type JsonMap } from '@/core/json'
import { currentSession } from '@/core/session'
import { hasUserRight } from '@/bills/rights'

/** Also those may change a customer whom the server knows to work with him. */
export async function mayEditCustomer({ id, opcode, status }: JsonMap) {
  if (textOf(status) === '1') return false
  if (hasUserRight(10002, textOf(opcode))) return true
  const data = { bill_id: Number(id) }
  const answer = await currentSession().loadData('customer/allowed-edit', { data })
  return isTrue(answer?.allowed_edit)
}
