import { debugLog } from '@/core/log'
import { RequestError } from '@/core/requests'
import { currentSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import type { JsonMap } from '@/core/json'
import type { TextRewriter } from '@/forms/display/shown-field'
import { menuEntry, type ActionMenuEntry } from '@/ui/menus/action-menu'
import { Page } from '@/ui/page'
import { createBillRows, type BillRows, type ListedModule } from '../list/bill-rows'
import { Bill } from '../model/bill'
import type { BillBlock } from '../model/bill-block'
import { getOrCreateModuleModel } from '../model/module-model'
import {
  BillEditRouteArgs,
  type BillViewRouteArgs,
  type RecordListener,
  type RowsChange,
} from '../model/route-args'
import { openPageOf } from '../open-page'
import { isInTrash } from '../model/standing'
import { mayEditRecord } from '../rights'

/** One record with all its parts, to read. What a module does otherwise, its own page class overrides. */
export class BillViewPage extends Page implements RecordListener {
  /** Counts how often the record was got: its parts are then got anew, too. */
  generation = 0
  /** Whether the user may change the record, or only look at it. */
  mayEdit = false
  protected readonly session = currentSession()
  private shown: { bill: Bill; rows: BillRows; turn: number } | undefined
  private turns = 0
  /** Something was done with the record, and the page is to show what has become of it. */
  private isChanged = false

  constructor(
    readonly module: ListedModule,
    protected readonly args: BillViewRouteArgs,
    /** Takes the page off the screen, and answers whether it did: it stays below a page that covers it. */
    private readonly leave: () => boolean,
  ) {
    super()
  }

  get bill() {
    return this.loaded.bill
  }

  /** What lists know about the records of the module, and what they do with them, holds for this one as well. */
  get rows() {
    return this.loaded.rows
  }

  /** The record itself. */
  get record(): JsonMap {
    return this.bill.head?.data ?? {}
  }

  /** Changes what is shown of the record's own values. */
  readonly rewrite: TextRewriter = (...value) => this.rows.rewriteText(...value)

  /** Fields of its own that don't show, in lower case. */
  readonly hiddenFields: readonly string[] = []

  /** What the request for the record says besides. */
  protected get recordQuery(): JsonMap {
    return {}
  }

  get caption() {
    return this.shown?.bill.model.caption ?? translateKey(this.module.title)
  }

  /** What the page is called, before it says that it shows details. */
  get subject() {
    return this.caption
  }

  /** The parts that have a tab, in the server's order but for those that have a place of their own. */
  get blocks() {
    const blocks: BillBlock[] = []
    for (const block of this.bill.blocks) {
      const { placeInView = blocks.length } = block.kind
      if (block.type.view) blocks.splice(placeInView, 0, block)
    }
    return blocks.filter(({ isShownInView }) => isShownInView)
  }

  /** What can be done with the record, in the order of the buttons. Lists offer the same, but for the editing. */
  buildViewActions(): ActionMenuEntry[] {
    const { record, rows, module, mayEdit } = this
    const { isOnlyRead } = this.args.options
    const open = () => this.openEditFromView()
    const edit = mayEdit
      ? menuEntry('common.edit', 'edit', open)
      : menuEntry('common.browse', 'visibility', open)
    const entries = rows.buildRowMenuEntries(record).toReversed()
    const others = isOnlyRead ? entries.filter(({ dangerous }) => !dangerous) : entries
    return [
      ...(module.routes.edit && !isOnlyRead ? [edit] : []),
      ...others.map((entry) => ({ icon: entry.dangerous ? 'delete' : 'more_horiz', ...entry })),
    ]
  }

  async openEditFromView() {
    await openPageOf(this.module, 'edit', new BillEditRouteArgs(this.args.billId, this))
  }

  onRowsChanged(ids: readonly number[], change: RowsChange) {
    this.args.opener?.onRowsChanged(ids, change)
    if (this.closed || !ids.includes(this.args.billId)) return
    const isDeleted = change.removed || change.rows?.some(isInTrash)
    if (isDeleted && this.leave()) return
    const { id } = this.module.fields
    const row = change.rows?.find((other) => Number(other[id]) === this.args.billId)
    if (row) this.showChange(row)
    void this.showOutcome()
  }

  async onRecordSaved(id: number, values: JsonMap) {
    const { opener, billId } = this.args
    opener?.onRecordSaved(id, values)
    if (id !== billId) return
    this.showChange(values)
    const before = this.generation
    await this.showOutcome()
    // The server has worked out sums and numbers.
    if (this.generation > before) opener?.onRecordSaved(id, this.record)
  }

  private async showOutcome() {
    this.isChanged = true
    await this.refresh()
    this.isChanged = false
  }

  /** What has been done shows also when the record can't be got anew. */
  private showChange(values: JsonMap) {
    this.shown?.bill.table.loadRows([{ ...this.record, ...values }])
  }

  protected override async load() {
    this.turns += 1
    const turn = this.turns
    const model = await getOrCreateModuleModel(this.module, this.session)
    const bill = new Bill(model, this.args.billId, this.session, this.recordQuery, this.signal)
    await this.loadRecord(bill)
    // Who asked later knows better.
    if (this.shown && this.shown.turn > turn) return
    const query = async () => [this.record]
    const { opener } = this.args
    const rows = createBillRows(model, { query, listener: this, bill, opener }, this.module)
    this.shown = { bill, rows, turn }
    this.generation += 1
    // Whoever only reads the record needn't wait for the answer.
    mayEditRecord(model, this.record).then((mayEdit) => {
      if (this.shown?.turn === turn) this.mayEdit = mayEdit
    }, debugLog)
  }

  /** Somebody else may have deleted it, or moved it on: the list follows. */
  private async loadRecord(bill: Bill) {
    if (this.args.record) return bill.table.loadRows([this.args.record])
    const { opener } = this.args
    try {
      await bill.load()
    } catch (error) {
      // Whoever has given it away may not see it any more: that is no failure.
      const isRefused = error instanceof RequestError && !error.mayHaveArrived
      const isGivenAway = this.isChanged && (bill.isGone || isRefused)
      if (bill.isGone) opener?.onRowsChanged([bill.id], { removed: true })
      else if (isGivenAway) opener?.onRowsChanged([bill.id], {})
      if (isGivenAway && this.leave()) this.close()
      throw error
    }
    if (bill.head) opener?.onRecordLoaded?.(bill.head.data)
  }

  private get loaded() {
    if (!this.shown) throw new Error('the record is not loaded')
    return this.shown
  }
}
