/*
 * Lets the user choose products for a bill, from a paged list that filters narrow by date and
 * folder or from the product dictionary. Both ways end in one selection, which is kept apart from
 * the list, so paging or changing the folder doesn't touch it. Loading first fetches the forms and
 * layout and restores the filters; each page of the list then builds its query from what the
 * filters hold at that moment.
 */
import { textOf, type JsonMap } from '@/core/json'
import { moduleIds } from '@/core/module-ids'
import { currentSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import { DateRangeFilter, type ListFilter } from '@/ui/filter-bar/list-filter'
import { BillViewRouteArgs, type ProductSelectRouteArgs } from '@/bills/model/route-args'
import { TableForms } from '@/bills/model/table-forms'
import { pickDictionaryItems } from '@/dict/picker'
import { SECRET_TEXT, type TextRewriter } from '@/forms/display/shown-field'
import { deviceNumber } from '@/forms/layouts/form-layout'
import { formLayoutService } from '@/forms/layouts/layout-service'
import { ModuleForms } from '@/forms/structures/module-forms'
import { PagedRows, type PageRequest } from '@/ui/lists/paged-rows'
import { showFailure } from '@/ui/overlay'
import { Page } from '@/ui/page'
import { pages } from '@/ui/page-stack/pages'
import { Selection } from '@/ui/sheets/selection'
import { FolderFilter } from './folder-filter'
import { isSecretPrice } from './prices'

/** Here a row is a specification together with its product. */
const FORM = 501101

/** Neither every list nor every dictionary tells the specification. */
const keyOf = ({ productspecid, recguid }: JsonMap) => Number(productspecid) || textOf(recguid)

/** Products for a bill. What is chosen stays so while the user looks into other folders. */
export class ProductSelectPage extends Page {
  readonly title = translateKey('product.product_choice')
  readonly filters: readonly ListFilter[]
  readonly list: PagedRows<JsonMap>
  /**
   * List and dictionary rows meet here under one key: a productspecid of '10' or 10 gives 10,
   * while a missing one or 0 falls back to the recguid.
   */
  readonly selection = new Selection<JsonMap>((row) => [keyOf(row)])
  private readonly folders: FolderFilter
  private readonly session = currentSession()
  private readonly forms = new TableForms({ form_id: FORM }, this.session)

  constructor(private readonly args: ProductSelectRouteArgs) {
    super()
    this.folders = new FolderFilter(
      args.isOfParts
        ? { mode: 'smOrdinary' }
        : { mode: 'smAll', withoutKinds: ['tkGarbage', 'tkRecycle', 'tkAudit'] },
    )
    this.filters = [new DateRangeFilter(moduleIds.product), this.folders]
    this.list = new PagedRows<JsonMap>({
      rowKey: keyOf,
      query: (request) => this.queryProducts(request),
      open: ({ productid }) => {
        const id = Number(productid ?? 0)
        const args = new BillViewRouteArgs(id, undefined, undefined, { isOnlyRead: true })
        return pages.push('/product/view', args)
      },
    })
  }

  get form() {
    return this.forms.list
  }

  /**
   * The field name alone decides, so even an empty text of a secret price is replaced.
   */
  readonly rewrite: TextRewriter = (text, fieldName) =>
    isSecretPrice(fieldName) ? SECRET_TEXT : text

  /** Finds products wherever they lie. */
  async searchProducts() {
    const { title, args } = this
    const options = { title, multiple: true, importDetailId: args.importDetailId }
    // A failure goes to showFailure instead of the caller, and where nothing comes back an empty
    // list takes its place. An item without extra is dropped, and a goodscode within extra gives
    // way to the item's value.
    const found = await pickDictionaryItems('DictInputProduct', options).catch(showFailure)
    // The dictionary calls their number otherwise than the list does.
    const products = (found ?? []).flatMap(({ extra, value }) =>
      extra ? [{ ...extra, goodscode: value }] : [],
    )
    this.selection.selectAll(products)
  }

  protected override async load() {
    const table = { tableName: 'select', formId: FORM, editFormId: 0 }
    // These run side by side, so none may rely on another being done. If one fails, loading fails.
    await Promise.all([
      new ModuleForms(moduleIds.product, 'product').loadTableForms(table),
      formLayoutService(this.session).syncFormLayoutChanges([{ form_id: FORM, form_type_ex: 0 }]),
      this.folders.leaveOutUnusedBoxes(),
      ...this.filters.map((filter) => filter.restore()),
    ])
  }

  private async queryProducts({ index, size, askedAt, signal, pageCounts }: PageRequest<JsonMap>) {
    const query = {
      module_id: moduleIds.product,
      device: deviceNumber(),
      date_field: 'createtime',
      sort: [{ field_name: 'productid', order: 1 }],
      is_select: true,
      page_size: size,
      page_index: index,
    }
    // Later entries win: a filter can replace a fixed entry of the same name, and the folder
    // filter one of the date filter. The query is made anew for each request, so writing into it
    // leaves nothing behind.
    const data = Object.assign(query, ...this.filters.map((filter) => filter.toQuery(askedAt)))
    const options = { data, signal, pageCounts }
    return this.session.loadDataList('product/batch-get', options)
  }
}
