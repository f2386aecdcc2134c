import { isTrue, type JsonMap } from '@/core/json'
import { translateKey } from '@/core/translations'
import { DetailRows } from '@/bills/edit/row-sections/detail-rows'
import type { Bill } from '@/bills/model/bill'
import { showErrorToast, showInfoToast } from '@/ui/overlay'

const isDefault = ({ isdefault }: JsonMap) => isTrue(isdefault)

/** A product has at least one specification, and one of them is its default. */
export class SpecificationRows extends DetailRows {
  protected override copy(specification: JsonMap) {
    return super.copy({ ...specification, isdefault: '0' })
  }

  protected override remove(specifications: readonly JsonMap[]) {
    if (specifications.length === this.list.rows.length) {
      showErrorToast(`${translateKey('product.cannot_be_deleted')}!`)
      return
    }
    super.remove(specifications)
    const [first] = this.block.table.rows.values()
    if (first && specifications.some(isDefault)) {
      void this.changeField(first.data, 'isdefault', true)
    }
  }
}

/** Asked before a product is saved. */
export function hasSpecification({ blocks }: Bill) {
  const isEmpty = blocks.some(({ name, table }) => name === 'spec' && !table.rows.size)
  if (isEmpty) showInfoToast(`${translateKey('product.cannot_be_empty')}!`)
  return !isEmpty
}
