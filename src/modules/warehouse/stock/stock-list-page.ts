import type { JsonMap } from '@/core/json'
import { deviceNumber } from '@/forms/layouts/form-layout'
import { BillListPage } from '@/bills/list/bill-list-page'
import { showBottomSheetPanel } from '@/ui/dialogs'
import type { PageRequest } from '@/ui/lists/paged-rows'
import { StockConditions } from './stock-conditions'

/** Shows what the user has asked for: all that lies in the warehouses would be too much. */
export class StockListPage extends BillListPage {
  private readonly conditions = new StockConditions(this.session)
  /** What the rows answer; undefined as long as nothing was asked. */
  private query: JsonMap | undefined

  override get menuSections() {
    return []
  }

  /** Who has asked for nothing isn't told that there is nothing. */
  override get emptyText() {
    return this.query ? undefined : ''
  }

  protected override async load() {
    await super.load()
    void this.openQuickSearch()
  }

  protected override createFilters() {
    return []
  }

  override async openQuickSearch() {
    const { default: sheet } = await import('./StockQueryPage.vue')
    if (this.closed) return
    const props = { conditions: this.conditions }
    const query = await showBottomSheetPanel<JsonMap>(sheet, props, { height: '90%' })
    if (!query) return
    this.query = query
    await this.reload()
  }

  protected override async queryBillList({
    index,
    size,
    signal,
    pageCounts,
  }: PageRequest<JsonMap>) {
    if (!this.query) return []
    // The stock belongs to no module of the server's lists.
    const page = { module_id: 0, pagesize: size, pageindex: index, device: deviceNumber() }
    const data = { ...page, ...this.query }
    return this.session.loadDataList('storage/batch-get', { data, signal, pageCounts })
  }
}
