import type { JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { BillViewPage } from '@/bills/view/bill-view-page'
import { productTypeToMap } from '@/dict/product-types/product-type'
import type { FieldDefinition } from '@/forms/fields/definition'
import { schemeOf } from './product-head'
import { ProductRows } from './product-rows'
import { loadSchemeFilter } from './product-schemes'

export class ProductViewPage extends BillViewPage {
  override hiddenFields: readonly string[] = []

  /** What the user may do with the product also depends on the folder that he has found it in. */
  override get recordQuery(): JsonMap {
    const { opener } = this.args
    const folder = opener instanceof ProductRows ? opener.folder() : undefined
    return folder ? { type_kind: productTypeToMap(folder).typeKind } : {}
  }

  protected override async load() {
    await super.load()
    // Without it the product can be read all the same.
    this.hideFieldsOfOthers().catch(debugLog)
  }

  /** Fields of other kinds of products. */
  private async hideFieldsOfOthers() {
    const { head } = this.bill
    const isOfScheme = await loadSchemeFilter(head && (await schemeOf(head)))
    const isOther = (field: FieldDefinition) => field.is_custom && isOfScheme?.(field) === false
    const namesOf = (fields: readonly FieldDefinition[]) =>
      fields.filter(isOther).map(({ field_name }) => field_name.toLowerCase())
    this.hiddenFields = namesOf(this.bill.forms.view.definitions)
    for (const block of this.bill.blocks) {
      if (block.name === 'spec') block.hiddenFields = namesOf(block.forms.view.definitions)
    }
  }
}
