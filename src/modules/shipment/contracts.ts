import type { EditRules } from '@/bills/model/edit-rules'
import { contractFieldsOf, followContracts } from '../common/contracts'
import { setWorkedOutValue } from '../common/worked-out'

/** A shipment names the contracts of its goods from the beginning, whatever it is made from. */
export const gatherContracts: EditRules['follow'] = (head, place) => {
  // What that is has brought its goods by now. A copy has its numbers with them.
  if (head.isNew && !head.isCopy) {
    const goods = place.bill.goods?.recordsOf() ?? []
    for (const { field, resultOf } of contractFieldsOf(head)) {
      setWorkedOutValue(field, resultOf(goods))
    }
  }
  followContracts(head, place)
}
