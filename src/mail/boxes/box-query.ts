/*
 * Turns a box, or the lack of one, into the fields by which the server finds its mails. Each query
 * starts from a full set of nulls, over which goes what the branch for the box's kind returns, so
 * a field that a branch leaves out stays null and is not dropped. Without a box, the owner alone
 * narrows the list.
 */
import type { JsonMap } from '@/core/json'
import type { BoxOwner } from './mail-boxes'
import type { MailBoxNode } from './mail-box-node'

const nothing = {
  group_id: null,
  inner_op_code: null,
  op_code: null,
  cust_box_id: null,
  box_type: null,
  box_value: null,
  customer_id: null,
  contact_id: null,
}

/** What tells the server whose mails a list shows, and from which box. */
export function buildBoxQuery(box: MailBoxNode | undefined, owner: BoxOwner): JsonMap {
  return { ...nothing, ...(box ? describe(box, owner) : owner) }
}

function describe(box: MailBoxNode, owner: BoxOwner): JsonMap {
  const { box_id, box_type, box_value, contact_id, inner_op_code, groupCode, parent } = box
  const { customer_id } = owner
  const isWithin = parent !== undefined
  if (box_type === 9) return { group_id: -9, box_type, cust_box_id: box_id, customer_id }
  if (box_type === 12) return { group_id: box_id, box_type }
  if (box_type === 18) return { box_type, inner_op_code, ...owner }
  if (box_type === 17) {
    const cust_box_id = isWithin ? box_id : null
    return { group_id: customer_id, box_type, cust_box_id, customer_id, contact_id }
  }
  if (box_type === 10) {
    return { group_id: customer_id, box_type, cust_box_id: isWithin ? box_id : 0, customer_id }
  }
  if (box_type === 0 && (box_value === 1 || box_value === 2)) return { box_value, ...owner }
  // Mails that wait are asked for by the kind of the sent ones.
  if (box_type === 1 && box_value >= 1) return { group_id: -1, box_type: 2, box_value, customer_id }
  if (box_type === 2 && box_value === 9) return { group_id: -2, box_type, box_value, customer_id }
  if (box_type === 20) return { box_type, customer_id }
  // Other boxes are told by their number, without their type: drafts of type 3 give group_id -3
  // beside the owner's fields.
  return { group_id: groupCode, ...owner }
}
