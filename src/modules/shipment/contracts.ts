import { textOf, type JsonMap } from '@/core/json'
import type { EditRules } from '@/bills/model/edit-rules'
import { findGoods } from '../common/goods'
import { joinNumbers } from '../common/joined-numbers'
import { followRows, setWorkedOutValue } from '../common/worked-out'

/** What the customers call the contracts, by their numbers. Goods without one can name the customer's all the same. */
const contractsIn = (goods: readonly JsonMap[]) =>
  new Map(goods.map((row) => [textOf(row.contractno), textOf(row.custcontractno)]))

const gathered = {
  salecontractno: (goods: readonly JsonMap[]) => contractsIn(goods).keys(),
  custcontractno: (goods: readonly JsonMap[]) => contractsIn(goods).values(),
}

/** A shipment says which contracts its goods come from, and what the customers call these. */
export const gatherContracts: EditRules['follow'] = (head, { bill }) => {
  const part = findGoods(bill)
  for (const [name, numbersIn] of Object.entries(gathered)) {
    const field = head.findFormField(name)
    if (!field) continue
    const resultOf = (goods: readonly JsonMap[]) =>
      joinNumbers(numbersIn(goods), ',', field.definition.length)
    // What a new one is made from has brought its goods by now. A copy has its numbers with them.
    if (head.isNew && !head.isCopy) setWorkedOutValue(field, resultOf(part?.recordsOf() ?? []))
    followRows({ find: () => field, part, resultOf })
  }
}
