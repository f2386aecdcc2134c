/*
 * Collects the conditions for a stock copy and has the server make it. Loading builds the scheme
 * and ties the product field to a picker, whose choice is kept beside the scheme; nothing may ask
 * for the scheme before that. A run checks that a warehouse is given, turns the filled fields into
 * a query and reads the type of the answer. If a copy exists already, the user is asked, and a yes
 * starts the same run again with type 1.
 */
import { isTrue, textOf, type JsonMap } from '@/core/json'
import { currentSession } from '@/core/session'
import { asQuestion, translateKey } from '@/core/translations'
import type { QueryScheme } from '@/bills/conditions/query-scheme'
import type { FormField } from '@/forms/record/form-field'
import { showConfirmDialog } from '@/ui/dialogs'
import { showWarningToast } from '@/ui/overlay'
import { runOperation } from '@/ui/overlay/run-operation'
import { Page } from '@/ui/page'
import {
  filledConditions,
  makeScheme,
  pickProductsForQuery,
  type Condition,
} from '@/warehouse/conditions'

const conditions: readonly Condition[] = [
  { name: 'storage_id', caption: 'warehouse.inventory_warehouse', dictionary: 'DictStorage' },
  { name: 'all_storage', caption: 'warehouse.all_warehouses', type: 'flag' },
  {
    name: 'location_id',
    caption: 'warehouse.inventory_location',
    dictionary: 'Dict_Location',
    isMultiple: true,
    parent: 'storage_id',
  },
  { name: 'product_type_id', caption: 'warehouse.product_list', dictionary: 'DictProductDir' },
  { name: 'bson_product_type', caption: 'warehouse.include_subdirectories', type: 'flag' },
  { name: 'product_list', caption: 'warehouse.inventory_of_goods', editor: 'etSelectKey' },
  { name: 'baccurate_spec', caption: 'warehouse.accurate_to_specification', type: 'flag' },
  { name: 'bstopp_roduct', caption: 'warehouse.filter_deactivated_products', type: 'flag' },
  { name: 'check_date_begin', caption: 'warehouse.start_count_date', type: 'date' },
  { name: 'check_date_end', caption: 'warehouse.end_stocktaking_date', type: 'date' },
]

/** What the server has done. */
const answers = { copied: '0', copiedBefore: '1', refused: '2' }

/** Says what of the stock is to be counted: the server makes a copy of it. */
export class CountingCopyPage extends Page {
  /**
   * Set by the picker's callback. The query takes the specifications from here, not from the value
   * of the field.
   */
  private products: readonly JsonMap[] = []
  private loaded: QueryScheme | undefined
  /**
   * Set while a request is under way, so that a second tap doesn't start another copy.
   */
  private isCopying = false

  get scheme() {
    if (!this.loaded) throw new Error('the conditions are not loaded')
    return this.loaded
  }

  protected override async load() {
    this.loaded = await makeScheme(conditions)
    pickProductsForQuery(this.fieldOf('product_list'), (products) => (this.products = products))
  }

  async runCountingCopy({ again = false } = {}) {
    if (this.isCopying) return
    // Either a warehouse is chosen or the flag for all of them is set; with neither nothing is
    // sent.
    if (!this.fieldOf('storage_id')?.value && !isTrue(this.fieldOf('all_storage')?.value)) {
      return showWarningToast(translateKey('warehouse.cannot_be_empty'))
    }
    this.isCopying = true
    const data = { type: again ? 1 : 0, ...this.buildQuery() }
    let wasCopied = false
    const copy = async () => {
      const answer = await currentSession().writeData('check/copy', { data })
      const type = textOf(answer?.type)
      wasCopied = type === answers.copiedBefore
      // Type 0 returns true. Type 1 returns false and leaves `wasCopied` set, which leads to the
      // question below. Other types throw, and 2 has its own message.
      if (wasCopied || type === answers.copied) return !wasCopied
      const isRefused = type === answers.refused
      throw new Error(translateKey(isRefused ? 'warehouse.un_audit_warehouse' : 'common.failed'))
    }
    await runOperation(copy, {
      done: translateKey('warehouse.copy_library_successfully'),
      unanswered: translateKey('common.may_be_done'),
    })
    // Has to come before the question: the repeated run would return at once while the flag is
    // set.
    this.isCopying = false
    if (!wasCopied) return
    const question = asQuestion(translateKey('warehouse.has_been_copied'))
    if ((await showConfirmDialog(question)) === 'yes') await this.runCountingCopy({ again: true })
  }

  private buildQuery(): JsonMap {
    const filled = filledConditions(this.scheme)
    return Object.fromEntries(filled.map((field) => [field.field_name, this.toSentValue(field)]))
  }

  private toSentValue({ field_name, fieldType, value, selectedItems }: FormField) {
    // Fields keep the captions of some dictionaries.
    const keys = selectedItems.map(({ key }) => key)
    switch (field_name) {
      case 'storage_id':
      case 'product_type_id':
        // A single number, though the selection is a list: key '12' goes out as 12.
        return Number(keys[0])
      case 'location_id':
        return keys
      case 'product_list':
        return this.products.map(({ productspecid }) => textOf(productspecid))
      default:
        // Flags become real booleans, while dates go out as the field holds them.
        return fieldType === 'ftBool' ? isTrue(value) : value
    }
  }

  private fieldOf(name: string) {
    return this.scheme.row.findFormField(name)
  }
}
