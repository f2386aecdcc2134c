import { markRaw } from 'vue'
import { isTrue } from '@/core/json'
import { onceFor } from '@/core/once'
import { RequestError } from '@/core/requests'
import type { FormField } from '@/forms/record/form-field'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { FormulaEngine, type fetchFormulas } from '@/formulas/engine'
import { valuesOfCopy, valuesOfRow } from '@/formulas/page'
import { pages } from '@/ui/page-stack/pages'
import { BillImporter, type ImportedBill } from '../import/bill-importer'
import type { Bill } from '../model/bill'
import { withBlocksBelow, type BillBlock } from '../model/bill-block'
import type { RecordValues } from '../model/module'
import { findKind } from '../model/record-kinds'
import { copyGoodsPictures } from '../product-images/copy-pictures'
import { BillRules } from '../rules/bill-rules'
import { setUpFields } from '../model/field-setups'
import { keepFreeGoods } from '../rules/goods-prices'
import {
  applyLocks,
  lockFields,
  numberField,
  offerChoices,
  prepareRecord,
  prepareToRead,
} from '../rules/prepare-record'
import { rulesOfRows } from '../rules/row-rules'
import { copyWhatIsBelow, valuesForCopy } from './copy-bill'
import { RowEditRouteArgs } from './row-edit-args'

/** Fills the record from others, before anything follows from what it holds. */
export type FillBill = (edited: EditedBill) => void | Promise<void>

interface BeginningOfBill {
  fill?: FillBill | undefined
  kind?: string | undefined
  values?: RecordValues | undefined
  /** Asked for with the record. */
  formulas?: ReturnType<typeof fetchFormulas> | undefined
}

/** A bill that somebody edits, with all that keeps its values right. */
export class EditedBill implements ImportedBill {
  /** Fills the bill from other records. */
  readonly imports = new BillImporter(this)
  /** Missing where nobody changes its fields. */
  engine: FormulaEngine | undefined
  rules: BillRules | undefined
  isClosed = false
  private readonly preparedRows = new WeakMap<RecordRowModel, Promise<void>>()

  constructor(
    readonly bill: Bill,
    /** Whether all of it is only looked at. */
    readonly isReadOnly: boolean,
  ) {
    markRaw(this)
  }

  get head() {
    const { head } = this.bill
    if (!head) throw new Error('there is no record')
    return head
  }

  /** Opens the record itself for changes. `kind`: what a new one is, where the module has several kinds. */
  async open({ fill, kind, values, formulas }: BeginningOfBill = {}) {
    const { bill, head } = this
    const { module } = bill.model
    for (const { table } of bill.blocks) {
      for (const row of table.rows.values()) row.attachRowToOwner(head)
    }
    const given = Object.entries(head.isNew ? { ...findKind(module, kind)?.values, ...values } : {})
    setUpFields(head, Object.fromEntries(given.map(([name, value]) => [name, { value }])))
    // The form need not have fields for all of them.
    const others = given.filter(([name]) => !head.findFormField(name))
    Object.assign(head.data, Object.fromEntries(others))
    this.engine = new FormulaEngine(bill, module.formulaKind, module.module_id)
    keepFreeGoods(bill, this.engine)
    await this.engine.loadFormulas(formulas).catch((error: unknown) => {
      const isRefused = error instanceof RequestError && !error.isLost
      if (!module.mayLackFormulas || !isRefused) throw error
      return this.engine?.start([])
    })
    await fill?.(this)
    // The kind of a copy decides which numbers it has.
    await this.numberHead()
    const isFilled = head.isModified
    const rules = module.head ?? {}
    await prepareRecord(head, rules, { bill })
    await applyLocks(head, rules, { bill })
    this.rules = new BillRules(bill, this.imports, this.engine)
    if (head.isNew) {
      await head.applyDefaultValues()
      await this.rules.fillFirstRates()
      if (head.isCopy) await this.followNewValues()
      // What the page has filled in by itself is nothing that the user could lose.
      head.applyFormData(Object.fromEntries(others.map(([name]) => [name, head.data[name]])))
      head.isUnsaved = isFilled
    }
    await this.openCards()
    await this.prepareCopies()
    if (this.isClosed) this.close()
  }

  /** Lets what somebody else has filled in have the consequences that it would have from the user. */
  async followFilling() {
    const { bill, head, rules } = this
    if (head.isNew) rules?.followValues(head, { bill })
    for (const block of bill.blocks.filter(({ isCard }) => !isCard)) {
      for (const row of block.table.rows.values()) {
        if (!row.isNew) continue
        await this.prepareRow(block, row)
        rules?.followValues(row, { bill, block })
      }
    }
  }

  /** Makes a row ready for the user each time he comes to it. */
  async prepareRow(block: BillBlock, row: RecordRowModel) {
    await onceFor(this.preparedRows, row, () => this.makeRowEditable(block, row))
    if (this.mayChange(block, row)) {
      await applyLocks(row, rulesOfRows(block.kind), { bill: this.bill, block })
    }
  }

  /** `options`: where the user has to mend something, or that the row is gone again if he leaves it as it is. */
  openRow(block: BillBlock, rowId: number, options?: RowEditRouteArgs['options']) {
    return pages.push('/row/edit', new RowEditRouteArgs(this, block, rowId, options))
  }

  close() {
    this.isClosed = true
    this.engine?.disposeFormulaEngine()
    this.rules?.dispose()
  }

  /**
   * Puts in a copy of a row with all that belongs to it. The sums of the bill hear of it, and what it holds itself stays.
   * Answers whether it is there.
   */
  copyRow(block: BillBlock, from: RecordRowModel, parent?: RecordRowModel, signal?: AbortSignal) {
    const copying = this.putInCopy(block, from, parent, signal)
    // A save would store the copy without its part of the sums.
    this.head.saveAfter(copying)
    return copying
  }

  private async putInCopy(
    block: BillBlock,
    from: RecordRowModel,
    parent?: RecordRowModel,
    signal?: AbortSignal,
  ) {
    // The data of a product that was just chosen may still be on their way, and formulas wait for all that is.
    await Promise.all([from.finish(), parent?.settle()])
    await this.engine?.finishCalculation()
    const values = { ...valuesForCopy(block, from.data), ...block.kind.copiedWith }
    const to = signal?.aborted ? undefined : block.addCopy(values, parent)
    if (!to) return false
    const copied = [{ block, from, to }]
    try {
      copied.push(...(await copyWhatIsBelow(block, { from, to })))
      for (const { block: part, to: row } of copied) await this.prepareRow(part, row)
      signal?.throwIfAborted()
    } catch (error) {
      // It would lack what it needs, and the sums of the bill would lack it.
      block.removeRecords(to.recordId)
      throw error
    }
    // The data of a product that lack in the one row lack in the other, too.
    this.rules?.takeUpImport(() => {
      for (const field of from.fields.filter(({ isUnanswered }) => isUnanswered)) {
        to.findFormField(field.field_name)?.takeOver(field)
      }
    })
    const { engine } = this
    await engine?.calculateAfterImport(async (written) => {
      const isCalculated = (field: FormField) => engine.isCalculated(field)
      written.push(...copied.flatMap((copy) => valuesOfCopy(copy.block, copy, isCalculated)))
    })
    await copyGoodsPictures(block, block, [{ from, to }])
    return true
  }

  /** What a copy doesn't take over begins anew, and so does what is worked out from it. */
  private async followNewValues() {
    const { bill, head, engine } = this
    await engine?.calculateAfterImport(async (written) => {
      const values = valuesOfRow(bill, head)
      written.push(...values.filter(({ fieldName }) => !(fieldName in head.received)))
    })
  }

  /** What formulas and rules find out for the parts with one record doesn't wait for the user to come there. */
  private async openCards() {
    const { head, bill } = this
    // A record that was stored without goods has no costs yet.
    const isMissed = ({ isLoaded, table, kind }: BillBlock) =>
      isLoaded && !table.rows.size && !!kind.formulaKey
    const cards = bill.blocks.filter((block) => block.isCard && (head.isNew || isMissed(block)))
    for (const block of cards) {
      await block.load()
      const card = block.openCard()
      const isFollowed = !head.isNew || !!rulesOfRows(block.kind).follow
      if (card && isFollowed) await this.prepareRow(block, card)
    }
  }

  /** Rows that nobody opens need their numbers, too. */
  private async prepareCopies() {
    for (const block of withBlocksBelow(this.bill.blocks)) {
      for (const row of block.table.rows.values()) if (row.isCopy) await this.prepareRow(block, row)
    }
  }

  private async makeRowEditable(block: BillBlock, row: RecordRowModel) {
    const { kind } = block
    const { isModified, received } = row
    const wasChanged = this.bill.isModified
    const place = { bill: this.bill, block }
    offerChoices(row, kind.choices)
    row.attachRowToOwner(row.owner ?? block.ownerOf(row) ?? this.head)
    if (this.isReadOnly) return prepareToRead(row, rulesOfRows(kind), place)
    if (!this.mayChange(block, row)) return lockFields(row)
    await prepareRecord(row, rulesOfRows(kind), place)
    const kindOfRow = row.findFormField(kind.additions?.field)
    if (kindOfRow?.value !== undefined) kindOfRow.is_readonly = true
    // The user may have given it up meanwhile.
    if (block.table.rows.get(row.recordId) !== row) return
    if (row.isNew) await row.applyDefaultValues()
    if (!block.isCard || !row.isNew || isModified) return
    if (!this.head.isNew) await this.engine?.calculateRow(block, row)
    // A card that the user only looks at is no change of his.
    row.applyFormData(received)
    if (!this.head.isNew && !wasChanged) this.takeBackResults()
  }

  /** Nor is what formulas have made of that card elsewhere, unless he has changed something meanwhile. */
  private takeBackResults() {
    const { bill, engine } = this
    const tables = withBlocksBelow(bill.blocks).map(({ table }) => table)
    const hasOtherRows = tables.some(
      ({ rows, removedRows }) =>
        removedRows.size > 0 || [...rows.values()].some(({ isUnsaved }) => isUnsaved),
    )
    const fields = bill.recordsToSave.flatMap((row) =>
      row.fields.filter(({ assigned }) => assigned),
    )
    if (hasOtherRows || !fields.every((field) => engine?.isCalculated(field))) return
    for (const field of fields) field.setFieldValue(field.loadedValue)
  }

  /** Also rows that only come by themselves can be changed. */
  mayChange(block: BillBlock, { owner }: RecordRowModel) {
    return !this.isReadOnly && !block.isReadOnly && !block.isLockedBelow(owner)
  }

  private async numberHead() {
    const { bill, head } = this
    const { fields, module_id, numbers } = bill.model.module
    const own = typeof numbers === 'function' ? await numbers(head.data, bill) : numbers
    const field = numberField(head, fields.bill_no, { module_id, rule: 0, ...own })
    if (field && !head.isNew && isTrue(head.data[fields.auto_no])) field.is_readonly = true
  }
}
