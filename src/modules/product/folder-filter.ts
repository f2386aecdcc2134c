/*
 * Keeps the choice of a folder or box for the product list and turns it into query fields. The
 * choice itself lives in the tree; title, restoring and query all read it from there through one
 * getter, so they can't disagree. The constructor may set a first choice from the route's options,
 * and the panel hands the same tree to the component that changes it. Which boxes are left out
 * depends on system options and a right, read when the list loads.
 */
import { h } from 'vue'
import { translateKey } from '@/core/translations'
import type { ListFilter } from '@/ui/filter-bar/list-filter'
import type { BillListRouteArgs } from '@/bills/model/route-args'
import {
  productTypeToMap,
  type ProductType,
  type TypeKind,
} from '@/dict/product-types/product-type'
import {
  ProductTypeTree,
  type ProductTypeTreeOptions,
} from '@/dict/product-types/product-type-tree'
import ProductTypeList from '@/dict/product-types/ProductTypeList.vue'
import { readSystemOption } from '@/dict/system-options'
import { hasUserRight } from '@/bills/rights'
import { BOXES_OPTION } from './product-actions'

const APPROVAL_OPTION = 50116
const SEES_RECYCLE_BIN = 50103

/** In which folder the products lie. */
export class FolderFilter implements ListFilter {
  private readonly tree: ProductTypeTree

  get folder() {
    return this.tree.selected?.type
  }

  /**
   * An asked-for approval box goes before a customer: with both given, the box is looked up and
   * the choice is not cleared. If no root has that kind, nothing is selected.
   */
  constructor(
    options: Omit<ProductTypeTreeOptions, 'customer' | 'stacked'>,
    { boxType, customer }: BillListRouteArgs['options'] = {},
  ) {
    const place = customer && { customer, preferenceKey: '' }
    this.tree = new ProductTypeTree({ ...options, ...place, stacked: true })
    if (boxType === 'bmUnAudit') {
      this.tree.selected = this.tree.roots.find(({ type }) => type.typeKind === 'tkAudit')
    } else if (customer) this.tree.chooseNone()
  }

  get title() {
    const { folder } = this
    // The list's own title says whose it is.
    if (folder && isOfCustomer(folder)) return translateKey('product.customer_directory')
    return folder?.typeName ?? translateKey('product.select_directory')
  }

  /** Boxes that the company does without, or the user may not see, are not offered. */
  async leaveOutUnusedBoxes() {
    this.tree.leaveOut(await listUnusedBoxes())
  }

  /**
   * A customer's own top folder (level 0) stays chosen; with any other choice, or none, the tree
   * starts anew.
   */
  async restore() {
    if (!this.folder || !isOfCustomer(this.folder)) await this.tree.start()
  }

  /** For products of somebody else, who has other folders. */
  startOver() {
    this.tree.startOver()
  }

  /**
   * With nothing chosen both fields are 0, not absent.
   */
  toQuery() {
    const { folder } = this
    return {
      product_type: folder?.productTypeId ?? 0,
      type_kind: folder ? productTypeToMap(folder).typeKind : 0,
    }
  }

  panel(done: () => void) {
    return h(ProductTypeList, { tree: this.tree, onChoose: done })
  }
}

/** All that was made for a customer. */
const isOfCustomer = ({ typeKind, level }: ProductType) => typeKind === 'tkCustomer' && !level

async function listUnusedBoxes() {
  // The results come in the order of the two options, so both lists must be kept in step. A
  // missing value counts as 0, which leaves its boxes out.
  const [boxes = 0, approval = 0] = await Promise.all(
    [BOXES_OPTION, APPROVAL_OPTION].map(readSystemOption),
  )
  // With boxes 2 and approval 0, tkTask is used while tkShop and tkAudit are returned to be left
  // out; tkRecycle depends on the right alone.
  const kinds: [TypeKind, isUsed: boolean][] = [
    ['tkShop', boxes === 1 || boxes === 3],
    ['tkTask', boxes === 2 || boxes === 3],
    ['tkAudit', approval === 1 || approval === 2],
    ['tkRecycle', hasUserRight(SEES_RECYCLE_BIN)],
  ]
  return kinds.flatMap(([kind, isUsed]) => (isUsed ? [] : [kind]))
}
