import { nextTick } from 'vue'
import { isJsonMap, textOf, type JsonMap } from '@/core/json'
import { RequestError } from '@/core/requests'
import { currentSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import { AutoNumberField } from '@/forms/auto-numbers/auto-number-field'
import { revealField } from '@/forms/form-view/reveal-field'
import type { RecordRowModel } from '@/forms/record-row/record-row-model'
import { FormulaEngine } from '@/formulas/engine'
import { FieldRuleRunner } from '@/formulas/field-rules'
import { HttpError } from '@/platform/http'
import { showSaveConfirmDialog } from '@/ui/dialogs'
import {
  dismissLoading,
  showErrorSnackBar,
  showErrorToast,
  showInfoToast,
  showLoading,
  showSuccessToast,
  showWarningToast,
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
import { lockFields, prepareRecord } from './edited-record'
import { outerSizeRules } from './outer-size'
import { rulesOfRows } from './row-sections/product-rules'
import { operationLogSettings } from './save/change-log'
import { buildSaveBody } from './save/save-body'

const NEW_BILL = -1

interface EditedBill {
  bill: Bill
  /** Missing where the user may only look at it. */
  engine?: FormulaEngine
  rules?: FieldRuleRunner
}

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
  private readonly preparedRows = new WeakSet<RecordRowModel>()
  /** The server may have done the last save: no answer came. */
  private isUnanswered = false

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
    return !!this.edited && !this.edited.engine
  }

  get title() {
    const { billId, options } = this.args
    if (options.attachmentsOnly) return translateKey('sale.modify_attachments')
    const isNew = billId <= 0 || options.copy
    const mode = isNew ? 'common.add' : this.isReadOnly ? 'common.browse' : 'common.edit'
    return translateKey(mode) + translateKey(this.module.title)
  }

  /** The parts that have a tab, in the server's order. */
  get blocks() {
    const { attachmentsOnly } = this.args.options
    return this.bill.blocks.filter(({ isShownInEdit, kind, origin }) =>
      attachmentsOnly
        ? kind.look === 'files' && origin === 'fixed'
        : isShownInEdit && kind.look !== 'layout',
    )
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
    const isDone = await this.imports.runImportOfKind(importKind, ids.map(String))
    if (!isDone) throw new Error(translateKey('common.no_import_main'))
  }

  override close() {
    super.close()
    this.release()
  }

  /** Once for each row, when the user first comes to it. */
  async prepareRow({ kind }: BillBlock, row: RecordRowModel) {
    if (this.preparedRows.has(row)) return
    this.preparedRows.add(row)
    if (this.isReadOnly) return lockFields(row)
    if (!row.owner) row.attachRowToOwner(this.head)
    await prepareRecord(row, rulesOfRows(kind))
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
    if (!this.isModified) return showInfoToast(translateKey('common.save_no_data'))
    this.saving = true
    try {
      const id = (await this.validateBillBeforeSave()) && (await this.sendChanges())
      if (id) await this.finish(id)
    } catch (error) {
      const message = error instanceof Error ? error.message : String(error)
      if (!this.closed) showErrorToast(`${translateKey('common.save_failed')}\n${message}`)
    } finally {
      this.saving = false
      dismissLoading({ kind: 'custom' })
    }
  }

  /** Answers whether the record may be saved; if not, the user has been told why. */
  protected async validateBillBeforeSave() {
    const { bill, head } = this
    await this.engine?.finishCalculation()
    if (!(await head.runBeforeSaveHooks())) return false
    const mistake = findMistake(bill)
    if (!mistake) return (await this.module.checkBeforeSave?.(bill)) ?? true
    await this.showMistake(mistake)
    return false
  }

  private async showMistake({ block, field, message }: Mistake) {
    showErrorSnackBar(message)
    if (block) {
      this.tab = Math.max(this.blocks.indexOf(block) + 1, this.tab)
      void this.openRow(block, field.row.recordId, { fieldName: field.field_name })
      return
    }
    this.tab = 0
    await nextTick()
    revealField(field)
  }

  /** Answers the id of the record that the server now has; 0: the user has to look at it once more. */
  private async sendChanges() {
    showLoading({ text: translateKey('common.saving'), kind: 'custom', closeOnTap: false })
    if (this.isUnanswered) {
      const hasArrived = await this.takeUpNewerRecord()
      this.isUnanswered = false
      if (hasArrived && !this.isModified) return this.bill.id
    }
    const { bill, module } = this
    try {
      const data = buildSaveBody(bill)
      const answer = await this.session.getPostData(`${module.module_name}/save`, { data })
      if (!answer) throw new RequestError('')
      return this.applySaveResult(answer)
    } catch (error) {
      this.isUnanswered = error instanceof RequestError && error.cause instanceof HttpError
      const isOutdated =
        !this.isUnanswered && bill.id > 0 && (await this.takeUpNewerRecord().catch(() => false))
      if (!isOutdated) throw error
      showWarningToast(translateKey('common.changed_by_others'))
      return 0
    }
  }

  private applySaveResult({ data }: JsonMap) {
    const { fields } = this.module
    const values = Array.isArray(data) ? data.filter(isJsonMap) : []
    const key = values.find(({ name }) => textOf(name).toLowerCase() === fields.id)
    return Number(key?.value ?? this.bill.id)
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
    if (!isShownBelow && id > 0)
      void pages.push(module.routes.view, new BillViewRouteArgs(id, args.opener))
  }

  /**
   * Shows what the server has now, with the changes of the user in it. Answers false when that is no other version than
   * the one that he began with.
   */
  private async takeUpNewerRecord() {
    const { bill } = this
    const id = await this.findNewerRecord()
    if (id) await this.openBill(id, (newer) => carryChanges(bill, newer))
    return !!id
  }

  private async findNewerRecord() {
    const { bill, head, module } = this
    const { id, edit_no } = module.fields
    if (bill.id > 0) {
      const record = await bill.fetchRecord()
      return record && textOf(record[edit_no]) !== textOf(head.data[edit_no]) ? bill.id : 0
    }
    const [value] = bill.billNo.split('*')
    const { module_id, quick_search_kind: query_kind } = module
    const data = { module_id, query_kind, value, page_size: 100, page_index: 0 }
    const rows = await this.session.loadDataList(`${module.module_name}/quick-query`, { data })
    const { recguid } = head.data
    const stored = rows.filter(isJsonMap).find((row) => recguid && row.recguid === recguid)
    return Number(stored?.[id] ?? 0)
  }

  private async loadBill(id: number) {
    const model = await getOrCreateModuleModel(this.module, this.session)
    const bill = new Bill(model, id > 0 ? id : NEW_BILL, this.session)
    await Promise.all([bill.loadForEditing(), operationLogSettings().load()])
    return bill
  }

  /** `fill` puts into the record what it does not have from the server. */
  private async openBill(id: number, fill?: (bill: Bill) => void) {
    const bill = await this.loadBill(id)
    const { head } = bill
    if (!head) throw new Error(translateKey('common.bill_not_exist'))
    const { attachmentsOnly } = this.args.options
    const mayEdit = attachmentsOnly || head.isNew || (await mayEditRecord(bill.model, head.data))
    const edited = mayEdit ? await this.makeEditable(bill, head, fill) : { bill }
    if (!mayEdit) lockFields(head)
    this.release()
    this.edited = edited
    this.generation += 1
    if (this.closed) this.release()
  }

  private async makeEditable(bill: Bill, head: RecordRowModel, fill?: (bill: Bill) => void) {
    const { module_id, formulaKind, head: rules } = this.module
    for (const { table } of bill.blocks) {
      for (const row of table.rows.values()) row.attachRowToOwner(head)
    }
    const engine = new FormulaEngine(bill, formulaKind, module_id)
    this.numberRecord(head)
    await engine.loadFormulas()
    fill?.(bill)
    const { isUnsaved } = head
    await prepareRecord(head, rules)
    const runner = new FieldRuleRunner(head, { ...outerSizeRules, ...rules?.rules }, (kind, key) =>
      this.imports.runImportOfKind(kind, [key]),
    )
    if (head.isNew) {
      await head.applyDefaultValues()
      await runner.fillFirstRates()
      // What the page has filled in by itself is nothing that the user could lose.
      head.applyFormData()
      head.isUnsaved = isUnsaved
    }
    return { bill, engine, rules: runner }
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
