import type { JsonMap } from '@/core/json'
import { menuEntry, type ActionMenuEntry } from '@/ui/menus/action-menu'
import { pages } from '@/ui/page-stack/pages'
import type { BillModule } from '../model/module'
import { kindOf } from '../model/record-kinds'
import { BillEditRouteArgs, type RecordListener } from '../model/route-args'
import { hasUserRight } from '../rights'

/** Begins a new record with what another one holds. It is of the same kind, which can need a right of its own. */
export function buildCopyMenu(
  module: BillModule,
  record: JsonMap,
  listener: RecordListener,
): ActionMenuEntry[] {
  const { fields, routes, add_right, hasCopies = true } = module
  const { edit } = routes
  const kind = kindOf(module, record)
  if (!edit || !hasCopies || !hasUserRight(kind?.right || add_right)) return []
  const options = { copy: true, kind: kind?.name }
  const args = new BillEditRouteArgs(Number(record[fields.id]), listener, options)
  return [menuEntry('common.copy', 'content_copy', () => pages.push(edit, args))]
}
