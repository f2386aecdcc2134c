import { BillEditPage } from '@/bills/edit/bill-edit-page'
import { translateKey } from '@/core/translations'

/** One follow-up, to change, to make or to look at. */
export class TrackingEditPage extends BillEditPage {
  protected override get savedText() {
    return `${translateKey('agenda.successfully_saved')}!`
  }
}
