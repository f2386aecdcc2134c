import { Page } from '@/ui/page'
import type { QueryScheme } from '../conditions/query-scheme'

export type SchemeSource = () => Promise<QueryScheme>

/** A search form while the user fills it in. */
export class ConditionPanel extends Page {
  scheme: QueryScheme | undefined

  constructor(private readonly source: SchemeSource) {
    super()
  }

  protected override async load() {
    this.scheme = await this.source()
  }
}
