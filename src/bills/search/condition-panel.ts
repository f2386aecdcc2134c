import type { BillModule } from '../model/module'
import { currentSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import { showBottomSheetPanel } from '@/ui/dialogs'
import { Page } from '@/ui/page'
import { pages } from '@/ui/page-stack/pages'
import { BillSearchRouteArgs } from '../model/route-args'
import ConditionSheet from './ConditionSheet.vue'
import { QueryScheme } from './query-scheme'

type SchemeSource = () => Promise<QueryScheme>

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

/** Lets the user fill in a search form; undefined when he doesn't search. What he has entered stays in the form. */
export function askForConditions(title: string, source: SchemeSource) {
  const props = { title: title + translateKey('common.query'), source }
  return showBottomSheetPanel<QueryScheme>(ConditionSheet, props, { height: '90%' })
}

/** Asks for conditions from anywhere, and shows the module's records that meet them. */
export async function openModuleSearch({
  title,
  routes,
  module_id,
  query_kind,
}: Pick<BillModule, 'title' | 'routes' | 'module_id' | 'query_kind'>) {
  const session = currentSession()
  const load = () => QueryScheme.load(session, { module_id, query_kind })
  const scheme = await askForConditions(translateKey(title), load)
  if (scheme) await pages.push(routes.search_result, new BillSearchRouteArgs({ scheme }))
}
