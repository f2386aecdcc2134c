import { h } from 'vue'
import type { JsonMap } from '@/core/json'
import { translateKey } from '@/core/translations'
import { BillListPage } from '@/bills/list/bill-list-page'
import { DateRangeFilter, type ListFilter } from '@/bills/list/list-filter'
import { OperatorFilter } from '@/bills/list/operator-filter'
import type { SortMenuSection } from '@/bills/list/sort-filter-menu'
import type { BoxType } from '@/bills/model/list-boxes'
import { productTypeToMap } from '@/dict/product-types/product-type'
import { ProductTypeTree } from '@/dict/product-types/product-type-tree'
import ProductTypeList from '@/dict/product-types/ProductTypeList.vue'
import type { ActionMenuEntry } from '@/ui/menus/action-menu'
import { scanCodeAndOpenResult } from './product-search-page'

/** In which folder the products lie. */
class FolderFilter implements ListFilter {
  private readonly tree: ProductTypeTree

  constructor(preferenceKey: string, boxType: BoxType | undefined) {
    this.tree = new ProductTypeTree({ mode: 'smAll', stacked: true, preferenceKey })
    if (boxType !== 'bmUnAudit') return
    this.tree.selected = this.tree.roots.find(({ type }) => type.typeKind === 'tkAudit')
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

  override buildListAddMenu(): ActionMenuEntry[] {
    const scan = {
      title: translateKey('common.scan'),
      image: 'scan',
      action: () => void scanCodeAndOpenResult(),
    }
    return [...super.buildListAddMenu(), scan]
  }

  protected override createFilters(): ListFilter[] {
    const { module_id } = this.module
    return [
      new DateRangeFilter(module_id, () => !!this.sort.dateField),
      new FolderFilter(this.session.preferenceKey(module_id, 'box_select'), this.options.boxType),
      new OperatorFilter(module_id, { single: true }),
    ]
  }

  protected override buildListQuery(): JsonMap {
    const { op_codes, ...query } = super.buildListQuery()
    return { ...query, cust_id: 0, op_code: Array.isArray(op_codes) ? op_codes[0] : '' }
  }
}
