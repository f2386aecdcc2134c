import { h } from 'vue'
import type { JsonMap } from '@/core/json'
import { BillListPage } from '@/bills/list/bill-list-page'
import { DateRangeFilter, type ListFilter } from '@/bills/list/list-filter'
import { OperatorFilter } from '@/bills/list/operator-filter'
import type { SortMenuSection } from '@/bills/list/sort-filter-menu'
import { productTypeToMap } from '@/dict/product-types/product-type'
import { ProductTypeTree } from '@/dict/product-types/product-type-tree'
import ProductTypeList from '@/dict/product-types/ProductTypeList.vue'

/** In which folder the products lie. */
class FolderFilter implements ListFilter {
  private readonly tree: ProductTypeTree

  constructor(preferenceKey: string) {
    this.tree = new ProductTypeTree({ mode: 'smAll', stacked: true, preferenceKey })
  }

  get title() {
    return this.tree.selected?.type.typeName ?? ''
  }

  restore() {
    return this.tree.start()
  }

  toQuery() {
    const type = this.tree.selected?.type
    return {
      product_type: type?.productTypeId ?? 0,
      type_kind: type ? productTypeToMap(type).typeKind : 0,
    }
  }

  panel(done: () => void) {
    return h(ProductTypeList, { tree: this.tree, onChoose: done })
  }
}

export class ProductListPage extends BillListPage {
  override get menuSections(): readonly SortMenuSection[] {
    return [this.sort.sortSection]
  }

  protected override createFilters(): ListFilter[] {
    const { module_id } = this.module
    return [
      new DateRangeFilter(module_id, () => !!this.sort.dateField),
      new FolderFilter(this.session.preferenceKey(module_id, 'box_select')),
      new OperatorFilter(module_id, { single: true }),
    ]
  }

  protected override buildListQuery(): JsonMap {
    const { op_codes, ...query } = super.buildListQuery()
    return { ...query, cust_id: 0, op_code: Array.isArray(op_codes) ? op_codes[0] : '' }
  }
}
