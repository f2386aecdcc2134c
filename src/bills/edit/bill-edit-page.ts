import { nextTick } from 'vue'
import type { JsonMap } from '@/core/json'
import { pause } from '@/core/pause'
import { currentSession } from '@/core/session'
import { translateKey, withVerb } from '@/core/translations'
import { revealField } from '@/forms/form-view/reveal-field'
import { showSaveConfirmDialog } from '@/ui/dialogs'
import {
  dismissLoading,
  showErrorSnackBar,
  showFailure,
  showInfoToast,
  showSuccessToast,
  showWarningToast,
} from '@/ui/overlay'
import type { ActionMenuEntry } from '@/ui/menus/action-menu'
import { Page } from '@/ui/page'
import { recheckLater } from '../actions/sent-operation'
import { addPresetDirectories } from '../attachments/stored-files'
import { fetchRecord } from '../model/bill'
import type { BillModule, Mistake, UnfilledPart } from '../model/module'
import { findKind } from '../model/record-kinds'
import { BillViewRouteArgs, type BillEditRouteArgs, type SourceBillSpec } from '../model/route-args'
import { openPageOf } from '../open-page'
import { BillLoader, blocksToEdit, NEW_BILL } from './bill-loader'
import { copyBill } from './copy-bill'
import type { EditedBill, FillBill } from './edited-bill'
import { BillSaver } from './save/bill-saver'
import { PATIENCE, runSave } from './save/run-save'

/** One record with all its parts, to change or to make. What a module does otherwise, its own page class overrides. */
export class BillEditPage extends Page {
  /** What is in front: the record itself, where all of it is edited, and then its parts. */
  tab = 0
  /** Counts the versions of the record that the page has shown. */
  generation = 0
  saving = false
  protected readonly session = currentSession()
  private shown: EditedBill | undefined
  private readonly loader: BillLoader
  private readonly saver: BillSaver

  constructor(
    readonly module: BillModule,
    protected readonly args: BillEditRouteArgs,
    /** Takes the page off the screen. */
    protected readonly leave: () => void,
  ) {
    super()
    this.loader = new BillLoader(module, args.options, () => this.recordQuery)
    this.saver = new BillSaver(this, this.loader, args.opener)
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

  /** What the page is called, after it says what is done. */
  get subject() {
    return this.caption
  }

  get title() {
    const { billId, options } = this.args
    const { module } = this
    if (this.loadState === 'failed') return translateKey('common.error')
    if (options.only) return translateKey(options.only.title)
    const isNew = billId <= 0 || options.copy
    const added = findKind(module, options.kind)?.title ?? 'common.add'
    const mode = isNew ? added : this.isReadOnly ? 'common.browse' : 'common.edit'
    return withVerb(mode, this.subject)
  }

  /** The parts that have a tab, in the server's order. */
  get blocks() {
    return blocksToEdit(this.bill, this.args.options.only)
  }

  /** Those of the record itself, where it is a product. */
  get pictures() {
    return this.bill.blocks.find((block) => block.isShownInEdit && block.type.isBesideFields)
  }

  /** Whether the user has something to lose. What he has never seen is nothing. */
  get isModified() {
    return this.loadState === 'ready' && !this.isReadOnly && !!this.shown?.bill.isModified
  }

  /** What the user reads when the record is stored. */
  protected get savedText() {
    return translateKey('common.save_success')
  }

  /** What else the page offers. */
  get editActions(): readonly ActionMenuEntry[] {
    return []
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
    if (!options.only) this.loader.askForFormulas()
    const billId = await this.findRecordId()
    if (options.copy) {
      const source = await this.loader.loadBill(billId)
      await this.openBill(NEW_BILL, ({ bill }) => copyBill(source, bill))
    } else {
      await this.openBill(billId, ({ bill }) => options.fill?.(bill))
      if (options.fill && this.isReadOnly) showWarningToast(translateKey('common.not_filled'))
      else if (options.fill && this.bill.isModified) await this.edited.followFilling()
    }
    if (options.source) await this.importSource(options.source)
  }

  private async importSource({ importKind, ids, rowIds }: SourceBillSpec) {
    const source = { ids: ids.map(String), rowIds }
    const result = await this.edited.imports.importRecords(importKind, source)
    // What is missing can be put in by hand.
    if (!result) showWarningToast(translateKey('common.no_import_main'))
    else if (result.missing) showWarningToast(translateKey('common.import_missing', result.missing))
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
    const { bill } = this
    const message = isUnanswered ? translateKey('common.may_be_saved') : undefined
    const answer = await showSaveConfirmDialog(message ? { message } : {})
    if (answer === 'yes') await this.save()
    if (answer === 'no' && isUnanswered) void recheckLater(() => this.saver.tellLostSave(bill))
    return answer === 'no'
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
      const id = await runSave((running) => this.saver.save(running))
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

  async showMistake({ block, field, message }: Mistake | UnfilledPart) {
    showErrorSnackBar(message)
    if (block) {
      const place = this.blocks.indexOf(block)
      // What belongs to a row has no tab.
      if (place >= 0) this.tab = this.args.options.only ? place : place + 1
      if (field)
        void this.edited.openRow(block, field.row.recordId, { fieldName: field.field_name })
      return
    }
    this.tab = 0
    await nextTick()
    if (field) revealField(field)
  }

  /** Tells the pages below, and shows the record if none of them does. */
  protected async finish(id: number) {
    const { head, args, module } = this
    // A new one that the server has not named can't be shown.
    const isToShow = id > 0 && id !== args.billId
    const fetched = isToShow ? fetchRecord(module, id, this.bill) : undefined
    const record = await Promise.race([fetched?.catch(() => undefined), pause(PATIENCE)])
    showSuccessToast(this.savedText)
    this.leave()
    args.opener?.onRecordSaved(id, record ?? { ...head.data })
    if (isToShow) void openPageOf(module, 'view', new BillViewRouteArgs(id, args.opener))
  }

  private async openBill(id: number, fill?: FillBill) {
    const bill = await this.loader.loadBill(id)
    // What comes next may ask the user, such as for a part of the number.
    this.signal.throwIfAborted()
    // They are saved whether or not anybody looks at the files.
    if (bill.id < 1) for (const block of bill.blocks) addPresetDirectories(block)
    this.showBill(await this.loader.prepareBill(bill, fill))
  }

  showBill(edited: EditedBill) {
    this.shown?.close()
    this.shown = edited
    this.generation += 1
    if (this.closed) edited.close()
    if (!edited.isReadOnly && !this.args.options.only) void edited.imports.offers.load(edited.bill)
  }
}
