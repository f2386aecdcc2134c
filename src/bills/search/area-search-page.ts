import type { JsonMap } from '@/core/json'
import { currentSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import type { ListQuery } from '@/ui/lists/list-query'
import type { ActionMenuEntry } from '@/ui/menus/action-menu'
import { Page } from '@/ui/page'
import type { SearchChip } from '@/ui/search-boxes/field-search'
import type { QueryScheme } from '../conditions/query-scheme'
import { SearchState } from './search-state'
import { buildTextQuery, loadQuickSearchFields } from './text-search'

/** Finds what is no bill, such as mails: by a text, or by the conditions of a search form. */
export abstract class AreaSearchPage extends Page {
  protected readonly session = currentSession()
  readonly search = new SearchState<ListQuery>(this.session)

  /** `query_kind`: the number of the search by a text. `name`: what the server's paths begin with. */
  constructor(private readonly area: { module_id: number; query_kind: number; name: string }) {
    super()
  }

  /** The searches by conditions. */
  abstract get searches(): readonly ActionMenuEntry[]

  /** What was found, and how much there is of it. */
  abstract get title(): string

  protected abstract restart(): Promise<void>

  protected override async load() {
    const { module_id, query_kind } = this.area
    void this.search.awaitFields(loadQuickSearchFields(this.session, { module_id, query_kind }))
  }

  searchByText(chips: readonly SearchChip[]) {
    const { name, ...search } = this.area
    const data = buildTextQuery(search, chips)
    this.search.askText(chips[0] && { path: `${name}/quick-query`, data, withoutLastId: true })
    void this.restart()
  }

  protected askForConditions(query_kind: number, title: string) {
    const { module_id } = this.area
    return this.search.fillIn(translateKey(title), { module_id, query_kind })
  }

  protected searchByConditions(scheme: QueryScheme, more: JsonMap = {}) {
    const data = { ...scheme.buildQuery(), ...more }
    this.search.askConditions(scheme, { path: `${this.area.name}/query`, data })
    void this.restart()
  }
}
