/*
 * Puts the stock copy entries after those of the ordinary list menu.
 */
import { BillListPage } from '@/bills/list/bill-list-page'
import { stockCopyMenu } from './copy-menu'

export class CountingListPage extends BillListPage {
  override buildListAddMenu() {
    return [...super.buildListAddMenu(), ...stockCopyMenu()]
  }
}
