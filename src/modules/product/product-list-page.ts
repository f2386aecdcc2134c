/*
 * Shows the list of products, narrowed by folder, owner and date, as rows or as a grid of
 * pictures. The folder filter and the owner filter depend on each other: the folder tree asks for
 * the chosen operator, and a change of operator starts the folders over. The chosen folder also
 * decides whether a product may be added, where a new one is filed and whether a changed record
 * stays in the list. Loading prepares both filters before the shared list code runs.
 */
import { markRaw } from 'vue'
import type { JsonMap } from '@/core/json'
import { translateKey } from '@/core/translations'
import { BillListPage } from '@/bills/list/bill-list-page'
import type { BillRowsOptions } from '@/bills/list/bill-rows'
import type { Bill } from '@/bills/model/bill'
import type { ModuleModel } from '@/bills/model/module-model'
import { DateRangeFilter, type ListFilter } from '@/ui/filter-bar/list-filter'
import { OperatorFilter } from '@/bills/list/operator-filter'
import type { SortMenuSection } from '@/bills/list/sort-filter-menu'
import type { ActionMenuEntry } from '@/ui/menus/action-menu'
import { FolderFilter } from './folder-filter'
import { findFolderForNew, isBox, mayAddFrom } from './product-actions'
import { fileNewProduct } from './product-head'
import { ProductRows } from './product-rows'
import ProductGrid from './ProductGrid.vue'
import { scanCodeAndOpenResult } from './product-search-page'

/** Each operator has folders of his own. */
class OwnerFilter extends OperatorFilter {
  constructor(
    moduleId: number,
    private readonly folders: FolderFilter,
  ) {
    super(moduleId, { single: true, everybody: true })
  }

  override panel(done: () => void) {
    // Remembers the codes before the panel opens, so that confirming the same operator again keeps
    // the chosen folder. The folders start over before done is called, so what follows it finds
    // the new operator's tree.
    const before = this.codes.join()
    return super.panel(() => {
      if (this.codes.join() !== before) this.folders.startOver()
      done()
    })
  }
}

export class ProductListPage extends BillListPage {
  /**
   * Must be declared before the owner filter, whose constructor takes it.
   */
  private readonly folders: FolderFilter = new FolderFilter(
    {
      mode: 'smAll',
      preferenceKey: this.session.preferenceKey(this.module.module_id, 'box_select'),
      // A function and not a value, because the owner filter doesn't exist yet when this line
      // runs. It may be called only once the page is built, and then gives the operator chosen at
      // that moment.
      operatorCode: () => this.owner.codes[0],
    },
    this.options,
  )
  private readonly owner: OwnerFilter = new OwnerFilter(this.module.module_id, this.folders)

  override get title() {
    const { customer } = this.options
    return customer ? `${super.title} (${customer.name})` : super.title
  }

  override get grid() {
    // A component needs no reactivity; markRaw keeps Vue from wrapping it in a proxy.
    return this.sort.settings.show_mode === 'grid' ? markRaw(ProductGrid) : undefined
  }

  override get menuSections(): readonly SortMenuSection[] {
    const { show_mode } = this.sort.settings
    const modes = [
      { show_mode: 'list', key: 'product.list_mode', icon: 'list' },
      { show_mode: 'grid', key: 'product.picture_mode', icon: 'grid_view' },
    ] as const
    const rows = modes.map((mode) => ({
      caption: translateKey(mode.key),
      icon: mode.icon,
      isChosen: mode.show_mode === show_mode,
      // Changes only the show mode; the grid getter above reads it from the same settings.
      choose: () => this.sort.change({ show_mode: mode.show_mode }),
    }))
    return [{ title: super.title, icon: 'view_module', rows }, this.sort.fullSortSection]
  }

  override buildListAddMenu(): ActionMenuEntry[] {
    const scan = {
      title: translateKey('common.scan'),
      image: 'scan',
      action: () => void scanCodeAndOpenResult(),
    }
    return [...super.buildListAddMenu(), scan]
  }

  /**
   * Unused boxes go first, so that they are gone before a folder is restored. The owner is
   * restored before the shared loading, as the folder tree depends on the operator. With a box or
   * a customer given by the route, no stored owner is brought back.
   */
  protected override async load() {
    const { boxType, customer } = this.options
    await this.folders.leaveOutUnusedBoxes()
    // The default folder may be one of his.
    if (!boxType && !customer) await this.owner.restore()
    await super.load()
  }

  protected override mayAdd() {
    return mayAddFrom(this.folders.folder)
  }

  /**
   * Gives undefined when no folder was found or chosen, so nothing is begun. Otherwise the folder
   * is filed into the head when the new bill is filled.
   */
  protected override async beginNewBill() {
    const folder = await findFolderForNew(this.folders.folder)
    return folder && { fill: ({ head }: Bill) => head && fileNewProduct(head, folder) }
  }

  protected override createRows(model: ModuleModel, options: BillRowsOptions) {
    const rows = super.createRows(model, options)
    if (rows instanceof ProductRows) {
      // Passed as a function, so rows and their actions see the folder that is open when they ask,
      // not the one at creation.
      rows.folder = () => this.folders.folder
      rows.followReviews(this.signal)
    }
    return rows
  }

  /** What waits for its approval leaves with that. Into a box comes only what somebody puts there, and no copy of it. */
  protected override belongs(row: JsonMap) {
    // In a box, true or false depends only on whether the row is already listed. Elsewhere
    // undefined leaves it undecided: with folder 12 open, a product of type 15 that isn't listed
    // gives undefined, while one of type 12 is judged by the shared rule.
    const { folder } = this.folders
    const isHere = this.rows.has(Number(row.productid))
    if (isBox(folder)) return isHere
    // Another folder may lie below this one.
    const isElsewhere =
      !isHere &&
      !!folder?.productTypeId &&
      !!row.typeid &&
      Number(row.typeid) !== folder.productTypeId
    return isElsewhere || folder?.typeKind === 'tkAudit' ? undefined : super.belongs(row)
  }

  protected override createFilters(): ListFilter[] {
    const { module_id } = this.module
    return [
      new DateRangeFilter(module_id, () => !!this.sort.dateField),
      this.folders,
      // What was made for a customer is the same for everybody.
      ...(this.options.customer ? [] : [this.owner]),
    ]
  }

  /**
   * The order matters: op_code is only a default that the shared query may replace, while cust_id
   * is set last and replaces whatever stood there. Without a customer it is 0.
   */
  protected override buildListQuery(askedAt: Date): JsonMap {
    return {
      op_code: '',
      ...super.buildListQuery(askedAt),
      cust_id: this.options.customer?.id ?? 0,
    }
  }
}
