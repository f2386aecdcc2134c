import { appendAll } from '@/core/append-all'
import { translateKey } from '@/core/translations'
import { asConsequence, currentCause } from '@/forms/record/causes'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { changeRowsTogether } from '@/forms/record/row-models'
import type { FormulaEngine } from '@/formulas/engine'
import type { ActionMenuEntry } from '@/ui/menus/action-menu'
import { showErrorSnackBar, showFailure, showInfoToast, showWarningToast } from '@/ui/overlay'
import { runJob } from '@/ui/overlay/job'
import { waitForResult } from '@/ui/overlay/run-operation'
import { Bill } from '../model/bill'
import { BillBlock } from '../model/bill-block'
import type { RuleImports } from '../model/field-rule'
import type { ImportScheme, ImportSource } from '../model/import-scheme'
import type { BillRules } from '../rules/bill-rules'
import { countAmounts, fitAmounts } from './brought-amounts'
import {
  chooseProducts,
  chooseSourceRows,
  scanProduct,
  toGuidSource,
  type ChooseSource,
} from './choose-source'
import { loadImportInterface } from './definitions'
import { GoodsSources } from './goods-sources'
import { ImportLoader } from './import-loader'
import { ImportOffers, ownImportOf } from './import-offers'
import { ImportWriter, type ImportedRecord } from './import-writer'
import { findKept, takeUpCurrency } from './kept-values'
import { LeftGoods } from './left-goods'
import { MixedGoods } from './mixed-goods'
import {
  countMissingRows,
  fillsHead,
  findGoods,
  findImportTargetTable,
  lacksStoredGoods,
  originOf,
  placeOf,
  rulesOf,
  type ImportNode,
  type ImportRequest,
  type ImportTable,
} from './source-rows'

/** More of them nobody reads. */
const MAX_NOTES = 5

/** What an import needs of the bill that it fills. */
export interface ImportedBill {
  readonly bill: Bill
  /** Nobody waits for the import any more. */
  readonly isClosed: boolean
  readonly engine: FormulaEngine | undefined
  readonly rules: BillRules | undefined
  prepareRow(block: BillBlock, row: RecordRowModel): Promise<void>
  openRow(block: BillBlock, rowId: number): Promise<unknown>
}

/**
 * Fills the bill that a page edits from other records, in the ways that the company has set up. An import runs like this:
 *
 * 1. The user takes one of the `ImportOffers` of a table and chooses records (`choose-source`), or a rule names them.
 * 2. `ImportLoader` gets all that they bring, but for what has come from them before.
 * 3. Goods that don't fit those in the bill come only after a question (`mixed-goods`, `brought-amounts`).
 * 4. `ImportWriter` puts everything in at once. What the user has written himself stays (`kept-values`).
 * 5. `GoodsSources` remembers what has come, for when its goods are taken out, and `LeftGoods` for when the bill is saved.
 */
export class BillImporter implements RuleImports {
  readonly offers: ImportOffers
  private isChoosing = false
  left = new LeftGoods()
  sources = new GoodsSources()
  private readonly mixed = new MixedGoods()

  constructor(private readonly edited: ImportedBill) {
    this.offers = new ImportOffers(edited)
  }

  /** As far as the ways to fill a table are known by now. */
  buildImportMenuItems(table: ImportTable, parent?: RecordRowModel): ActionMenuEntry[] {
    const entry = (scheme: ImportScheme, choose: ChooseSource): ActionMenuEntry => ({
      title: scheme.caption,
      action: () => void this.runImportSelection({ scheme, choose }, table, parent),
    })
    const schemes = this.offers.find(table)
    const imports = schemes.map((scheme) =>
      scheme.import_type === 'normal'
        ? { ...entry(scheme, chooseSourceRows), icon: 'description' }
        : { ...entry(scheme, chooseProducts), icon: 'inventory_2' },
    )
    const hasOwnScans = table instanceof BillBlock && !!table.kind.scans
    const schemeOf = (type: ImportScheme['import_type']) =>
      schemes.find(({ import_type }) => import_type === type)
    const ofProducts = schemeOf('product') ?? schemeOf('productMaterial')
    if (!ofProducts || hasOwnScans) return imports
    const scan = { ...entry(ofProducts, scanProduct), title: translateKey('common.scan') }
    return [...imports, { ...scan, image: 'scan' }]
  }

  /**
   * Fills the bill from records that are known already, or from single rows of them. Answers like `importSelectedRows`, and
   * tells what has come. `otherwise`: what it fills if its own table is not there.
   */
  async importRecords(
    kind: number,
    source: ImportSource,
    signal?: AbortSignal,
    otherwise?: ImportTable,
  ) {
    const writer = new ImportWriter(this.head, undefined, source)
    const missing = await this.importSelectedRows(writer, async () => {
      const detail = await loadImportInterface(kind)
      const table = detail && (findImportTargetTable(this.edited.bill, detail) ?? otherwise)
      return table && { table, detail, source, signal }
    })
    return missing === undefined ? undefined : { missing, records: writer.records }
  }

  runImport: RuleImports['runImport'] = async (kind, key, signal, before) => {
    // Modules can borrow that of another one, which names the table there.
    const { bill } = this.edited
    const result = await this.importRecords(kind, { ids: [key], before }, signal, bill)
    // The terms of whoever was chosen before are still there.
    if (result?.missing) showWarningToast(translateKey('common.import_missing', result.missing))
  }

  importProduct: RuleImports['importProduct'] = ({ block }, row, product) => {
    const { importKind, source, signal } = product
    return this.importSelectedRows(new ImportWriter(row, undefined, product), async () => {
      const detail = await loadImportInterface(importKind)
      const wanted = toGuidSource([source])
      return block && detail && { table: block, detail, source: wanted, row, signal }
    })
  }

  /** Lets the user choose the records first. */
  private async runImportSelection(
    { scheme, choose }: { scheme: ImportScheme; choose: ChooseSource },
    start: ImportTable,
    parent?: RecordRowModel,
  ) {
    if (this.isChoosing) return
    this.isChoosing = true
    try {
      const target = await waitForResult(() => this.findTarget(scheme, start))
      if (!target) return
      const { detail, table } = target
      const isFromBills = choose === chooseSourceRows
      if (isFromBills && lacksStoredGoods(this.edited.bill)) {
        showInfoToast(translateKey('common.import_after_saving'))
      }
      const source = await choose({ scheme, detail, table })
      if (!source?.ids.length) return
      const owner = table === start ? parent : undefined
      const writer = new ImportWriter(this.head, owner)
      const missing = await runJob(translateKey('common.importing'), ({ signal }) =>
        this.importSelectedRows(writer, async () => ({
          table,
          detail,
          source,
          signal,
          isFromBills,
        })),
      )
      if (missing) showWarningToast(translateKey('common.import_missing', missing))
      if (owner && writer.records.length && table instanceof BillBlock) {
        table.kind.afterChange?.(table, owner)
      }
      // The user goes on with what only he knows of each product: quantities and prices.
      const [{ table: filled, row } = {}] = writer.records
      if (choose === chooseProducts && row && filled instanceof BillBlock)
        void this.edited.openRow(filled, row.recordId)
    } catch (error) {
      showFailure(error)
    } finally {
      this.isChoosing = false
    }
  }

  private async findTarget({ import_kind }: ImportScheme, start: ImportTable) {
    const detail = await loadImportInterface(import_kind)
    const isOwn = import_kind === ownImportOf(start)
    const table = detail && (isOwn ? start : findImportTargetTable(this.edited.bill, detail, start))
    if (!table) throw new Error(translateKey('common.no_import_main'))
    return { detail, table }
  }

  /** Answers how many of the records there were not any more; undefined: no such import is set up. */
  private async importSelectedRows(
    writer: ImportWriter,
    findRequest: () => Promise<ImportRequest | undefined>,
  ) {
    const { edited } = this
    const { bill } = edited
    const cause = currentCause()
    const missing = await edited.engine?.calculateAfterImport(async (values) => {
      const request = await findRequest()
      if (!request) return undefined
      const { isFilled } = this
      const loaded = await new ImportLoader(request, isFilled, this.sources).load()
      const node = fitAmounts(loaded, bill, { isFilled })
      const heads = findGoods(node)?.rows.length ? await this.findHeads(node, request) : undefined
      const isOver = () => edited.isClosed || isGivenUp(request)
      const isWanted = !isOver() && (await this.mixed.confirm(bill, node, heads, request))
      if (!isWanted || isOver()) return 0
      writer.keep(bill, findKept(bill, node, request))
      const kept = writer.keptFields
      const write = () => changeRowsTogether(() => this.write(node, writer, heads))
      asConsequence(cause, () => edited.rules?.takeUpImport(write, kept))
      this.sources.remember(bill, heads ?? node, node, writer)
      this.left.remember(node, writer.records)
      appendAll(values, writer.values)
      await this.complete(writer.records)
      return countMissingRows(node, request.source)
    })
    showErrorSnackBar(writer.notes.slice(0, MAX_NOTES).join('\n'), 'warning')
    return missing
  }

  private write(node: ImportNode, writer: ImportWriter, heads: ImportNode | undefined) {
    const { bill } = this.edited
    if (fillsHead(node, bill) && findGoods(node)) this.sources.begin(bill, node)
    // Goods that come into a currency are given away where they cost nothing.
    else if (heads) takeUpCurrency(bill, heads)
    writer.write(countAmounts(node, bill, this.sources.sums, writer.notes))
    this.tellOrigin(writer.records)
  }

  /** The records whose goods come. Goods alone don't say whose they are: the import that takes the whole record does. */
  private async findHeads(node: ImportNode, { detail, source, isFromBills }: ImportRequest) {
    const { bill } = this.edited
    // Unless rows are chosen, only the first one brings some.
    const rows = source.rowIds?.length ? node.rows : node.rows.slice(0, 1)
    if (node.table === bill) return { ...node, rows }
    if (!isFromBills) return undefined
    const kinds = this.offers.findAll(bill).map(({ import_kind }) => import_kind)
    const details = await Promise.all(kinds.map(loadImportInterface))
    const whole = details.find((one) => one?.source_module_id === detail.source_module_id)
    if (!whole) return undefined
    const request = { table: bill, detail: { ...whole, below: [] }, source }
    return new ImportLoader(request, false, this.sources).load()
  }

  /** The last import counts. */
  private tellOrigin(records: readonly ImportedRecord[]) {
    const origins = records.map(({ detail }) => originOf(this.edited.bill, detail))
    for (const [name, value] of Object.entries<unknown>(Object.assign({}, ...origins))) {
      this.head.findFormField(name)?.setFormFieldValue(value)
    }
  }

  /** A record that fails here only lacks what it would have got besides, which the user has to know. */
  private async complete(records: readonly ImportedRecord[]) {
    const ends = await Promise.allSettled(records.map((record) => this.completeRecord(record)))
    const failure = ends.find((end) => end.status === 'rejected')
    if (failure && !this.edited.isClosed) showFailure(failure.reason)
  }

  private async completeRecord({ table, row, source, detail, isAdded }: ImportedRecord) {
    const { edited } = this
    if (table instanceof BillBlock) {
      await edited.prepareRow(table, row)
      if (isAdded) edited.rules?.followValues(row, placeOf(table))
    }
    await rulesOf(table).imported?.[detail.import_detail_id]?.(source, this.runImport, row)
  }

  /** The bill has a newer version, to which this belongs. */
  goOnFrom({ left, sources }: BillImporter) {
    this.left = left
    this.sources = sources
  }

  /** Whether the bill holds already what it says of itself. */
  get isFilled() {
    return this.sources.hasSome || !this.head.isNew || this.head.isCopy
  }

  private get head() {
    const { head } = this.edited.bill
    if (!head) throw new Error('there is no record')
    return head
  }
}

/** Whether nobody wants what it brings any more. */
const isGivenUp = ({ table, row, signal }: ImportRequest) =>
  !!signal?.aborted || (!!row && table.table.rows.get(row.recordId) !== row)
