import { currentSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import { showBottomSheetPanel } from '@/ui/dialogs'
import type { BillModule } from '../model/module'
import { BillSearchRouteArgs } from '../model/route-args'
import type { SchemeSource } from './condition-panel'
import ConditionSheet from './ConditionSheet.vue'
import { QueryScheme } from '../conditions/query-scheme'

/** Lets the user fill in a search form; undefined when he doesn't search. What he has entered stays in the form. */
export function askForConditions(title: string, source: SchemeSource) {
  const props = { title: title + translateKey('common.query'), source }
  return showBottomSheetPanel<QueryScheme>(ConditionSheet, props, { height: '90%' })
}

/** Asks how a module's records shall be searched, from anywhere; the answer opens the page with the results. */
export async function askForModuleSearch({
  title,
  module_id,
  query_kind,
  track_id,
}: Pick<BillModule, 'title' | 'module_id' | 'query_kind' | 'track_id'>) {
  const session = currentSession()
  const load = () => QueryScheme.load(session, { module_id, query_kind, track_id })
  const scheme = await askForConditions(translateKey(title), load)
  return scheme && new BillSearchRouteArgs({ scheme })
}
