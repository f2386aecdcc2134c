/*
 * Keeps the list of one block's rows in step with the table of that block, and turns taps, swipes
 * and menu choices into changes of the table. The query of the list loads what lies below `parent`
 * and reads the records; from then on a listener puts them into the list anew whenever the table
 * reports a change. Adding, copying and removing work on the block and leave the rows of the list
 * to that listener. An instance belongs in a Vue effect scope, whose end stops the listening.
 */
import { onScopeDispose } from 'vue'
import type { JsonMap } from '@/core/json'
import { translateKey } from '@/core/translations'
import { dictionaryCache } from '@/dict/dictionary-cache'
import type { RecordRowModel } from '@/forms/record-row/record-row-model'
import { showConfirmDialog } from '@/ui/dialogs'
import { PagedRows } from '@/ui/lists/paged-rows'
import type { SwipeAction } from '@/ui/lists/swipe-row'
import { menuEntry, type ActionMenuEntry } from '@/ui/menus/action-menu'
import type { BillBlock } from '../../model/bill'
import { hasUserRight } from '../../rights'
import { leadsToProducts, openRowProduct } from '../../row-sections/block-rows'
import type { BillEditPage } from '../bill-edit-page'
import { withoutOwn } from '../carry-changes'

/**
 * The rows of a part while the bill is edited. What a part does otherwise, its own class overrides. `parent`: only those
 * below this row of the part above.
 */
export class DetailRows {
  readonly list: PagedRows<JsonMap>
  private isAdding = false

  constructor(
    readonly page: BillEditPage,
    readonly block: BillBlock,
    protected readonly parent?: RecordRowModel,
  ) {
    const { table } = block
    // The getters read in this constructor run before the fields of a subclass are set, so an
    // override must not lean on such fields. `mayDelete` counts as it stands now: the batch
    // actions don't come or go later.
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
    if (this.mayAdd) void page.imports.loadSchemes(block)
    // Replaces the contents but keeps the array, so whoever holds `rows` sees the change; splice
    // cuts Infinity down to the length there is.
    const follow = () => void this.list.rows.splice(0, Infinity, ...this.records)
    onScopeDispose(table.onRowsChange(follow))
  }

  private get records() {
    return this.block.recordsOf(this.parent?.data)
  }

  get mayAdd() {
    return this.mayChange && this.block.mayAddRecords
  }

  get mayDelete() {
    return this.mayChange && this.block.mayDeleteRecords
  }

  protected get mayCopy() {
    return this.mayAdd
  }

  get mayClear() {
    return this.mayDelete
  }

  /** The ways to add rows. */
  get additions(): ActionMenuEntry[] {
    const imports = this.page.imports.buildImportMenuItems(this.block, this.parent)
    const kinds = this.kindsOfRows
    const byHand = menuEntry('common.add', 'edit', () => this.add())
    return [...imports, ...(kinds.length ? kinds : [byHand])]
  }

  private get kindsOfRows(): ActionMenuEntry[] {
    const { additions } = this.block.kind
    if (!additions) return []
    // Keys are matched by their beginning: with a `keyStart` of '02', '0201' and '0202' each give
    // an entry and '0301' gives none. A dictionary that isn't cached gives no entries, and
    // `additions` then offers plain adding.
    const entries = dictionaryCache().getCachedDictionary(additions.dictionary)?.items ?? []
    return entries
      .filter(({ key }) => key.startsWith(additions.keyStart))
      .map(({ key, value }) => ({
        title: value,
        action: () => void this.add({ [additions.field]: key }),
      }))
  }

  async clearDetailRows() {
    if ((await showConfirmDialog(translateKey('common.clear_ask'))) !== 'yes') return
    this.remove(this.records)
  }

  /**
   * The permissions of this class start from this one, so an override that answers false also
   * takes away adding, copying, deleting and clearing.
   */
  protected get mayChange() {
    return !this.page.isReadOnly && hasUserRight(this.page.module.rights.edit)
  }

  /** Changes a field of a row without opening it. */
  protected async changeField(row: JsonMap, name: string, value: unknown) {
    const record = this.block.table.rows.get(this.idOf(row))
    if (!record) return
    // The row hasn't been opened, so the preparing that RowEditPage does on loading has to happen
    // here before a value is set.
    await this.page.prepareRow(this.block, record)
    record.findFormField(name)?.setFormFieldValue(value)
  }

  protected openRow(row: JsonMap): Promise<unknown> {
    return this.page.openRow(this.block, this.idOf(row))
  }

  private idOf(row: JsonMap) {
    return Number(row[this.block.keyField] ?? 0)
  }

  private get batchRemoval(): ActionMenuEntry {
    const remove = async () => {
      if ((await showConfirmDialog(translateKey('common.delete_confirm'))) !== 'yes') return
      this.remove(this.list.selectedRows)
      this.list.selection.exitMultiSelectMode()
    }
    return { ...menuEntry('common.delete', 'delete', remove), dangerous: true }
  }

  protected rowActions(row: JsonMap): SwipeAction[] {
    const { block } = this
    const product = {
      title: translateKey('common.show_product'),
      action: () => openRowProduct(row),
    }
    const copy = { title: translateKey('common.copy'), action: () => this.copy(row) }
    const removal: SwipeAction = {
      title: translateKey('common.delete'),
      dangerous: true,
      confirmText: translateKey('common.delete_confirm'),
      action: () => this.remove([row]),
    }
    return [
      ...(this.mayDelete ? [removal] : []),
      ...(this.mayCopy ? [copy] : []),
      ...(leadsToProducts(block) ? [product] : []),
    ]
  }

  protected remove(rows: readonly JsonMap[]) {
    // The ids are all worked out before the block is called, so its own records may be passed, as
    // `clearDetailRows` does.
    this.block.removeRecords(...rows.map((row) => this.idOf(row)))
  }

  protected async add(values: JsonMap = {}) {
    // A second tap comes before the page is there.
    if (this.isAdding) return
    const row = this.block.addRecord(values, this.parent)
    // Set before the first await, so that a second call finds it. It holds until `openRow` is
    // through, or is let go at once where the block gave no row.
    this.isAdding = true
    try {
      if (row) await this.page.openRow(this.block, row.recordId, { isAdded: true })
    } catch (error) {
      // Nobody has seen it.
      if (row) this.block.removeRecords(row.recordId)
      throw error
    } finally {
      this.isAdding = false
    }
  }

  protected async copy(source: JsonMap) {
    // The key names one row alone, so the copy starts without that of its source.
    const values = withoutOwn(source, [this.block.keyField])
    const row = this.block.addRecord(values, this.parent)
    if (!row) return
    await this.page.prepareRow(this.block, row)
    await this.page.engine?.runRowCalculation(this.block, row)
  }
}
