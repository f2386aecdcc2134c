import { isTrue, textOf, type JsonMap } from '@/core/json'
import { currentSession } from '@/core/session'
import { isInTrash } from '@/bills/model/standing'
import { hasUserRight } from '@/bills/rights'

/** Also those may change a customer whom the server knows to work with him. */
export async function mayEditCustomer(customer: JsonMap) {
  if (isInTrash(customer)) return false
  const { id, opcode } = customer
  if (hasUserRight(10002, textOf(opcode))) return true
  const data = { bill_id: Number(id) }
  const answer = await currentSession().loadData('customer/allowed-edit', { data })
  return isTrue(answer?.allowed_edit)
}
