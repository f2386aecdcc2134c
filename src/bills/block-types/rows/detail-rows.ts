import { onScopeDispose } from 'vue'
import { appendAll } from '@/core/append-all'
import type { JsonMap } from '@/core/json'
import { translateKey } from '@/core/translations'
import { dictionaryCache } from '@/dict/dictionary-cache'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { changeRowsTogether } from '@/forms/record/row-models'
import { showConfirmDialog } from '@/ui/dialogs'
import { showErrorToast, showInfoToast } from '@/ui/overlay'
import { waitForResult } from '@/ui/overlay/run-operation'
import { PagedRows } from '@/ui/lists/paged-rows'
import type { SwipeAction } from '@/ui/lists/swipe-row'
import { menuEntry, type ActionMenuEntry } from '@/ui/menus/action-menu'
import type { BillBlock } from '../../model/bill-block'
import type { RowChanger } from '../../model/block-kind'
import { hasUserRight, holdsEditRight } from '../../rights'
import { leadsToProducts, productActions } from './block-rows'
import type { EditedBill } from '../../edit/edited-bill'

/** The rows of a part while the bill is edited. `parent`: only those below this row of the part above. */
export class DetailRows implements RowChanger {
  readonly list: PagedRows<JsonMap>
  /** The rows that are being copied, and 0 for one that is being added. */
  private readonly sources = new Set<number>()

  constructor(
    protected readonly edited: EditedBill,
    readonly block: BillBlock,
    protected readonly parent?: RecordRowModel,
  ) {
    const { table } = block
    this.list = new PagedRows<JsonMap>({
      rowKey: (row) => this.idOf(row),
      pageSize: Infinity,
      query: async () => {
        if (parent) await block.load(parent.data)
        return this.records
      },
      open: (row) => this.openRow(row),
      rowActions: (row) => this.rowActions(row),
      ...(this.mayDelete && { batchActions: () => [this.batchRemoval] }),
    })
    // Tables that a company has added are filled by hand, or along with the whole bill.
    if (this.mayAdd && block.origin !== 'customTable') void edited.imports.offers.load(block)
    const follow = () => {
      this.list.rows.splice(0)
      appendAll(this.list.rows, this.records)
    }
    onScopeDispose(table.onRowsChange(follow))
  }

  private get records() {
    return this.block.recordsOf(this.parent?.data)
  }

  get mayAdd() {
    return this.holdsRowsRight && this.block.mayAddRecords
  }

  get mayDelete() {
    return this.mayTakeOut
  }

  private get mayTakeOut() {
    const { kind, bill, mayDeleteRecords } = this.block
    return this.holdsRowsRight && mayDeleteRecords && !kind.keepsStoredRows?.(bill)
  }

  /** Goods that were moved or offered once are so only once, like the whole bill. */
  protected get mayCopy() {
    const { kind, bill } = this.block
    const isUnique = !!kind.goods && bill.model.module.hasCopies === false
    return this.mayAdd && !kind.filledBy && !isUnique
  }

  /** It changes the record as a whole, and takes out its rows. */
  get mayClear() {
    const { block, records } = this
    return this.mayChange && this.mayTakeOut && !block.kind.whyKept?.(records, block)
  }

  /** The ways to add rows. */
  get additions(): ActionMenuEntry[] {
    const { edited, block, parent } = this
    const { scans, filledBy } = block.kind
    const imports = filledBy === 'bill' ? [] : edited.imports.buildImportMenuItems(block, parent)
    const others = [...imports, ...(scans?.(edited, block) ?? [])]
    if (filledBy) return others
    const kinds = this.kindsOfRows
    const byHand = menuEntry('common.add', 'edit', () => this.add())
    return [...(kinds.length ? kinds : [byHand]), ...others]
  }

  /** What the button is called that leads to them. */
  get additionsTitle() {
    const [first, second] = this.additions
    return this.block.kind.scans && first && !second ? first.title : translateKey('common.add')
  }

  private get kindsOfRows(): ActionMenuEntry[] {
    const { additions } = this.block.kind
    if (!additions) return []
    const { dictionary, keyStart, field, caption } = additions
    const entries = dictionaryCache().getCachedDictionary(dictionary)?.items ?? []
    return entries
      .filter(({ key }) => key.startsWith(keyStart))
      .map(({ key, value }) => ({
        title: value,
        action: () => void this.add({ [field]: key, ...(caption && { [caption]: value }) }),
      }))
  }

  async clearDetailRows() {
    if ((await showConfirmDialog(translateKey('common.clear_ask'))) !== 'yes') return
    await this.remove(this.records)
  }

  /**
   * What belongs to a row needs no right besides, nor does a new record or what a company has added: whoever may open them
   * may change them.
   */
  protected get mayChange() {
    const { block, parent } = this
    const { bill, head, isReadOnly } = this.edited
    if (isReadOnly || block.isLockedBelow(parent)) return false
    const needsRight = !parent && !head.isNew && block.origin === 'fixed'
    return !needsRight || holdsEditRight(bill.model.module, head.data)
  }

  private get holdsRowsRight() {
    const { rowsRight } = this.block.kind
    return rowsRight ? !this.edited.isReadOnly && hasUserRight(rowsRight) : this.mayChange
  }

  /** Changes a row without opening it. Nobody saves or leaves the bill before that is done. */
  async changeFields(row: JsonMap, values: JsonMap) {
    const { edited, block } = this
    const record = block.table.rows.get(this.idOf(row))
    if (!record) return
    await waitForResult(async ({ signal }) => {
      await edited.prepareRow(block, record)
      if (signal.aborted) return
      for (const [name, value] of Object.entries(values)) {
        record.findFormField(name)?.setFormFieldValue(value)
      }
    })
  }

  forgetRow(row: JsonMap) {
    const id = this.idOf(row)
    this.block.removeRecords(id)
    this.block.table.removedRows.delete(id)
  }

  protected async openRow(row: JsonMap) {
    const { kind, bill, table } = this.block
    const id = this.idOf(row)
    const record = table.rows.get(id)
    // The server has told it without its key: it would store a changed one beside it.
    const isNameless = record?.isNew && !record.isUnsaved
    if (!isNameless || !kind.keepsRows?.(bill)) await this.edited.openRow(this.block, id)
  }

  private idOf(row: JsonMap) {
    return Number(row[this.block.keyField] ?? 0)
  }

  private get batchRemoval(): ActionMenuEntry {
    const remove = async () => {
      const { selectedRows } = this.list
      if (!selectedRows.length) return showInfoToast(translateKey('common.dict_hint_text'))
      if ((await showConfirmDialog(translateKey('common.delete_confirm'))) !== 'yes') return
      await this.remove(selectedRows)
      this.list.selection.exitMultiSelectMode()
    }
    return { ...menuEntry('common.delete', 'delete', remove), dangerous: true }
  }

  protected rowActions(row: JsonMap): SwipeAction[] {
    const { block } = this
    const copy = { title: translateKey('common.copy'), action: () => this.copy(row) }
    const removal: SwipeAction = {
      title: translateKey('common.delete'),
      dangerous: true,
      confirmText: translateKey('common.delete_confirm'),
      action: () => this.remove([row]),
    }
    return [
      // What the user has just put in can always go again.
      ...(this.mayDelete || (this.mayAdd && this.idOf(row) < 1) ? [removal] : []),
      ...(this.mayCopy ? [copy] : []),
      ...(leadsToProducts(block) ? productActions(row) : []),
      ...((this.mayChange && block.kind.rowActions?.(row, this, block)) || []),
      ...(block.kind.approvalActions?.(row, block) ?? []),
    ]
  }

  private async remove(rows: readonly JsonMap[]) {
    const reason = this.block.kind.whyKept?.(rows, this.block)
    if (reason) return showErrorToast(reason)
    const ids = rows.map((row) => this.idOf(row))
    if (!(await this.loadOthers())) return
    changeRowsTogether(() => {
      for (const id of ids) this.block.removeRecords(id)
    })
    this.tellParent()
    if (this.block.kind.goods) await this.edited.imports.sources.follow(this.edited.bill)
  }

  private tellParent() {
    if (this.parent) this.block.kind.afterChange?.(this.block, this.parent)
  }

  protected async add(values: JsonMap = {}) {
    await this.addOnce(0, async () => {
      if (!(await this.loadOthers())) return
      const reason = this.block.kind.whyNoneAdded?.(this.parent)
      if (reason) showInfoToast(reason)
      else await this.openNewRow(values)
    })
  }

  /** A second tap comes before anything of the new row is there. */
  private async addOnce(source: number, add: () => Promise<unknown>) {
    if (this.sources.has(source)) return
    this.sources.add(source)
    try {
      await add()
    } finally {
      this.sources.delete(source)
    }
  }

  /**
   * What a new row begins with, and the sums of all, can depend on those that are there already. What still follows from
   * choices in the row above can replace all of them.
   */
  private async loadOthers() {
    const { parent, block } = this
    if (!parent) return true
    return waitForResult(async () => {
      await Promise.all([block.load(parent.data), parent.settle()])
      return true
    })
  }

  private async openNewRow(values: JsonMap) {
    const row = this.block.addRecord(values, this.parent)
    try {
      if (row) await this.edited.openRow(this.block, row.recordId, { isAdded: true })
    } catch (error) {
      // Nobody has seen it.
      if (row) this.block.removeRecords(row.recordId)
      throw error
    }
  }

  private async copy(source: JsonMap) {
    const { edited, block, parent } = this
    const row = block.table.rows.get(this.idOf(source))
    if (!row) return
    await this.addOnce(row.recordId, async () => {
      // What is typed meanwhile would give way to what the rows say then.
      const isCopied = await waitForResult(async ({ signal }) => {
        if (!(await edited.copyRow(block, row, parent, signal))) return false
        this.tellParent()
        return true
      })
      if (isCopied) this.list.showAddition()
    })
  }
}
