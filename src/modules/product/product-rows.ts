import { textOf, type JsonMap } from '@/core/json'
import { BillRows } from '@/bills/list/bill-rows'
import type { ProductType } from '@/dict/product-types/product-type'
import { isFiled, mayChangeFolder, ProductActions } from './product-actions'

export class ProductRows extends BillRows {
  override readonly picture = {}
  /** The folder or box that the list shows. */
  folder: () => ProductType | undefined = () => undefined

  /** Nobody deletes what others share with him, or what lies where he may change nothing. */
  override rowActions(row: JsonMap) {
    const actions = super.rowActions(row)
    const folder = this.folder()
    const isLocked = isFiled(folder) && !mayChangeFolder(folder)
    return isLocked ? actions.filter(({ dangerous }) => !dangerous) : actions
  }

  protected override buildFurtherActionItems(row: JsonMap) {
    return this.actionsOf(row).load()
  }

  private actionsOf(row: JsonMap) {
    return new ProductActions(row, this.folder(), this)
  }

  override async deleteListRow(row: JsonMap) {
    if (await this.actionsOf(row).removeFromBox()) return true
    const id = this.idOf(row)
    const data = { data: [id], status: textOf(row.status) || '0' }
    return this.runDelete(
      () => this.session.postForResult('product/batch-delete', data),
      () => this.onRowsChanged([id], { removed: true }),
    )
  }
}
