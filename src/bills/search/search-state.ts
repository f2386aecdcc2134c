import { Model } from '@/core/model'
import { onceFor } from '@/core/once'
import type { UserSession } from '@/core/session'
import type { QuickSearchField } from '@/ui/search-boxes/field-search'
import { QueryScheme } from '../conditions/query-scheme'
import { askForConditions } from './ask-conditions'

/** What a page searches for, by a text or by the conditions of a search form, and what its search box shows of it. */
export class SearchState<Search> extends Model {
  /** Those in which a text can be searched; undefined while they load. */
  fields: readonly QuickSearchField[] | undefined
  /** What the rows answer; undefined as long as nothing is searched for. */
  asked: Search | undefined
  /** The conditions by which the rows were found, to be read; empty for a text. */
  conditions: readonly string[] = []
  /** Conditions take the place of a text, which the search box then forgets. */
  boxNumber = 0
  /** The search forms as the user has left them, by their numbers. */
  private readonly schemes = new Map<number, Promise<QueryScheme>>()

  constructor(private readonly session: UserSession) {
    super()
  }

  /** Whoever searches in all of them doesn't wait for them. */
  async awaitFields(fields: Promise<readonly QuickSearchField[]>) {
    this.fields = await fields
  }

  askText(search: Search | undefined) {
    this.conditions = []
    this.asked = search
  }

  askConditions(scheme: QueryScheme, search: Search) {
    this.conditions = scheme.summary
    this.boxNumber += 1
    this.asked = search
  }

  /** A form that was filled in elsewhere. */
  keepScheme(query_kind: number, scheme: QueryScheme) {
    this.schemes.set(query_kind, Promise.resolve(scheme))
  }

  /** Lets the user fill in a search form; undefined when he doesn't search. It keeps what was entered, for the next time. */
  fillIn(title: string, source: Parameters<typeof QueryScheme.load>[1]) {
    const { query_kind } = source
    const load = async () => {
      const scheme = await QueryScheme.load(this.session, source)
      // One without conditions may get some until then.
      if (!scheme.hasConditions) this.schemes.delete(query_kind)
      return scheme
    }
    return askForConditions(title, () => onceFor(this.schemes, query_kind, load))
  }
}
