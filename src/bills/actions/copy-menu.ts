import type { JsonMap } from '@/core/json'
import { menuEntry, type ActionMenuEntry } from '@/ui/menus/action-menu'
import { pages } from '@/ui/page-stack/pages'
import type { BillModule } from '../model/module'
import { kindOf } from '../model/record-kinds'
import { BillEditRouteArgs, type RecordListener } from '../model/route-args'

/** Begins a new record of the same kind with what another one holds, for whoever may make one. */
export function buildCopyMenu(
  module: BillModule,
  record: JsonMap,
  listener: RecordListener,
): ActionMenuEntry[] {
  const { fields, routes, hasCopies = true } = module
  const { edit } = routes
  if (!edit || !hasCopies) return []
  const options = { copy: true, kind: kindOf(module, record)?.name }
  const args = new BillEditRouteArgs(Number(record[fields.id]), listener, options)
  return [menuEntry('common.copy', 'content_copy', () => pages.push(edit, args))]
}
