import { onAppEvent } from '@/core/events'
import { isTrue, textOf, type JsonMap } from '@/core/json'
import { buildReportMenu } from '@/bills/actions/reports/report-menu'
import { BillRows } from '@/bills/list/bill-rows'
import { buildStatusTags, isInTrash, isLive } from '@/bills/model/standing'
import type { ProductType } from '@/dict/product-types/product-type'
import { isActive, isBox, mayChangeFolder, mayCopyFrom, ProductActions } from './product-actions'
import { SpecificationReviewed } from './product-review'

export class ProductRows extends BillRows {
  override readonly picture = {}
  protected override readonly keepsDeleted = false
  protected override readonly trashStatuses = ['1', '2']
  protected override readonly filedBy = ['typeid']
  /** The folder or box that the list shows; for a single product, the list that it was opened from. */
  folder = (): ProductType | undefined => {
    const { opener } = this.options
    return opener instanceof ProductRows ? opener.folder() : undefined
  }

  /** A search has found them, wherever they are filed. */
  isFound = false

  /** Shows how far the specifications that stand for its products get, until the signal ends it. */
  followReviews(signal: AbortSignal) {
    if (signal.aborted) return
    const stop = onAppEvent(SpecificationReviewed, (review) => this.showReview(review))
    signal.addEventListener('abort', stop)
  }

  override isEnabled(row: JsonMap) {
    return isActive(row)
  }

  /** A deleted one says so also where nobody approves any, unless a folder tells it. */
  override buildStatusTags(row: JsonMap) {
    const isDeleted = (this.isSingle || this.isFound) && isInTrash(row)
    return isDeleted
      ? buildStatusTags(this.model.module, row)
      : super.buildStatusTags(this.withApproval(row))
  }

  /** What goes out of a box stays where it is filed. */
  protected override goesForGood(row: JsonMap) {
    return (this.isSingle || !isBox(this.folder())) && super.goesForGood(row)
  }

  /** Out of a box goes whatever lies in it. */
  protected override isDeletable(row: JsonMap) {
    return (!this.isSingle && isBox(this.folder())) || super.isDeletable(row)
  }

  /** In a folder or box its own rights count; of a single product the server tells it, unless it is in the trash. */
  protected override mayDelete(row: JsonMap) {
    const folder = this.isSingle ? undefined : this.folder()
    if (folder) return mayChangeFolder(folder)
    const product = this.withApproval(row)
    if (!this.isSingle) return super.mayDelete(product) && isTrue(row.____can_delete ?? true)
    if (!isLive(row)) return super.mayDelete(product)
    return textOf(product.approvestatus) === this.deletableStatus && isTrue(row.____can_delete)
  }

  protected override mayCopy() {
    return mayCopyFrom(this.folder())
  }

  private get isSingle() {
    return !!this.options.listener
  }

  /** What lies in the trash can come back. */
  protected override hasMoreActions() {
    return true
  }

  override async buildRowMoreActions(row: JsonMap) {
    if (isLive(row)) return super.buildRowMoreActions(this.withApproval(row))
    const further = await this.buildFurtherActionItems(row)
    return [...further, ...buildReportMenu(this.model.module, row)]
  }

  private showReview({ id, status }: SpecificationReviewed) {
    const row = this.list.rows.find(({ productspecid }) => Number(productspecid) === id)
    if (!row) return
    const rows = [{ ...row, specapprovestatus: status }]
    this.onRowsChanged([this.idOf(row)], { rows })
  }

  /** Where the company approves each specification, a row stands for one. What has no status is a draft. */
  private withApproval(row: JsonMap) {
    const { approvestatus, specapprovestatus } = row
    const listed = this.findListed(row)
    const isUnlisted = this.isSingle && !listed
    const ofProduct = isUnlisted ? approvestatus : listed?.specapprovestatus
    const statuses = {
      holders: approvestatus,
      service: specapprovestatus ?? ofProduct,
      nobody: '0',
    }
    return { ...row, approvestatus: textOf(statuses[this.model.approver]) || '0' }
  }

  protected override buildFurtherActionItems(row: JsonMap) {
    return this.actionsOf(row).load()
  }

  /** Lists tell which specification stands for a product, and how far it is; the product itself need not. */
  private findListed(row: JsonMap) {
    const { opener } = this.options
    return opener instanceof ProductRows ? opener.list.findRow(this.idOf(row)) : undefined
  }

  private actionsOf(row: JsonMap) {
    const list = this.isSingle ? this.options.opener : this
    const productspecid = row.productspecid ?? this.findListed(row)?.productspecid
    const product = { ...row, productspecid }
    return new ProductActions(product, this.folder(), this, this.isFound, list)
  }

  override async removeRow(row: JsonMap) {
    const isTakenOut = !this.isSingle && (await this.actionsOf(row).removeFromBox())
    return isTakenOut || super.removeRow(row)
  }

  protected override sendRemoval(row: JsonMap) {
    if (!isLive(row)) return super.sendRemoval(row)
    const data = { data: [this.idOf(row)], status: textOf(row.status) || '0' }
    return this.session.postForResult('product/batch-delete', data)
  }
}
