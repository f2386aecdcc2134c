/*
 * Searches products by free text or by bar code; the field name in the arguments that open the
 * page decides which. That choice settles what the search box offers and to which server path the
 * text goes. A scan started elsewhere ends here too, as its text is handed on with that field
 * name.
 */
import { translateKey } from '@/core/translations'
import type { BillRowsOptions } from '@/bills/list/bill-rows'
import type { ModuleModel } from '@/bills/model/module-model'
import { BillSearchRouteArgs } from '@/bills/model/route-args'
import {
  BillSearchPage,
  type BillSearch,
  type SearchBoxOptions,
} from '@/bills/search/bill-search-page'
import { scanCodeText } from '@/scan/open'
import { pages } from '@/ui/page-stack/pages'
import type { SearchChip } from '@/ui/search-boxes/field-search'
import { ProductRows } from './product-rows'

const BAR_CODE = 'barcode'

/** Products are searched by one text that the server looks for everywhere, or by a bar code. */
export class ProductSearchPage extends BillSearchPage {
  override readonly nothingFound = 'customer.no_data_found'
  private readonly isByBarCode = this.opening.fieldName === BAR_CODE

  override get box(): SearchBoxOptions {
    const { advanced } = super.box
    const hint = translateKey('product.enter_product_information')
    return { fields: [], hint, ...(this.isByBarCode ? { scan: scanCodeText } : { advanced }) }
  }

  protected override async loadQuickSearchFields() {
    return []
  }

  protected override buildTextSearch(_chips: readonly SearchChip[], text: string): BillSearch {
    return this.isByBarCode
      ? { path: 'product/bar-code', query: { bar_code: text } }
      : { path: 'product/one-query', query: { condition: text } }
  }

  protected override createRows(model: ModuleModel, options: BillRowsOptions) {
    const rows = super.createRows(model, options)
    if (rows instanceof ProductRows) {
      // Marked as found, a product in the trash shows its status whatever the folder. The reviews
      // are followed until the page's signal aborts.
      rows.isFound = true
      rows.followReviews(this.signal)
    }
    return rows
  }
}

/** Reads a bar code and shows the products that have it. */
export async function scanCodeAndOpenResult() {
  const text = await scanCodeText()
  if (!text) return
  // Without the field name the page would send the code to the general text query.
  await pages.push('/product/quick_search', new BillSearchRouteArgs({ text, fieldName: BAR_CODE }))
}
