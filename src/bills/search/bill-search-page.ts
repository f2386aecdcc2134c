import type { JsonMap } from '@/core/json'
import { translateKey } from '@/core/translations'
import type { PageRequest } from '@/ui/lists/paged-rows'
import type { ActionMenuEntry } from '@/ui/menus/action-menu'
import type { QuickSearchField, SearchChip } from '@/ui/search-boxes/field-search'
import { BillListPage } from '../list/bill-list-page'
import type { BillRowsOptions, ListedModule } from '../list/bill-rows'
import { pathOf } from '../model/module'
import type { ModuleModel } from '../model/module-model'
import type { BillSearchRouteArgs } from '../model/route-args'
import type { QueryScheme } from '../conditions/query-scheme'
import { SearchState } from './search-state'
import { buildTextQuery, loadQuickSearchFields } from './text-search'

/** What a page of results asks the server. */
export interface BillSearch {
  path: string
  query: JsonMap
  /** What the server calls the first page. */
  firstPage?: 0 | 1
}

/** What the search box offers. */
export interface SearchBoxOptions {
  /** Those in which a text can be searched; undefined while they load. */
  fields: readonly QuickSearchField[] | undefined
  /** One condition at a time. */
  single?: boolean
  hint?: string
  /** Leads to the search by conditions. */
  advanced?: ActionMenuEntry[]
  /** Reads a text with the camera. */
  scan?: () => Promise<string>
}

/** The records of a module that contain a text, or that meet the conditions of a search form. */
export class BillSearchPage extends BillListPage {
  readonly search = new SearchState<BillSearch>(this.session)
  /** What the search box begins with. */
  opening: BillSearchRouteArgs['search']
  /** Names the text in place of rows. */
  readonly nothingFound: string = 'common.search_data_empty'

  constructor(module: ListedModule, search: BillSearchRouteArgs['search'] = {}) {
    super(module)
    this.opening = search
  }

  /** What is shown, and how much there is of it. */
  override get title() {
    const { countText } = this.rows.list
    return translateKey(this.module.title) + translateKey('common.search_result') + countText
  }

  override get emptyText() {
    return this.search.asked ? translateKey(this.nothingFound) : ''
  }

  get box(): SearchBoxOptions {
    const title = translateKey('common.search_advance')
    const advanced = [{ title, action: () => void this.openSearchConditions() }]
    return { fields: this.search.fields, advanced }
  }

  protected override async load() {
    void this.search.awaitFields(this.loadQuickSearchFields())
    await super.load()
    const { scheme } = this.opening
    if (!scheme) return
    this.search.keepScheme(this.searchForm.query_kind, scheme)
    this.searchByConditions(scheme)
  }

  protected override createFilters() {
    return []
  }

  protected override createRows(model: ModuleModel, options: BillRowsOptions) {
    return super.createRows(model, { ...options, listBelow: this.opening.listBelow })
  }

  protected override belongs() {
    return true
  }

  protected async loadQuickSearchFields(): Promise<QuickSearchField[]> {
    const fields = await loadQuickSearchFields(this.session, this.searchForm)
    return fields.filter(({ name }) => !this.isSecret(name.toLowerCase()))
  }

  /** Whoever may not see a field could find out its value by searching for it. */
  private readonly isSecret = (fieldName: string) => !!this.module.isSecret?.(fieldName, {})

  /** By what the server knows the searches of the module. */
  private get searchForm() {
    const { module_id, quick_search_kind: query_kind } = this.module
    return { module_id, query_kind }
  }

  searchByText(chips: readonly SearchChip[]) {
    this.search.askText(chips[0] && this.buildTextSearch(chips, chips[0].text))
    this.showFound()
  }

  protected buildTextSearch(chips: readonly SearchChip[], _text: string): BillSearch {
    const path = pathOf(this.module, 'quick-query')
    return { path, query: buildTextQuery(this.searchForm, chips), firstPage: 0 }
  }

  async openSearchConditions() {
    const { isSecret, searchForm } = this
    const { title, track_id } = this.module
    const source = { ...searchForm, track_id, isSecret }
    const scheme = await this.search.fillIn(translateKey(title), source)
    if (scheme) this.searchByConditions(scheme)
  }

  private searchByConditions(scheme: QueryScheme) {
    const { track_id } = this.module
    // The form may be changed while further pages of these results are still to come.
    this.search.askConditions(scheme, {
      path: pathOf(this.module, 'query'),
      query: { ...scheme.buildQuery(), ...(track_id && { track_id }) },
    })
    this.showFound()
  }

  private showFound() {
    this.opening = {}
    void this.reload()
  }

  protected override async queryBillList(request: PageRequest<JsonMap>) {
    const { asked } = this.search
    if (!asked) return []
    const { path, query, firstPage = 1 } = asked
    return this.loadRows(path, query, { ...request, index: request.index - 1 + firstPage })
  }
}
