import { nextTick } from 'vue'
import { translateKey } from '@/core/translations'
import type { FieldValue } from '@/forms/fields/types'
import { revealField } from '@/forms/form-view/reveal-field'
import type { RecordRowModel } from '@/forms/record-row/record-row-model'
import { FieldRuleRunner } from '@/formulas/field-rules'
import { showConfirmDialog } from '@/ui/dialogs'
import { showErrorSnackBar } from '@/ui/overlay'
import { Page } from '@/ui/page'
import type { RowEditRouteArgs } from '../model/route-args'
import { findRowMistake } from './checks'
import { productRules } from './row-sections/product-rules'

/**
 * One row of a part. What is changed here counts at once, also for the sums of the bill; the server hears of it when the
 * bill is saved.
 */
export class RowEditPage extends Page {
  /** The row in front; the user can go on to the others of the part. */
  row: RecordRowModel
  /** What it held when the user came to it. */
  private before = new Map<string, FieldValue>()
  private rules: FieldRuleRunner | undefined
  private isAdded: boolean

  constructor(private readonly args: RowEditRouteArgs) {
    super()
    const row = args.block.table.rows.get(args.rowId)
    if (!row) throw new Error('the row is gone')
    this.row = row
    this.isAdded = !!args.options.isAdded
  }

  get block() {
    return this.args.block
  }

  get bill() {
    return this.args.page.bill
  }

  get isReadOnly() {
    return this.args.page.isReadOnly
  }

  get nextRow() {
    const rows = [...this.block.table.rows.values()]
    return rows[rows.indexOf(this.row) + 1]
  }

  protected override async load() {
    const { page, block, options } = this.args
    await page.prepareRow(block, this.row)
    this.begin()
    const field = this.row.findFormField(options.fieldName)
    if (!field) return
    this.row.showsMessages = true
    void nextTick(() => revealField(field))
  }

  override close() {
    super.close()
    this.end()
  }

  /** Answers whether the row may be left: what is wrong in it is mended or given up. */
  async confirmLeave() {
    if (this.isReadOnly) return true
    const isChanged = this.row.fields.some((field) => field.value !== this.before.get(field.field_name))
    if (!isChanged) {
      this.giveUp()
      return true
    }
    const mistake = findRowMistake(this.row, this.block.caption_detail)
    if (!mistake) {
      this.row.isUnsaved ||= this.row.isNew
      return true
    }
    if ((await showConfirmDialog(translateKey('common.discard_change_confirm'))) === 'yes') {
      this.giveUp()
      return true
    }
    showErrorSnackBar(mistake.message)
    revealField(mistake.field)
    return false
  }

  async openNextRow() {
    const { nextRow } = this
    if (!nextRow || !(await this.confirmLeave())) return
    this.end()
    this.row = nextRow
    this.isAdded = false
    await this.args.page.prepareRow(this.block, nextRow)
    this.begin()
  }

  private begin() {
    const { kind } = this.block
    this.before = new Map(this.row.fields.map(({ field_name, value }) => [field_name, value]))
    this.block.currentRowModel = this.row
    if (this.isReadOnly) return
    const rules = { ...(kind.productImageKind && productRules), ...kind.rows?.rules }
    this.rules = new FieldRuleRunner(this.row, rules)
  }

  private end() {
    this.rules?.dispose()
    this.block.currentRowModel = undefined
  }

  private giveUp() {
    if (this.isAdded) this.block.table.removeListRow(this.row.recordId)
    else for (const field of this.row.fields) restoreFieldValue(field, this.before.get(field.field_name))
  }
}
