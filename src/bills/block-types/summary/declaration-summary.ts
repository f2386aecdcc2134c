/*
 * Builds the summary rows of a bill from its goods, and carries changes made in the summary back
 * to them. `load` gets the schemes and fields that both directions need. `summarizeRows` then puts
 * newly built rows in place of the old ones, while `writeBackSummary` finds the goods of each row
 * by the guids that it holds. Both ask the user before they change anything.
 */
import { appendAll } from '@/core/append-all'
import { textOf, type JsonMap } from '@/core/json'
import { translateKey } from '@/core/translations'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { changeRowsTogether } from '@/forms/record/row-models'
import { valuesOfRow } from '@/formulas/page'
import { showConfirmDialog } from '@/ui/dialogs'
import type { ActionMenuEntry } from '@/ui/menus/action-menu'
import { showInfoToast, showWarningToast } from '@/ui/overlay'
import { Page } from '@/ui/page'
import type { EditedBill } from '../../edit/edited-bill'
import type { BillBlock } from '../../model/bill-block'
import { loadSumConditions, type SumScheme } from './sum-conditions'
import { buildSummaryRows, goodsOf, type SumConditionField } from './summary-rows'

/** The goods of a bill as the customs want them. */
export class DeclarationSummary extends Page {
  /**
   * Undefined when no scheme is the default and none was chosen: the goods are then summed up with
   * an empty list of grouping fields.
   */
  scheme: SumScheme | undefined
  private schemes: readonly SumScheme[] = []
  private fields: readonly SumConditionField[] = []

  constructor(
    private readonly block: BillBlock,
    private readonly edited: EditedBill,
  ) {
    super()
  }

  get schemeChoices(): ActionMenuEntry[] {
    return this.schemes.map((scheme) => ({
      title: scheme.scheme_name,
      ...(scheme.scheme_name === this.scheme?.scheme_name && { icon: 'check' }),
      action: () => {
        this.scheme = scheme
      },
    }))
  }

  get mayWriteBack() {
    return this.fields.some(({ is_update }) => is_update)
  }

  /** What was summed up before goes. */
  async summarizeRows() {
    if ((await showConfirmDialog(translateKey('common.summary_confirm'))) !== 'yes') return
    // Fields are also missing until `load` is done. Stopping here keeps the old rows, which would
    // otherwise be removed below.
    if (!this.fields.length) return showInfoToast(translateKey('common.summary_check'))
    const { engine } = this.edited
    // What the goods hold may still follow from what is on its way.
    await engine?.finishCalculation()
    // Read only after the calculation has finished, or the sums could be made of values about to
    // change.
    const goods = this.goods.map(({ data }) => data)
    const rows = buildSummaryRows(goods, this.fields, this.scheme?.fields ?? [])
    await engine?.calculateAfterImport(async (values) => {
      appendAll(
        values,
        changeRowsTogether(() => this.replaceRows(rows)),
      )
    })
  }

  /**
   * Runs inside `changeRowsTogether`, so that the removal and all additions are one change, and
   * returns the values of the new rows for the engine.
   */
  private replaceRows(rows: readonly JsonMap[]) {
    const { block } = this
    block.table.removeAllRows()
    return rows.flatMap((values) => {
      // A key among the built values is not passed on. If no row comes back, it adds no values.
      const row = block.addRecord({ ...values, [block.keyField]: undefined })
      return row ? valuesOfRow(block, row) : []
    })
  }

  /** The goods take over what was changed in the summary. */
  async writeBackSummary() {
    if ((await showConfirmDialog(translateKey('common.write_back_confirm'))) !== 'yes') return
    let isIncomplete = false
    for (const { data } of this.block.table.rows.values()) {
      const guids = new Set(goodsOf(data))
      const goods = this.goods.filter((one) => guids.has(textOf(one.data.recguid)))
      for (const row of goods) this.writeBack(data, row)
      // Once set, the flag stays: one row without goods is enough for the warning, and the rows
      // after it are still written back.
      isIncomplete ||= !goods.length
    }
    // The server need not keep what a stored sum was made of.
    if (isIncomplete) showWarningToast(translateKey('common.write_back_incomplete'))
  }

  private writeBack(summary: JsonMap, row: RecordRowModel) {
    const changed = this.fields.filter(({ to_field_name, from_field_name, is_update }) => {
      // An empty summary value never clears the goods. With "Box" in the goods, "Crate" in the
      // summary is written, while "Box" or nothing is skipped.
      const value = textOf(summary[to_field_name])
      return is_update && value && value !== textOf(row.data[from_field_name])
    })
    if (!changed.length) return
    const write = () => {
      for (const { to_field_name, from_field_name } of changed) {
        row.findFormField(from_field_name)?.setFormFieldValue(summary[to_field_name])
      }
    }
    // A customs code, for example, would empty what else was chosen with it.
    this.edited.rules?.takeUpImport(write, row.fields)
  }

  protected override async load() {
    const { schemes, fields } = await loadSumConditions(this.block.bill)
    this.schemes = schemes
    this.scheme = schemes.find(({ isDefault }) => isDefault)
    this.fields = fields
  }

  private get goods() {
    // A bill without a 'product' part counts as one without goods, so any summary row then leads
    // to the warning when writing back.
    const goods = this.block.bill.findBlock('product')
    return [...(goods?.table.rows.values() ?? [])]
  }
}
