import { textOf, type JsonMap } from '@/core/json'
import { BillRows } from '@/bills/list/bill-rows'
import { isInTrash, type BillTag } from '@/bills/model/standing'

const REGISTERED = '1'
const BEING_CLAIMED = '2'

const stages: Readonly<Record<string, BillTag>> = {
  [REGISTERED]: { caption: 'common.bill_tag_register', colour: 'grey' },
  3: { caption: 'common.bill_tag_confirm', colour: 'blue' },
  4: { caption: 'common.bill_tag_finish', colour: 'green' },
}

/** How far it is with those for whom the money is, by the number of the box. */
const claims: Readonly<Record<number, string>> = {
  2: 'common.bill_tag_claiming',
  6: 'common.bill_tag_to_be_confirm',
  7: 'common.bill_tag_not_all_claiming',
  8: 'common.bill_tag_not_all_confirm',
}

/** Nobody approves money that has come in: it is registered, claimed, confirmed and finished. */
export class PayInRows extends BillRows {
  protected override readonly deletableStatus = REGISTERED

  override buildStatusTags(row: JsonMap): BillTag[] {
    if (isInTrash(row)) return super.buildStatusTags(row)
    const stage = textOf(row.slipstatus ?? REGISTERED)
    if (stage !== BEING_CLAIMED) return stages[stage] ? [stages[stage]] : []
    const box = row.___boxvalue_field ?? this.options.box?.()?.box_value
    const caption = claims[Number(box)]
    return caption ? [{ caption, colour: 'orange' }] : []
  }
}
