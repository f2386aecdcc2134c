import { nextTick } from 'vue'
import { textOf } from '@/core/json'
import { onceFor } from '@/core/once'
import { currentSession } from '@/core/session'
import { translateKey, withVerb } from '@/core/translations'
import { AutoNumberField } from '@/forms/auto-numbers/auto-number-field'
import type { FormField } from '@/forms/fields/form-field'
import { revealField } from '@/forms/form-view/reveal-field'
import type { RecordRowModel } from '@/forms/record-row/record-row-model'
import { FormulaEngine } from '@/formulas/engine'
import { FieldRuleRunner } from '@/formulas/field-rules'
import type { ImportFieldValue } from '@/formulas/page'
import { showSaveConfirmDialog } from '@/ui/dialogs'
import {
  dismissLoading,
  showErrorSnackBar,
  showFailure,
  showInfoToast,
  showLoading,
  showSuccessToast,
} from '@/ui/overlay'
import { Page } from '@/ui/page'
import { pages } from '@/ui/page-stack/pages'
import { BillImporter } from '../import/bill-importer'
import { Bill, type BillBlock } from '../model/bill'
import type { BillModule } from '../model/module'
import { getOrCreateModuleModel } from '../model/module-model'
import {
  BillViewRouteArgs,
  RowEditRouteArgs,
  type BillEditRouteArgs,
  type SourceBillSpec,
} from '../model/route-args'
import { mayEditRecord } from '../rights'
import { carryChanges, copyBill } from './carry-changes'
import { findMistake, type Mistake } from './checks'
import { lockFields, offerChoices, prepareRecord } from './edited-record'
import { outerSizeRules } from './outer-size'
import { rulesOfRows } from './row-sections/product-rules'
import { BillSaver } from './save/bill-saver'
import { operationLogSettings } from './save/change-log'

const NEW_BILL = -1

interface EditedBill {
  bill: Bill
  mayEdit: boolean
  /** Missing where nobody changes its fields. */
  engine?: FormulaEngine
  rules?: FieldRuleRunner
}

type FillBill = (bill: Bill, engine?: FormulaEngine) => void | Promise<void>

/** One record with all its parts, to change or to make. What a module does otherwise, its own page class overrides. */
export class BillEditPage extends Page {
  /** What is in front: 0 is the record itself, then come its parts. */
  tab = 0
  /** Counts the versions of the record that the page has shown. */
  generation = 0
  saving = false
  protected readonly session = currentSession()
  /** Fills the record from others. */
  readonly imports = new BillImporter(this)
  private edited: EditedBill | undefined
  private readonly preparedRows = new WeakMap<RecordRowModel, Promise<void>>()
  private readonly saver = new BillSaver(this)

  constructor(
    readonly module: BillModule,
    protected readonly args: BillEditRouteArgs,
    /** Takes the page off the screen. */
    private readonly leave: () => void,
  ) {
    super()
  }

  get bill() {
    if (!this.edited) throw new Error('the record is not loaded')
    return this.edited.bill
  }

  get head() {
    const { head } = this.bill
    if (!head) throw new Error('there is no record')
    return head
  }

  get engine() {
    return this.edited?.engine
  }

  get rules() {
    return this.edited?.rules
  }

  get isReadOnly() {
    return this.edited?.mayEdit === false
  }

  get title() {
    const { billId, options } = this.args
    if (this.loadState === 'failed') return translateKey('common.error')
    if (options.attachmentsOnly) return translateKey('sale.modify_attachments')
    const isNew = billId <= 0 || options.copy
    const mode = isNew ? 'common.add' : this.isReadOnly ? 'common.browse' : 'common.edit'
    return withVerb(mode, translateKey(this.module.title))
  }

  /** The parts that have a tab, in the server's order. */
  get blocks() {
    const { attachmentsOnly } = this.args.options
    return this.bill.blocks.filter(({ isShownInEdit, isOfProductPictures, kind, origin }) =>
      attachmentsOnly
        ? kind.look === 'files' && origin === 'fixed'
        : isShownInEdit && !isOfProductPictures && kind.look !== 'layout',
    )
  }

  /** Those of the record itself, where it is a product. */
  get pictures() {
    return this.bill.blocks.find((block) => block.isShownInEdit && block.isOfProductPictures)
  }

  get isModified() {
    return !this.isReadOnly && !!this.edited?.bill.isModified
  }

  protected override async load() {
    const { billId, options } = this.args
    if (options.copy) {
      const source = await this.loadBill(billId)
      await this.openBill(NEW_BILL, (bill) => copyBill(source, bill))
    } else {
      await this.openBill(billId, options.fill)
    }
    if (options.source) await this.importSource(options.source)
    if (!this.isReadOnly && !options.attachmentsOnly) void this.imports.loadSchemes(this.bill)
  }

  private async importSource({ importKind, ids }: SourceBillSpec) {
    const missing = await this.imports.runImportOfKind(importKind, ids.map(String))
    if (missing === undefined) throw new Error(translateKey('common.no_import_main'))
    if (missing) throw new Error(translateKey('common.import_missing', missing))
  }

  override close() {
    super.close()
    this.release()
  }

  /** Once for each row, when the user first comes to it. */
  prepareRow(block: BillBlock, row: RecordRowModel) {
    return onceFor(this.preparedRows, row, () => this.makeRowEditable(block, row))
  }

  private async makeRowEditable(block: BillBlock, row: RecordRowModel) {
    const { kind } = block
    offerChoices(row, kind.choices)
    const isOpen = row.isNew ? block.mayAddRecords : !block.isReadOnly
    if (this.isReadOnly || !isOpen) return lockFields(row)
    if (!row.owner) row.attachRowToOwner(this.head)
    await prepareRecord(row, rulesOfRows(kind), block)
    const kindOfRow = row.findFormField(kind.additions?.field)
    if (kindOfRow?.value !== undefined) kindOfRow.is_readonly = true
    if (row.isNew) await row.applyDefaultValues()
  }

  openRow(block: BillBlock, rowId: number, options?: RowEditRouteArgs['options']) {
    return pages.push('/row/edit', new RowEditRouteArgs(this, block, rowId, options))
  }

  /** Answers whether the page may close. */
  async confirmLeaveEditPage() {
    if (this.saving) return false
    if (!this.isModified) return true
    const answer = await showSaveConfirmDialog()
    if (answer === 'yes') await this.save()
    return answer === 'no'
  }

  /** Closes the page when the server has the record. */
  async save() {
    // A second tap comes before the first one has shown anything.
    if (this.saving) return
    const { attachmentsOnly } = this.args.options
    if (!this.isModified && !attachmentsOnly) {
      return showInfoToast(translateKey('common.save_no_data'))
    }
    this.saving = true
    try {
      const id = await this.saveRecord()
      if (id) await this.finish(id)
    } catch (error) {
      if (!this.closed) showFailure(error, `${translateKey('common.save_failed')}\n`)
    } finally {
      this.saving = false
      dismissLoading({ kind: 'custom' })
    }
  }

  /** Answers the id of the saved record; 0: the user knows what keeps it from being saved. */
  private async saveRecord() {
    const showSaving = () =>
      showLoading({ text: translateKey('common.saving'), kind: 'custom', closeOnTap: false })
    showSaving()
    const savedId = await this.saver.findSavedRecord()
    if (savedId) return savedId
    if (!(await this.validateBillBeforeSave())) return 0
    showSaving()
    return this.saver.saveBillWithCustomTables()
  }

  /**
   * Somebody else has saved the record, or the user himself without hearing of it: his changes stay in it. If it can't
   * be changed any more, he keeps what he has before him.
   */
  async showNewerVersion(id: number) {
    const { bill, engine } = this
    const isCalculated = (field: FormField) => !!engine?.isCalculated(field)
    const edited = await this.prepareBill(id, async (newer, newEngine) => {
      const carry = (values: ImportFieldValue[]) =>
        carryChanges(bill, newer, { isCalculated, values })
      await (newEngine?.calculateAfterImport(carry) ?? carry([]))
    })
    if (!edited.mayEdit) throw new Error(translateKey('common.not_editable_any_more'))
    this.showBill(edited)
    // Sums that follow the rows go on doing so, also where nobody looks at them again.
    for (const block of edited.bill.blocks.filter(({ isCard }) => isCard)) {
      for (const row of block.table.rows.values()) {
        if (row.isModified) await this.prepareRow(block, row)
      }
    }
  }

  /** Answers whether the record may be saved; if not, the user has been told why. */
  protected async validateBillBeforeSave() {
    const { bill, head } = this
    if (this.args.options.attachmentsOnly) return true
    await this.engine?.finishCalculation()
    for (const row of [head, ...bill.blocks.flatMap(({ modifiedRows }) => modifiedRows)]) {
      if (!(await row.runBeforeSaveHooks())) return false
    }
    // They have waited for what follows from the last choices.
    await this.engine?.finishCalculation()
    // What follows may ask the user.
    dismissLoading({ kind: 'custom' })
    const mistake = findMistake(bill)
    if (!mistake) return (await this.module.checkBeforeSave?.(bill)) ?? true
    await this.showMistake(mistake)
    return false
  }

  private async showMistake({ block, field, message }: Mistake) {
    showErrorSnackBar(message)
    if (block) {
      // What belongs to a row has no tab.
      this.tab = this.blocks.indexOf(block) + 1 || this.tab
      void this.openRow(block, field.row.recordId, { fieldName: field.field_name })
      return
    }
    this.tab = 0
    await nextTick()
    revealField(field)
  }

  /** Tells the pages below, and shows the record if none of them does. */
  private async finish(id: number) {
    const { head, args, module, session } = this
    const isShownBelow = id === args.billId
    const fetched = isShownBelow ? undefined : new Bill(this.bill.model, id, session).fetchRecord()
    const record = await fetched?.catch(() => undefined)
    showSuccessToast(translateKey('common.save_success'))
    this.leave()
    args.opener?.onRecordSaved(id, record ?? { ...head.data })
    if (!isShownBelow) void pages.push(module.routes.view, new BillViewRouteArgs(id, args.opener))
  }

  private async loadBill(id: number) {
    const model = await getOrCreateModuleModel(this.module, this.session)
    const bill = new Bill(model, id > 0 ? id : NEW_BILL, this.session)
    const { attachmentsOnly } = this.args.options
    const load = attachmentsOnly ? bill.load() : bill.loadForEditing()
    await Promise.all([load, operationLogSettings().load()])
    return bill
  }

  private async openBill(id: number, fill?: FillBill) {
    this.showBill(await this.prepareBill(id, fill))
  }

  /** `fill` puts into the record what it does not have from the server. */
  private async prepareBill(id: number, fill?: FillBill): Promise<EditedBill> {
    const bill = await this.loadBill(id)
    const { head } = bill
    if (!head) throw new Error(translateKey('common.bill_not_exist'))
    const { attachmentsOnly } = this.args.options
    const mayEdit = attachmentsOnly || head.isNew || (await mayEditRecord(bill.model, head.data))
    if (mayEdit && !attachmentsOnly) return this.makeEditable(bill, head, fill)
    lockFields(head)
    if (mayEdit) await fill?.(bill)
    return { bill, mayEdit }
  }

  private showBill(edited: EditedBill) {
    this.release()
    this.edited = edited
    this.generation += 1
    if (this.closed) this.release()
  }

  private async makeEditable(bill: Bill, head: RecordRowModel, fill?: FillBill) {
    const { module_id, formulaKind, head: rules } = this.module
    for (const { table } of bill.blocks) {
      for (const row of table.rows.values()) row.attachRowToOwner(head)
    }
    const engine = new FormulaEngine(bill, formulaKind, module_id)
    this.numberRecord(head)
    await engine.loadFormulas()
    await fill?.(bill, engine)
    const { isUnsaved } = head
    await prepareRecord(head, rules)
    const fieldRules = { ...outerSizeRules, ...rules?.rules }
    const runner = new FieldRuleRunner(head, fieldRules, (kind, key, signal) =>
      this.imports.runImportOfKind(kind, [key], signal),
    )
    if (head.isNew) {
      await head.applyDefaultValues()
      await runner.fillFirstRates()
      // What the page has filled in by itself is nothing that the user could lose.
      head.applyFormData()
      head.isUnsaved = isUnsaved
    }
    return { bill, mayEdit: true, engine, rules: runner }
  }

  private numberRecord(head: RecordRowModel) {
    const { fields, module_id, numberRule } = this.module
    const field = head.findFormField(fields.bill_no)
    if (!field) return
    field.redefine({ dataType: 'dtAutoNum' })
    const options = { powerId: module_id, childNo: numberRule, field, row: head }
    field.autoNumber = new AutoNumberField(options)
    if (!head.isNew && textOf(head.data[fields.auto_no]) === '1') field.is_readonly = true
  }

  private release() {
    this.edited?.engine?.disposeFormulaEngine()
    this.edited?.rules?.dispose()
  }
}
