/*
 * Offers the duplicate check as an action while editing a customer.
 */
import { BillEditPage } from '@/bills/edit/bill-edit-page'
import { duplicateCheck } from './customer-check'

export class CustomerEditPage extends BillEditPage {
  override get editActions() {
    return [duplicateCheck(this.bill)]
  }
}
