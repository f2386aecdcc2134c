import { isTrue, type JsonMap } from '@/core/json'
import { translateKey } from '@/core/translations'
import { DetailRows } from '@/bills/edit/row-sections/detail-rows'
import type { BillTag } from '@/bills/list/status-tags'

const disabledTag: BillTag = { caption: 'customer.terminated', colour: 'grey' }

const isDisabled = ({ isbreak }: JsonMap) => isTrue(isbreak)

export const contactTags = (contact: JsonMap) => (isDisabled(contact) ? [disabledTag] : [])

/** A contact who has left stays known, but is no longer to be used. */
export class ContactRows extends DetailRows {
  protected override rowActions(contact: JsonMap) {
    const isInUse = !isDisabled(contact)
    const toggle = {
      title: translateKey(isInUse ? 'customer.disable' : 'customer.cancel_deactivation'),
      action: () => this.changeField(contact, 'isbreak', isInUse),
    }
    return [...super.rowActions(contact), ...(this.mayChange ? [toggle] : [])]
  }
}
