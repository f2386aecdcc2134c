import { shallowReactive } from 'vue'
import type { JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { translateKey } from '@/core/translations'
import type { RecordRowModel } from '@/forms/record-row/record-row-model'
import type { ActionMenuEntry } from '@/ui/menus/action-menu'
import { showErrorSnackBar, showErrorToast, showFailure, showWarningToast } from '@/ui/overlay'
import { runJob } from '@/ui/overlay/job'
import type { BillEditPage } from '../edit/bill-edit-page'
import { BillBlock } from '../model/bill'
import {
  chooseProducts,
  chooseSourceRows,
  scanProduct,
  toSource,
  type ChooseSource,
} from './choose-source'
import { loadImportInterface, loadImportSchemes, type ImportScheme } from './definitions'
import { ImportWriter, type ImportedRecord } from './import-writer'
import {
  countMissingRows,
  findImportTargetTable,
  loadImportNode,
  type ImportRequest,
  type ImportTable,
} from './source-rows'

/** More of them nobody reads. */
const MAX_REFUSALS = 5

interface ProductImport {
  block: BillBlock
  row: RecordRowModel
  /** As its dictionary knows it. */
  product: JsonMap
  /** The number of the import. */
  kind: number
  /** Aborted when the user has chosen another one meanwhile. */
  signal: AbortSignal
  takeUp: (write: () => void) => void
}

/** Fills the bill that a page edits from other records, in the ways that the company has set up. */
export class BillImporter {
  /** What each table offers, by its catalogue. */
  private readonly schemes = shallowReactive(new Map<number, readonly ImportScheme[]>())
  private isChoosing = false

  constructor(private readonly page: BillEditPage) {}

  /** Asks what a table can be filled with. Nobody is kept from filling it by hand. */
  async loadSchemes(table: ImportTable) {
    const { withoutImports = [] } = this.rulesOf(table)
    try {
      const schemes = await loadImportSchemes(table.catalog_id)
      const offered = schemes.filter(({ import_kind }) => !withoutImports.includes(import_kind))
      this.schemes.set(table.catalog_id, offered)
    } catch (error) {
      debugLog('loadImportSchemes: ', error)
    }
  }

  /** As far as the ways to fill a table are known by now. */
  buildImportMenuItems(table: ImportTable, parent?: RecordRowModel): ActionMenuEntry[] {
    const entry = (scheme: ImportScheme, choose: ChooseSource): ActionMenuEntry => ({
      title: scheme.caption,
      action: () => void this.runImportSelection({ scheme, choose }, table, parent),
    })
    return (this.schemes.get(table.catalog_id) ?? []).flatMap((scheme) => {
      if (scheme.import_type === 'normal') {
        return { ...entry(scheme, chooseSourceRows), icon: 'description' }
      }
      const scan = { ...entry(scheme, scanProduct), title: translateKey('common.scan') }
      return [
        { ...entry(scheme, chooseProducts), icon: 'inventory_2' },
        ...(scheme.import_type === 'product' ? [{ ...scan, image: 'scan' }] : []),
      ]
    })
  }

  /** Fills the bill from records that are known already. Answers like `importSelectedRows`. */
  async runImportOfKind(kind: number, ids: readonly string[], signal?: AbortSignal) {
    const { bill, head } = this.page
    return this.importSelectedRows(new ImportWriter(head), async () => {
      const detail = await loadImportInterface(kind)
      const table = detail && findImportTargetTable(bill, detail)
      return table && { table, detail, source: { ids }, signal }
    })
  }

  /** Fills a row from the product that was chosen for it. */
  importProduct({ block, row, product, kind, signal, takeUp }: ProductImport) {
    const findRequest = async () => {
      const detail = await loadImportInterface(kind)
      return detail && { table: block, detail, source: toSource(detail, [product]), signal }
    }
    return this.importSelectedRows(new ImportWriter(row), findRequest, takeUp)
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
      const detail = await loadImportInterface(scheme.import_kind)
      const table = detail && findImportTargetTable(this.page.bill, detail, start)
      if (!table) return showErrorToast(translateKey('common.no_import_main'))
      const source = await choose({ scheme, detail, table })
      if (!source?.ids.length) return
      const writer = new ImportWriter(this.page.head, table === start ? parent : undefined)
      const missing = await runJob(translateKey('common.importing'), ({ signal }) =>
        this.importSelectedRows(writer, async () => ({ table, detail, source, signal })),
      )
      if (missing) showWarningToast(translateKey('common.import_missing', missing))
      // The user goes on with what only he knows of each product: quantities and prices.
      const [{ table: filled, row } = {}] = writer.records
      if (choose === chooseProducts && row && filled instanceof BillBlock)
        void this.page.openRow(filled, row.recordId)
    } catch (error) {
      showFailure(error)
    } finally {
      this.isChoosing = false
    }
  }

  /**
   * Nothing is written before everything has been loaded. Answers how many of the records there were not any more;
   * undefined: no such import is set up. `takeUp` writes it where the rules of the filled record know of it.
   */
  private async importSelectedRows(
    writer: ImportWriter,
    findRequest: () => Promise<ImportRequest | undefined>,
    takeUp = (write: () => void) => this.page.rules?.takeUpImport(write),
  ) {
    const { page } = this
    const missing = await page.engine?.calculateAfterImport(async (values) => {
      const request = await findRequest()
      if (!request) return undefined
      const node = await loadImportNode(request)
      if (request.signal?.aborted || page.closed) return 0
      takeUp(() => writer.write(node))
      values.push(...writer.values)
      // A record that fails here only lacks what it would have got besides.
      await Promise.allSettled(writer.records.map((record) => this.completeRecord(record)))
      return countMissingRows(node, request.source)
    })
    showErrorSnackBar(writer.refusals.slice(0, MAX_REFUSALS).join('\n'), 'warning')
    return missing
  }

  private async completeRecord({ table, row, source, detail }: ImportedRecord) {
    const isPart = table instanceof BillBlock
    if (isPart) await this.page.prepareRow(table, row)
    const complete = this.rulesOf(table).imported?.[detail.import_detail_id]
    await complete?.(source, (kind, key) => this.runImportOfKind(kind, [key]), row)
  }

  private rulesOf(table: ImportTable) {
    return (table instanceof BillBlock ? table.kind.rows : this.page.module.head) ?? {}
  }
}
