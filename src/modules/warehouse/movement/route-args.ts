import type { JsonMap } from '@/core/json'
import type { QueryScheme } from '@/bills/conditions/query-scheme'

/** Opens the contracts that goods can be moved to, as far as a search finds them. */
export class ContractChoiceRouteArgs {
  constructor(
    readonly scheme: QueryScheme,
    readonly goods: JsonMap,
  ) {}
}
