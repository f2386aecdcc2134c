// A save, in the order of the files here: `run-save` tells the user of it while `bill-saver` leads it. `bill-sender` looks
// whether the last one has arrived after all, and `newer-version` gets what others have saved since. `carry-changes` finds
// what the user has changed, with `carry-values` field by field, and `rivals` asks him where both have changed the same.
// Then `bill-sender` sends what `save-body` makes, with values from `saved-value` and lines from `change-log`. `touched` and
// `stored-rows` know which rows were changed, and which are one in both versions.
import { appendAll } from '@/core/append-all'
import { textOf } from '@/core/json'
import { translateKey } from '@/core/translations'
import type { FormField } from '@/forms/record/form-field'
import type { ImportFieldValue } from '@/formulas/page'
import { showConfirmDialog } from '@/ui/dialogs'
import { showInfoToast } from '@/ui/overlay'
import { askMeanwhile } from '@/ui/overlay/run-operation'
import { fetchRecord, type Bill } from '../../model/bill'
import type { RecordListener } from '../../model/route-args'
import type { BillLoader } from '../bill-loader'
import { findChanges } from './carry-changes'
import type { CarriedChange } from './carried-change'
import { hasNews, loadTouched } from './newer-version'
import { tellOtherCurrency } from '../../rules/goods-prices'
import { checkBeforeSave } from '../checks'
import type { Mistake, UnfilledPart } from '../../model/module'
import type { EditedBill } from '../edited-bill'
import { BillSender } from './bill-sender'
import { confirmMove, settleRivals } from './rivals'
import type { RunningSave } from './run-save'

/** What a save needs of the page on which the record is edited. */
interface SavingPage {
  readonly edited: EditedBill
  readonly isModified: boolean
  /** Goes on with a newer version of the record. */
  showBill(edited: EditedBill): void
  /** Leads the user to what he has to mend. */
  showMistake(mistake: Mistake | UnfilledPart): Promise<void>
}

/** Saves what a page has of a record, whatever others have done to it meanwhile, and whatever became of the last try. */
export class BillSaver {
  private readonly sender = new BillSender()

  constructor(
    private readonly page: SavingPage,
    private readonly loader: BillLoader,
    /** Shows the record, and hears what has become of it. */
    private readonly listener: RecordListener | undefined,
  ) {}

  /** Whether the server may have more than it has told. */
  get isUnanswered() {
    return this.sender.isUnanswered
  }

  /** Answers the id of the saved record; 0: the user knows what keeps it from being saved. */
  async save({ signal, showSaving }: RunningSave) {
    const { page, sender } = this
    const { isModified, edited } = page
    // What still follows from the last choices would look like the work of others.
    const ends = await Promise.all(edited.bill.recordsToSave.map((row) => row.finish()))
    const id = await sender.findStoredId(edited.bill)
    // Whoever has given it up hears no more of it.
    if (signal.aborted) return 0
    const isOpen = id === undefined || (!id && sender.mayGoOn)
    if (isOpen && !(await confirmSecondSave())) return 0
    if (id && !(await this.takeUpNewerVersion(id, signal))) return 0
    // The last save has reached the server after all, and nothing was left to do.
    if (isModified && !page.isModified) return id
    const checked = await checkBeforeSave(page.edited, signal)
    if (signal.aborted) return 0
    if (typeof checked === 'object') await page.showMistake(checked)
    // What has failed just now was told, too.
    if (checked !== true || ends.includes(false)) return 0
    showSaving()
    return sender.send(page.edited.bill, signal)
  }

  /** Whoever shows the record hears of a save that has reached the server after all. Answers whether it has. */
  async tellLostSave(bill: Bill) {
    const { sender, listener } = this
    const id = await sender.findStoredId(bill)
    if (!id) return false
    const record = await fetchRecord(bill.model.module, id, bill)
    if (!record || JSON.stringify(record) === JSON.stringify(bill.head?.received)) return false
    const number = textOf(record[bill.model.module.fields.bill_no])
    if (id !== bill.id) showInfoToast(translateKey('common.was_saved', number))
    listener?.onRecordSaved(id, record)
    return true
  }

  /**
   * Holds the record against what the server has now. What others have done to it stays, with the changes of the user in
   * it; he decides where both have changed the same. Answers false if he'd rather not save then. If the record can't be
   * changed any more, he keeps what he has before him.
   */
  private async takeUpNewerVersion(id: number, signal: AbortSignal) {
    const { page, loader, sender } = this
    const { bill, engine } = page.edited
    const newer = await loader.createBill(id)
    await loadTouched(bill, newer)
    if (signal.aborted) return false
    if (id === bill.id && !hasNews(bill, newer)) return !sender.mayGoOn || confirmSecondSave()
    if (!(await loader.mayEdit(newer)) || hasLostMoved(bill, newer)) {
      this.listener?.onRowsChanged([id], { rows: [{ ...newer.head?.data }] })
      throw new Error(translateKey('common.not_editable_any_more'))
    }
    await loader.loadParts(newer)
    if (signal.aborted) return false
    const isCalculated = (field: FormField) => field.isWorkedOut || !!engine?.isCalculated(field)
    const found = findChanges(bill, newer, { isCalculated, sent: sender.sent })
    const isOpen = sender.mayGoOn && found.some(({ isSentAgain }) => isSentAgain)
    if (isOpen && !(await confirmSecondSave())) return false
    const changes = (await confirmMove(bill, newer)) && (await settleRivals(found))
    if (!changes) return false
    const edited = await this.prepareChanged(newer, changes)
    if (signal.aborted) {
      edited.close()
      return false
    }
    const isInOtherCurrency = tellOtherCurrency(page.edited, edited.bill)
    page.showBill(edited)
    await prepareChangedCards(edited)
    sender.sent = new Map()
    return !isInOtherCurrency
  }

  /** Formulas wait for the rules of the page, which answer to their results: a commission follows from the sum of goods. */
  private async prepareChanged(newer: Bill, changes: readonly CarriedChange[]) {
    let calculating: Promise<void> | undefined
    const preparing = this.loader.prepareBill(newer, ({ engine }) => {
      const redone: ImportFieldValue[] = []
      calculating = engine?.calculateAfterImport(async (values) => {
        await Promise.allSettled([preparing])
        appendAll(values, redone)
      })
      if (changes.every(({ isThere }) => isThere)) return
      for (const change of changes) change.redo(redone)
    })
    const edited = await preparing
    edited.imports.goOnFrom(this.page.edited.imports)
    await calculating
    await edited.rules?.takeUpCurrency(this.page.edited.bill)
    return edited
  }
}

/** Whether the user has taken out goods that somebody else has moved meanwhile. */
const hasLostMoved = (bill: Bill, newer: Bill) =>
  bill.blocks.some(
    ({ kind: { keepsStoredRows }, table }) =>
      table.removedRows.size > 0 && keepsStoredRows?.(newer) && !keepsStoredRows(bill),
  )

/** Nobody can tell whether the last one will have arrived, and what is new would be there twice. */
async function confirmSecondSave() {
  const question = translateKey('common.may_be_saved')
  return (await askMeanwhile(() => showConfirmDialog(question))) === 'yes'
}

/** What was worked out from the rows is so anew. */
async function prepareChangedCards(edited: EditedBill) {
  for (const block of edited.bill.blocks.filter(({ isCard }) => isCard)) {
    for (const row of block.table.rows.values()) {
      if (row.isModified) await edited.prepareRow(block, row)
    }
  }
}
