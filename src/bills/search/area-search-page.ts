import type { JsonMap } from '@/core/json'
import { onceFor } from '@/core/once'
import { currentSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import type { ListQuery } from '@/ui/lists/list-query'
import type { ActionMenuEntry } from '@/ui/menus/action-menu'
import { Page } from '@/ui/page'
import type { QuickSearchField, SearchChip } from '@/ui/search-boxes/field-search'
import { askForConditions } from './ask-conditions'
import { QueryScheme } from '../conditions/query-scheme'
import { buildTextQuery, loadQuickSearchFields } from './text-search'

/** Finds what is no bill, such as mails: by a text, or by the conditions of a search form. */
export abstract class AreaSearchPage extends Page {
  /** Those in which a text can be searched; undefined while they load. */
  fields: readonly QuickSearchField[] | undefined
  /** What is searched for; undefined: nothing yet. */
  query: ListQuery | undefined
  /** The conditions, to be read; empty for a text. */
  conditions: readonly string[] = []
  /** Conditions take the place of a text, which the search box then forgets. */
  boxNumber = 0
  protected readonly session = currentSession()
  /** The search forms as the user has left them. */
  private readonly schemes = new Map<number, Promise<QueryScheme>>()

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
    // Whoever searches in all of them doesn't wait for them.
    void loadQuickSearchFields(this.session, { module_id, query_kind }).then(
      (fields) => (this.fields = fields),
    )
  }

  searchByText(chips: readonly SearchChip[]) {
    const { name, ...search } = this.area
    const data = buildTextQuery(search, chips)
    this.conditions = []
    this.run(chips[0] && { path: `${name}/quick-query`, data, withoutLastId: true })
  }

  protected askForConditions(query_kind: number, title: string) {
    const { module_id } = this.area
    const load = async () => {
      const scheme = await QueryScheme.load(this.session, { module_id, query_kind })
      // One without conditions may get some until the next time.
      if (!scheme.hasConditions) this.schemes.delete(query_kind)
      return scheme
    }
    return askForConditions(translateKey(title), () => onceFor(this.schemes, query_kind, load))
  }

  protected searchByConditions(scheme: QueryScheme, more: JsonMap = {}) {
    this.conditions = scheme.summary
    this.boxNumber += 1
    this.run({ path: `${this.area.name}/query`, data: { ...scheme.buildQuery(), ...more } })
  }

  private run(query: ListQuery | undefined) {
    this.query = query
    void this.restart()
  }
}
