/*
 * Tags the contacts that are disabled and offers the one action that flips this mark.
 */
import { isTrue, type JsonMap } from '@/core/json'
import { translateKey } from '@/core/translations'
import type { RowChanger } from '@/bills/model/block-kind'
import type { BillTag } from '@/bills/model/standing'

const disabledTag: BillTag = { caption: 'customer.terminated', colour: 'grey' }

export const isDisabled = ({ isbreak }: JsonMap) => isTrue(isbreak)

export const contactTags = (contact: JsonMap) => (isDisabled(contact) ? [disabledTag] : [])

/** A contact who has left stays known, but is no longer to be used. */
export function contactActions(contact: JsonMap, changer: RowChanger) {
  // Serves as the new isbreak too: a contact in use gets true and is disabled, a disabled one gets
  // false and is back in use.
  const isInUse = !isDisabled(contact)
  const title = translateKey(isInUse ? 'customer.disable' : 'customer.cancel_deactivation')
  return [{ title, action: () => changer.changeFields(contact, { isbreak: isInUse }) }]
}
