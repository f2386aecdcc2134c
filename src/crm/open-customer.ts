import type { JsonMap } from '@/core/json'
import type { Bill } from '@/bills/model/bill'
import { BillEditRouteArgs, type RecordListener } from '@/bills/model/route-args'
import { pages } from '@/ui/page-stack/pages'

/** What is known of a customer from elsewhere, under the names of the fields. */
interface KnownCustomer {
  customer?: JsonMap
  contacts: readonly JsonMap[]
}

/** Opens a customer, or a new one, with what is known of him, for the user to look over and to save. */
export function openCustomerWith(
  { customer = {}, contacts }: KnownCustomer,
  { id = -1, opener }: { id?: number; opener?: RecordListener } = {},
) {
  const fill = (bill: Bill) => {
    for (const [name, value] of Object.entries(customer)) {
      if (value) bill.head?.findFormField(name)?.setFormFieldValue(value)
    }
    const block = bill.findBlock('contact')
    for (const contact of contacts) block?.addRecord(contact)
  }
  return pages.push('/customer/edit', new BillEditRouteArgs(id, opener, { fill }))
}
