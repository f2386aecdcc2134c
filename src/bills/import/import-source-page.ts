import { shallowReactive } from 'vue'
import { textOf, type JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { onceFor } from '@/core/once'
import { currentSession } from '@/core/session'
import { showBottomSheetPanel } from '@/ui/dialogs'
import { PagedRows, type PageRequest } from '@/ui/lists/paged-rows'
import { showFailure } from '@/ui/overlay'
import { waitForResult } from '@/ui/overlay/run-operation'
import { Page } from '@/ui/page'
import type { ImportSourceRouteArgs } from '../model/route-args'
import { askForConditions } from '../search/ask-conditions'
import { QueryScheme } from '../conditions/query-scheme'
import { getMainTableNode, idUnder } from './source-rows'
import type { ImportSource } from '../model/import-scheme'
import { loadSourceSelection, type SourceSelection } from './source-selection'
import SourceRowsSheet from './SourceRowsSheet.vue'

/** The records that an import can take. The user chooses whole ones, or rows of a single one. */
export class ImportSourcePage extends Page {
  readonly list: PagedRows<JsonMap>
  /** By their keys, the rows that are taken of each; none as long as these are on their way. */
  private readonly chosen = shallowReactive(new Map<string, readonly string[] | undefined>())
  private readonly details = new Map<string, Promise<JsonMap[]>>()
  private loaded: SourceSelection | undefined
  private scheme: QueryScheme | undefined
  /** What the records answer. The form may be changed while further pages of them are still to come. */
  private conditions: JsonMap = {}
  private readonly session = currentSession()

  constructor(
    private readonly args: ImportSourceRouteArgs,
    /** Closes the page with what was chosen. */
    private readonly finish: (source: ImportSource) => void,
  ) {
    super()
    this.list = new PagedRows<JsonMap>({
      rowKey: (record) => keyOf(record, args.detail.bill_id_name),
      query: (request) => this.loadImportQueryPage(request),
      open: (record) => this.selectImportMasterRow(record),
    })
  }

  get title() {
    return this.args.scheme.caption
  }

  get selection() {
    if (!this.loaded) throw new Error('the selection is not loaded')
    return this.loaded
  }

  /** A search form that has not come is asked for again. */
  get canSearch() {
    return this.scheme?.hasConditions ?? true
  }

  protected override async load() {
    this.loaded = await loadSourceSelection(this.args.scheme.select_kind)
    // The records can be found without it.
    await this.loadScheme().catch(debugLog)
    this.takeConditions()
  }

  async openImportSourceSheet() {
    if (!(await askForConditions(this.title, () => this.loadScheme()))) return
    this.takeConditions()
    await this.list.restart()
  }

  private async loadScheme() {
    const { module_id, query_kind } = this.selection
    this.scheme ??= await QueryScheme.load(this.session, { module_id, query_kind })
    return this.scheme
  }

  private takeConditions() {
    const { fields = [], sub_detail = [] } = this.scheme?.buildQuery() ?? {}
    this.conditions = { fields, sub_detail }
  }

  get chosenCount() {
    return this.chosen.size
  }

  isChosen(record: JsonMap) {
    return this.chosen.has(this.idOf(record))
  }

  /** How many of its rows are taken. */
  countChosenRows(record: JsonMap) {
    return this.chosen.get(this.idOf(record))?.length ?? 0
  }

  /** Takes a record with all its rows, or takes it back. */
  async toggleRecord(record: JsonMap) {
    const id = this.idOf(record)
    // Without a key the server would tell the rows of others.
    if (!id || this.chosen.delete(id)) return
    this.choose(id)
    try {
      const rows = await this.loadImportQueryDetailData(id)
      if (this.chosen.has(id)) this.chosen.set(id, rows.map(this.rowKey))
    } catch (error) {
      this.chosen.delete(id)
      showFailure(error)
    }
  }

  async finishWithChosen() {
    const ids = [...this.chosen.keys()]
    const findRowIds = async (id: string) =>
      this.chosen.get(id) ?? (await this.loadImportQueryDetailData(id)).map(this.rowKey)
    const found = await waitForResult(() => Promise.all(ids.map(findRowIds)))
    if (found) this.finish({ ids, rowIds: found.flat() })
  }

  private choose(id: string, rowIds?: readonly string[]) {
    if (this.selection.isByRow) this.chosen.clear()
    this.chosen.set(id, rowIds)
  }

  /** Shows the rows of a record, to choose among them where the import takes single ones. */
  private async selectImportMasterRow(record: JsonMap) {
    const { selection } = this
    const id = this.idOf(record)
    if (!this.rowDetail || !id) return this.toggleRecord(record)
    const rows = new PagedRows<JsonMap>({
      rowKey: this.rowKey,
      pageSize: Infinity,
      isFixed: true,
      query: async ({ signal }) => {
        const found = await this.loadImportQueryDetailData(id)
        // Asked for once more meanwhile, they would be chosen and at once given back.
        if (signal.aborted) return found
        // Most users want all of them, or nearly so.
        for (const key of this.chosen.get(id) ?? found.map(this.rowKey))
          rows.selection.toggleRow(key)
        return found
      },
    })
    const props = { title: this.title, selection, record, list: rows }
    const options = { height: '90%' }
    const rowIds = await showBottomSheetPanel<string[]>(SourceRowsSheet, props, options)
    if (!rowIds) return
    if (selection.isByRow && !rowIds.length) return void this.chosen.delete(id)
    // Whoever is faster than its rows takes all of them.
    this.choose(id, rowIds.length ? rowIds : undefined)
    // There is no other one to choose besides.
    if (selection.isByRow) await this.finishWithChosen()
  }

  private idOf(record: JsonMap) {
    return String(this.list.rowKey(record))
  }

  private get rowDetail() {
    return getMainTableNode(this.args.detail)
  }

  private readonly rowKey = (row: JsonMap) => keyOf(row, this.rowDetail?.bill_id_name ?? '')

  private async loadImportQueryPage({ index, size, signal, pageCounts }: PageRequest<JsonMap>) {
    if (index === 1) {
      // Nobody takes what he doesn't see any more.
      this.chosen.clear()
      this.details.clear()
    }
    const { select_kind, query_kind } = this.selection
    const data = {
      select_kind,
      query_kind,
      import_detail_id: this.args.detail.import_detail_id,
      ...this.conditions,
      page_size: size,
      page_index: index,
    }
    return this.session.loadDataList('import/query-data', { data, signal, pageCounts })
  }

  /** The rows of a record; the server is asked once, unless it has none yet. */
  private async loadImportQueryDetailData(id: string) {
    const rows = await onceFor(this.details, id, () => this.fetchDetailRows(id))
    if (!rows.length) this.details.delete(id)
    return rows
  }

  private async fetchDetailRows(bill_id: string) {
    if (!this.rowDetail) return []
    const { select_kind, query_kind } = this.selection
    const { import_detail_id } = this.rowDetail
    const data = { select_kind, query_kind, import_detail_id, bill_id, level: 1 }
    return this.session.loadDataList('import/query-detail-data', { data })
  }
}

/** Lists may know a record only by its plain id. */
const keyOf = (record: JsonMap, name: string) => idUnder(record, name) || textOf(record.id)
