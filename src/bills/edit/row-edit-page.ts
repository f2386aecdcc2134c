import { nextTick } from 'vue'
import { translateKey } from '@/core/translations'
import { editorKindOf } from '@/forms/fields/editor-kind'
import type { FormField } from '@/forms/record/form-field'
import type { FieldValue } from '@/forms/fields/types'
import { revealField } from '@/forms/form-view/reveal-field'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { showConfirmDialog } from '@/ui/dialogs'
import { showErrorSnackBar } from '@/ui/overlay'
import { waitForResult } from '@/ui/overlay/run-operation'
import { Page } from '@/ui/page'
import { withBlocksBelow } from '../model/bill-block'
import { waitsForCurrency } from '../rules/goods-prices'
import { rememberBill } from './bill-state'
import type { RowEditRouteArgs } from './row-edit-args'
import { findRowMistake } from './checks'

const isToFill = (field: FormField) =>
  field.required && !field.is_readonly && !field.value && !!editorKindOf(field)

/**
 * One row of a part. What is changed here counts at once, also for the sums of the bill; the server hears of it when the
 * bill is saved.
 */
export class RowEditPage extends Page {
  /** The row in front; the user can go on to the others of the part. */
  row: RecordRowModel
  /** What it held when the user came to it. */
  private before = new Map<string, FieldValue>()
  /** Puts the whole bill back to where it was then. */
  private takeBack: (() => void) | undefined
  private isAdded: boolean
  /** Whether the user is content with what the app has proposed in a new row. */
  private isAccepted = false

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
    return this.args.edited.bill
  }

  get isReadOnly() {
    return !this.args.edited.mayChange(this.block, this.row)
  }

  get nextRow() {
    const { block, row } = this
    const owner = block.ownerOf(row)?.data
    const rows = [...block.table.rows.values()].filter(({ data }) => block.belongsTo(data, owner))
    return rows[rows.indexOf(row) + 1]
  }

  protected override async load() {
    const { row, block } = this
    await this.settle()
    if (this.closed) return
    if (this.isAdded) this.takeBack = this.remember(row)
    await this.args.edited.prepareRow(block, row)
    // What follows from a proposal is none of the user's doing.
    await row.settle()
    if (!this.closed) this.begin()
  }

  override async start() {
    await super.start()
    const mistaken = this.row.findFormField(this.args.options.fieldName)
    if (mistaken) this.row.showsMessages = true
    this.showPlaceToFill(mistaken)
  }

  override close() {
    super.close()
    this.end()
  }

  /** Answers whether the row may be left: what is wrong in it is mended or given up. */
  async confirmLeave() {
    if (this.isReadOnly) return true
    const mistake = this.findMistake()
    const isDiscarded = async () =>
      (await showConfirmDialog(translateKey('common.discard_change_confirm'))) === 'yes'
    if (!this.isChanged) {
      if (this.isAdded) await this.giveUp()
    } else if (!mistake) this.keep()
    else if (await isDiscarded()) await this.giveUp()
    // It can have been mended by what came while he was asked.
    else if (this.checkRow()) this.keep()
    else return false
    return true
  }

  /** The user is done with the row. Answers whether it is as it should be. */
  finishRow() {
    const { row, isAdded } = this
    const isProposed = (field: FormField) =>
      !field.is_readonly && !!field.text && !!editorKindOf(field)
    this.isAccepted = isAdded && !row.fields.some(isToFill) && row.fields.some(isProposed)
    return this.checkRow()
  }

  /** Answers whether the row is as it should be. Whoever means to have finished it is shown what is wrong. */
  checkRow() {
    const mistake = this.findMistake()
    if (!mistake) return true
    showErrorSnackBar(mistake.message)
    revealField(mistake.field)
    return false
  }

  async openNextRow() {
    const { nextRow } = this
    if (!nextRow || !this.checkRow()) return
    const isReady = await waitForResult(async () => {
      await this.settle()
      await this.args.edited.prepareRow(this.block, nextRow)
      return true
    })
    if (!isReady || this.closed || !(await this.confirmLeave())) return
    this.end()
    this.row = nextRow
    this.isAdded = false
    this.begin()
    this.showPlaceToFill()
  }

  /** Whether the user has done something to the row, or to what belongs to it. */
  private get isChanged() {
    const { row, block } = this
    if (this.loadState !== 'ready') return false
    return (
      this.isAccepted ||
      this.changedFields.length > 0 ||
      (this.isAdded && block.childBlocks.some((child) => child.hasAdditionsTo(row.data)))
    )
  }

  private get changedFields() {
    const { row, before } = this
    return row.fields.filter(({ field_name, value }) => value !== before.get(field_name))
  }

  private findMistake() {
    if (this.isReadOnly || !this.isChanged) return undefined
    const mayLack = (field: FormField) => waitsForCurrency(field, this.bill)
    return findRowMistake(this.row, this.block.caption_detail, mayLack)
  }

  /** In a new row the user begins where only he knows what to write. */
  private showPlaceToFill(mistaken?: FormField) {
    const { row } = this
    const place = mistaken ?? (row.isNew ? row.fields.find(isToFill) : undefined)
    if (place) void nextTick(() => revealField(place))
  }

  /** What still follows from earlier choices, in whatever record, would be taken back with the changes of this row. */
  private async settle() {
    const { table, blocks } = this.bill
    const tables = [table, ...withBlocksBelow(blocks).map((block) => block.table)]
    const records = tables.flatMap(({ rows }) => [...rows.values()])
    await Promise.all(records.map((record) => record.settle()))
  }

  private begin() {
    const { row, block } = this
    this.before = new Map(row.fields.map(({ field_name, value }) => [field_name, value]))
    if (!this.isAdded) this.takeBack = this.remember()
    block.currentRowModel = row
  }

  /** Answers what puts all back to where it is now. */
  private remember(added?: RecordRowModel) {
    const restoreFormulas = this.args.edited.engine?.remember()
    const restoreBill = rememberBill(this.bill, this.block, added)
    return () => {
      restoreFormulas?.()
      restoreBill()
    }
  }

  private end() {
    this.block.currentRowModel = undefined
  }

  private keep() {
    const { row, block, isAdded, changedFields } = this
    row.isUnsaved ||= row.isNew
    const owner = block.ownerOf(row)
    if (owner) block.kind.afterChange?.(block, owner, isAdded ? undefined : changedFields)
  }

  /** An added row goes again, another one is as it was, and so is all that has followed from it. */
  private async giveUp() {
    const { row, block, takeBack } = this
    if (!takeBack) return this.dropUnready()
    const goOn = this.args.edited.rules?.giveUp()
    await waitForResult(() => this.settle())
    if (this.isAdded) block.removeRecords(row.recordId)
    for (const field of row.fields) field.forgetTypedText()
    takeBack()
    // What watches the rows takes this for one more change.
    await nextTick()
    takeBack()
    goOn?.()
  }

  /** Nothing has followed from a row that was still to come, so nothing follows when it goes. */
  private dropUnready() {
    const takeBack = this.remember(this.row)
    this.block.removeRecords(this.row.recordId)
    takeBack()
  }
}
