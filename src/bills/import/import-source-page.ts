import { isJsonMap, textOf, type JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { currentSession } from '@/core/session'
import { showBottomSheetPanel } from '@/ui/dialogs'
import { PagedRows, type PageRequest } from '@/ui/lists/paged-rows'
import { Page } from '@/ui/page'
import type { ImportSourceRouteArgs } from '../model/route-args'
import { askForConditions } from '../search/condition-panel'
import { QueryScheme } from '../search/query-scheme'
import { getMainTableNode, idUnder, type ImportSource } from './source-rows'
import { loadSourceSelection, type SourceSelection } from './source-selection'
import SourceRowsSheet from './SourceRowsSheet.vue'

/** The records that an import can take. The user chooses whole ones, or rows of a single one. */
export class ImportSourcePage extends Page {
  readonly list: PagedRows<JsonMap>
  private loaded: SourceSelection | undefined
  private scheme: QueryScheme | undefined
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

  get canSearch() {
    return !!this.scheme?.all.some(({ isShown }) => isShown)
  }

  protected override async load() {
    const selection = await loadSourceSelection(this.args.scheme.select_kind)
    const { module_id, query_kind } = selection
    try {
      this.scheme = await QueryScheme.load(this.session, { module_id, query_kind })
    } catch (error) {
      // The records can be found without it.
      debugLog('loadImportSourceScheme: ', error)
    }
    this.loaded = selection
  }

  async openImportSourceSheet() {
    const { scheme } = this
    if (scheme && (await askForConditions(this.title, async () => scheme)))
      await this.list.restart()
  }

  finishWithChosen() {
    const ids = this.list.selection.getSelectedKeys().map(String)
    if (ids.length) this.finish({ ids })
  }

  /** Shows the rows of a record, to choose among them where the import takes single ones. */
  private async selectImportMasterRow(record: JsonMap) {
    const { list, selection } = this
    const id = String(list.rowKey(record))
    const rowDetail = getMainTableNode(this.args.detail)
    if (!rowDetail) return this.chooseRecord(id)

    const rows = new PagedRows<JsonMap>({
      rowKey: (row) => keyOf(row, rowDetail.bill_id_name),
      pageSize: Infinity,
      query: async () => {
        const found = await this.loadImportQueryDetailData(id, rowDetail.import_detail_id)
        // Most users want all of them, or nearly so.
        for (const row of found) rows.selection.toggleRow(rows.rowKey(row))
        return found
      },
    })
    const props = { title: this.title, selection, record, list: rows }
    const options = { height: '90%' }
    const rowIds = await showBottomSheetPanel<string[]>(SourceRowsSheet, props, options)
    if (rowIds?.length) this.chooseRecord(id, rowIds)
  }

  /** Of several records there may be more to come. */
  private chooseRecord(id: string, rowIds?: string[]) {
    const { selection } = this.list
    if (this.selection.isByRow) this.finish({ ids: [id], rowIds })
    else if (!rowIds || !selection.isSelected(id)) selection.toggleRow(id)
  }

  private async loadImportQueryPage({ index, size, signal, pageCounts }: PageRequest<JsonMap>) {
    const { select_kind, query_kind } = this.selection
    const { fields = [], sub_detail = [] } = this.scheme?.buildQuery() ?? {}
    const data = {
      select_kind,
      query_kind,
      import_detail_id: this.args.detail.import_detail_id,
      fields,
      sub_detail,
      page_size: size,
      page_index: index,
    }
    const rows = await this.session.loadDataList('import/query-data', { data, signal, pageCounts })
    return rows.filter(isJsonMap)
  }

  private async loadImportQueryDetailData(bill_id: string, import_detail_id: number) {
    const { select_kind, query_kind } = this.selection
    const data = { select_kind, query_kind, import_detail_id, bill_id, level: 1 }
    const rows = await this.session.loadDataList('import/query-detail-data', { data })
    return rows.filter(isJsonMap)
  }
}

/** Lists may know a record only by its plain id. */
const keyOf = (record: JsonMap, name: string) => idUnder(record, name) || textOf(record.id)
