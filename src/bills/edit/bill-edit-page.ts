import { nextTick } from 'vue'
import { textOf, type JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { pause } from '@/core/pause'
import { currentSession } from '@/core/session'
import { translateKey, withVerb } from '@/core/translations'
import type { FormField } from '@/forms/record/form-field'
import { revealField } from '@/forms/form-view/reveal-field'
import { fetchFormulas } from '@/formulas/engine'
import { loadCurrencyRates } from '@/formulas/exchange-rates'
import type { ImportFieldValue } from '@/formulas/page'
import { showConfirmDialog, showSaveConfirmDialog } from '@/ui/dialogs'
import {
  dismissLoading,
  showErrorSnackBar,
  showFailure,
  showInfoToast,
  showSuccessToast,
  showWarningToast,
} from '@/ui/overlay'
import { askMeanwhile } from '@/ui/overlay/run-operation'
import type { ActionMenuEntry } from '@/ui/menus/action-menu'
import { Page } from '@/ui/page'
import { lookLater } from '../actions/later-look'
import { addPresetDirectories } from '../attachments/stored-files'
import { Bill } from '../model/bill'
import type { BillModule } from '../model/module'
import { getOrCreateModuleModel } from '../model/module-model'
import { findKind } from '../model/record-kinds'
import { BillViewRouteArgs, type BillEditRouteArgs, type SourceBillSpec } from '../model/route-args'
import { openPageOf } from '../open-page'
import { mayEditRecord } from '../rights'
import { lockFields } from '../rules/prepare-record'
import { findChanges, hasNews, loadTouched } from './carry-changes'
import { findMistake, type Mistake } from './checks'
import { copyBill } from './copy-bill'
import { EditedBill, type FillBill } from './edited-bill'
import { BillSaver } from './save/bill-saver'
import { operationLogSettings } from './save/change-log'
import { confirmMove, settleRivals } from './save/rivals'
import { PATIENCE, runSave, type RunningSave } from './save/run-save'

const NEW_BILL = -1

/** One record with all its parts, to change or to make. What a module does otherwise, its own page class overrides. */
export class BillEditPage extends Page {
  /** What is in front: 0 is the record itself, then come its parts. */
  tab = 0
  /** Counts the versions of the record that the page has shown. */
  generation = 0
  saving = false
  protected readonly session = currentSession()
  private shown: EditedBill | undefined
  private readonly saver = new BillSaver()
  private formulas: ReturnType<typeof fetchFormulas> | undefined

  constructor(
    readonly module: BillModule,
    protected readonly args: BillEditRouteArgs,
    /** Takes the page off the screen. */
    protected readonly leave: () => void,
  ) {
    super()
  }

  get edited() {
    if (!this.shown) throw new Error('the record is not loaded')
    return this.shown
  }

  get bill() {
    return this.edited.bill
  }

  get head() {
    return this.edited.head
  }

  get isReadOnly() {
    return !!this.shown?.isReadOnly
  }

  get caption() {
    return this.shown?.bill.model.caption ?? translateKey(this.module.title)
  }

  get title() {
    const { billId, options } = this.args
    const { module } = this
    if (this.loadState === 'failed') return translateKey('common.error')
    if (options.only) return translateKey(options.only.title)
    const isNew = billId <= 0 || options.copy
    const added = findKind(module, options.kind)?.title ?? 'common.add'
    const mode = isNew ? added : this.isReadOnly ? 'common.browse' : 'common.edit'
    return withVerb(mode, this.caption)
  }

  /** The parts that have a tab, in the server's order. */
  get blocks() {
    return this.partsOf(this.bill)
  }

  private partsOf({ blocks }: Bill) {
    const { only } = this.args.options
    return blocks.filter(({ name, isShownInEdit, isOfProductPictures, kind, origin }) =>
      only
        ? only.parts.includes(name) && origin === 'fixed'
        : isShownInEdit && !isOfProductPictures && kind.look !== 'layout',
    )
  }

  /** Those of the record itself, where it is a product. */
  get pictures() {
    return this.bill.blocks.find((block) => block.isShownInEdit && block.isOfProductPictures)
  }

  get isModified() {
    return !this.isReadOnly && !!this.shown?.bill.isModified
  }

  /** What else the page offers. */
  get editActions(): readonly ActionMenuEntry[] {
    return this.module.editActions?.(this.bill) ?? []
  }

  /** What the request for the record says besides. */
  protected get recordQuery(): JsonMap {
    return {}
  }

  /** Which record the page shows. */
  protected async findRecordId() {
    return this.args.billId
  }

  protected override async load() {
    const { options } = this.args
    if (!options.only) this.askForFormulas()
    const billId = await this.findRecordId()
    if (options.copy) {
      const source = await this.loadBill(billId)
      await this.openBill(NEW_BILL, ({ bill }) => copyBill(source, bill))
    } else {
      await this.openBill(billId, ({ bill }) => options.fill?.(bill))
      if (options.fill) await this.edited.followFilling()
    }
    if (options.source) await this.importSource(options.source)
    if (!this.isReadOnly && !options.only) void this.edited.imports.loadSchemes(this.bill)
  }

  /** What they need is on its way with the record. Whoever waits for it hears if it doesn't come. */
  private askForFormulas() {
    const { formulaKind, module_id } = this.module
    this.formulas = fetchFormulas(formulaKind, module_id)
    this.formulas.catch(debugLog)
    loadCurrencyRates().catch(debugLog)
  }

  private async importSource({ importKind, ids, rowIds }: SourceBillSpec) {
    const source = { ids: ids.map(String), rowIds }
    const result = await this.edited.imports.importRecords(importKind, source)
    // What is missing can be put in by hand.
    if (!result) return showWarningToast(translateKey('common.no_import_main'))
    const { missing } = result
    if (missing) throw new Error(translateKey('common.import_missing', missing))
  }

  override close() {
    super.close()
    this.shown?.close()
  }

  /** Answers whether the page may close. */
  async confirmLeaveEditPage() {
    if (this.saving) return false
    if (!this.isModified) return true
    const { isUnanswered } = this.saver
    const message = isUnanswered ? translateKey('common.may_be_saved') : undefined
    const answer = await showSaveConfirmDialog(message ? { message } : {})
    if (answer === 'yes') await this.save()
    if (answer === 'no' && isUnanswered) void lookLater(() => this.tellLostSave())
    return answer === 'no'
  }

  /** Whoever shows the record hears of a save that has reached the server after all. Answers whether it has. */
  private async tellLostSave() {
    const { bill, saver, args, session } = this
    const id = await saver.findStoredId(bill)
    if (!id) return false
    const record = await new Bill(bill.model, id, session, bill.query).fetchRecord()
    if (!record || JSON.stringify(record) === JSON.stringify(bill.head?.received)) return false
    const number = textOf(record[this.module.fields.bill_no])
    if (id !== bill.id) showInfoToast(translateKey('common.was_saved', number))
    args.opener?.onRecordSaved(id, record)
    return true
  }

  /** Closes the page when the server has the record. */
  async save() {
    // A second tap comes before the first one has shown anything.
    if (this.saving) return
    if (!this.isModified && !this.args.options.only) {
      return showInfoToast(translateKey('common.save_no_data'))
    }
    this.saving = true
    try {
      const id = await runSave((save) => this.saveRecord(save))
      if (id) await this.finish(id)
      else if (id === undefined) this.tellUnanswered()
    } catch (error) {
      if (!this.closed) showFailure(error, translateKey('common.save_failed'))
    } finally {
      this.saving = false
      dismissLoading({ kind: 'custom' })
    }
  }

  /** The user has given up waiting. */
  private tellUnanswered() {
    if (this.saver.isUnanswered) showWarningToast(translateKey('common.may_be_done'))
  }

  /** Answers the id of the saved record; 0: the user knows what keeps it from being saved. */
  private async saveRecord({ signal, showSaving }: RunningSave) {
    const { saver, isModified } = this
    // What still follows from the last choices would look like the work of others.
    const { head, bill } = this
    const touched = [head, ...bill.blocks.flatMap(({ modifiedRows }) => modifiedRows)]
    await Promise.all(touched.map((row) => row.settle()))
    const id = await saver.findStoredId(bill)
    if (id === undefined && !(await this.confirmSecondSave())) return 0
    if (id && !(await this.takeUpNewerVersion(id, signal))) return 0
    // The last save has reached the server after all, and nothing was left to do.
    if (isModified && !this.isModified) return id
    if (!(await this.validateBillBeforeSave()) || signal.aborted) return 0
    showSaving()
    return saver.send(this.bill, signal)
  }

  /** Nobody can tell whether the last one has arrived, and the record would be there twice. */
  private async confirmSecondSave() {
    const question = translateKey('common.may_be_saved')
    return (await askMeanwhile(() => showConfirmDialog(question))) === 'yes'
  }

  /**
   * Holds the record against what the server has now. What others have done to it stays, with the changes of the user in
   * it; he decides where both have changed the same. Answers false if he'd rather not save then. If the record can't be
   * changed any more, he keeps what he has before him.
   */
  private async takeUpNewerVersion(id: number, signal: AbortSignal) {
    const { saver } = this
    const { bill, engine } = this.edited
    const newer = await this.createBill(id)
    await loadTouched(bill, newer)
    if (id === bill.id && !hasNews(bill, newer)) return true
    if (!(await this.mayEdit(newer))) {
      this.args.opener?.onRowsChanged([id], { rows: [{ ...newer.head?.data }] })
      throw new Error(translateKey('common.not_editable_any_more'))
    }
    await this.loadParts(newer)
    if (signal.aborted) return false
    const isCalculated = (field: FormField) => !!engine?.isCalculated(field)
    const found = findChanges(bill, newer, { isCalculated, sent: saver.sent })
    const changes = (await confirmMove(bill, newer)) && (await settleRivals(found))
    if (!changes) return false
    const edited = await this.prepareBill(newer, async (to) => {
      const redo = async (values: ImportFieldValue[]) => {
        for (const change of changes) change.redo(values)
      }
      await (to.engine?.calculateAfterImport(redo) ?? redo([]))
    })
    if (signal.aborted) {
      edited.close()
      return false
    }
    this.showBill(edited)
    // What was worked out from the rows is so anew.
    for (const block of newer.blocks.filter(({ isCard }) => isCard)) {
      for (const row of block.table.rows.values()) {
        if (row.isModified) await edited.prepareRow(block, row)
      }
    }
    saver.sent = new Map()
    return true
  }

  /** Answers whether the record may be saved; if not, the user has been told why. */
  protected async validateBillBeforeSave() {
    const { bill, head } = this
    const { engine } = this.edited
    if (!engine) return true
    // What follows from other records does so a moment later.
    await nextTick()
    await engine.finishCalculation()
    for (const row of [head, ...bill.blocks.flatMap(({ modifiedRows }) => modifiedRows)]) {
      if (!(await row.runBeforeSaveHooks())) return false
    }
    // They have waited for what follows from the last choices.
    await engine.finishCalculation()
    // What follows may ask the user.
    dismissLoading({ kind: 'custom' })
    const checked = findMistake(bill) ?? (await this.module.checkBeforeSave?.(bill)) ?? true
    if (typeof checked === 'boolean') return checked
    await this.showMistake(checked)
    return false
  }

  private async showMistake({ block, field, message }: Mistake) {
    showErrorSnackBar(message)
    if (block) {
      // What belongs to a row has no tab.
      this.tab = this.blocks.indexOf(block) + 1 || this.tab
      void this.edited.openRow(block, field.row.recordId, { fieldName: field.field_name })
      return
    }
    this.tab = 0
    await nextTick()
    revealField(field)
  }

  /** Tells the pages below, and shows the record if none of them does. */
  protected async finish(id: number) {
    const { head, args, module, session } = this
    const isShownBelow = id === args.billId
    const fetched = isShownBelow ? undefined : new Bill(this.bill.model, id, session).fetchRecord()
    const record = await Promise.race([fetched?.catch(() => undefined), pause(PATIENCE)])
    showSuccessToast(translateKey('common.save_success'))
    this.leave()
    args.opener?.onRecordSaved(id, record ?? { ...head.data })
    if (!isShownBelow) void openPageOf(module, 'view', new BillViewRouteArgs(id, args.opener))
  }

  private async createBill(id: number) {
    const model = await getOrCreateModuleModel(this.module, this.session)
    return new Bill(model, id > 0 ? id : NEW_BILL, this.session, this.recordQuery)
  }

  private loadParts(bill: Bill) {
    return bill.loadForEditing(this.args.options.only?.parts)
  }

  private async loadBill(id: number) {
    const bill = await this.createBill(id)
    await Promise.all([this.loadParts(bill), operationLogSettings().load()])
    return bill
  }

  private async openBill(id: number, fill?: FillBill) {
    const bill = await this.loadBill(id)
    // They are saved whether or not anybody looks at the files.
    if (bill.id < 1) for (const block of bill.blocks) addPresetDirectories(block)
    this.showBill(await this.prepareBill(bill, fill))
  }

  private async mayEdit({ head, model }: Bill) {
    if (!head) throw new Error(translateKey('common.bill_not_exist'))
    return !!this.args.options.only || head.isNew || (await mayEditRecord(model, head.data))
  }

  /** `fill` puts into the record what it does not have from the server. */
  private async prepareBill(bill: Bill, fill?: FillBill) {
    const { only, kind, values } = this.args.options
    const mayEdit = await this.mayEdit(bill)
    const edited = new EditedBill(bill, !mayEdit)
    // Files need no formulas, and the rest of the record stays as it is.
    const isOnlyFiles = only && this.partsOf(bill).every(({ kind: { look } }) => look === 'files')
    const { formulas } = this
    this.formulas = undefined
    if (mayEdit && !isOnlyFiles) await edited.open({ fill, kind, values, formulas })
    else if (mayEdit) await fill?.(edited)
    if (!mayEdit || only) lockFields(edited.head)
    return edited
  }

  private showBill(edited: EditedBill) {
    this.shown?.close()
    this.shown = edited
    this.generation += 1
    if (this.closed) edited.close()
  }
}
