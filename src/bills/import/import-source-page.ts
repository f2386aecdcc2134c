import { shallowReactive } from 'vue'
import { isJsonMap, type JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { currentSession } from '@/core/session'
import { showBottomSheetPanel } from '@/ui/dialogs'
import { PagedRows, type PageRequest } from '@/ui/lists/paged-rows'
import { Page } from '@/ui/page'
import type { ImportSourceRouteArgs } from '../model/route-args'
import { askForConditions } from '../search/condition-panel'
import { QueryScheme } from '../search/query-scheme'
import { findMainDetail, idUnder, type ImportSource } from './source-rows'
import { loadSourceSelection, type SourceSelection } from './source-selection'
import SourceRowsSheet from './SourceRowsSheet.vue'

/** The records that an import can take. The user chooses whole ones, or some of the rows of one. */
export class ImportSourcePage extends Page {
  readonly list: PagedRows<JsonMap>
  /** The keys of the chosen rows, by those of their records. */
  readonly chosen = shallowReactive(new Map<string, readonly string[]>())
  private loaded: SourceSelection | undefined
  private conditions: QueryScheme | undefined
  private readonly session = currentSession()
  private readonly rowLoads = new Map<string, Promise<readonly JsonMap[]>>()

  constructor(
    private readonly args: ImportSourceRouteArgs,
    private readonly answer: (source: ImportSource) => void,
  ) {
    super()
    this.list = new PagedRows<JsonMap>({
      rowKey: (record) => this.keyOf(record),
      query: (request) => this.query(request),
      open: (record) => this.openRecord(record),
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
    return !!this.conditions?.all.some(({ isShown }) => isShown)
  }

  /** What the rows below a record fill. */
  private get rowDetail() {
    return findMainDetail(this.args.detail)
  }

  protected override async load() {
    const selection = await loadSourceSelection(this.args.scheme.select_kind)
    const { module_id, query_kind } = selection
    // Without the form everything can still be found.
    this.conditions = await QueryScheme.load(this.session, { module_id, query_kind }).catch(...)
    this.loaded = selection
  }
  ...
}
