import type { JsonMap } from '@/core/json'
import { BillEditPage } from '@/bills/edit/bill-edit-page'
import { ProductViewPage } from './product-view-page'

export class ProductEditPage extends BillEditPage {
  /** It is got as the page below has got it, which tells whether the user may change it. */
  protected override get recordQuery(): JsonMap {
    const { opener } = this.args
    return opener instanceof ProductViewPage ? opener.recordQuery : {}
  }
}
