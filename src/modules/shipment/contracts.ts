import { watch } from 'vue'
import type { EditRules } from '@/bills/model/edit-rules'
import { findGoods } from '../common/goods'
import { contractsOfGoods } from '../common/shipping'
import { hasChangesIn, setWorkedOutValue } from '../common/worked-out'

/** A shipment says which contracts its goods come from, and what the customers call these. */
export const gatherContracts: EditRules['follow'] = (head, { bill }) => {
  const contracts = () => contractsOfGoods(bill, 'contractno', 'custcontractno')
  const join = (numbers: Iterable<string>) => [...numbers].filter(Boolean).join(',')
  // What a new one is made from has brought its goods by now. Those that only come late have changed nothing.
  const hasNews = () => head.isNew || hasChangesIn(findGoods(bill), 'contractno', 'custcontractno')
  watch(
    [() => join(contracts().keys()), () => join(contracts().values())],
    ([own, ofCustomers]) => {
      const values = { salecontractno: own, custcontractno: ofCustomers }
      for (const [name, value] of Object.entries(values)) {
        const field = head.findFormField(name)
        if (field && (hasNews() || field.isWorkedOut)) setWorkedOutValue(field, value)
      }
    },
    { immediate: true },
  )
}
