/*
 * Passes the viewed record through withReminder, so reminded is '1' or '0'.
 */
import { BillViewPage } from '@/bills/view/bill-view-page'
import { withReminder } from './contact-rows'

export class ContactRecordViewPage extends BillViewPage {
  override get record() {
    return withReminder(super.record)
  }
}
