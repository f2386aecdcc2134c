import type { JsonMap } from '@/core/json'
import { menuEntry, type ActionMenuEntry } from '@/ui/menus/action-menu'
import { pages } from '@/ui/page-stack/pages'
import type { BillModule } from '../model/module'
import { BillEditRouteArgs, type RecordListener } from '../model/route-args'
import { hasUserRight } from '../rights'

/** Begins a new record with what another one holds. */
export function buildCopyMenu(
  { fields, routes, add_right, hasCopies = true }: BillModule,
  record: JsonMap,
  listener: RecordListener,
): ActionMenuEntry[] {
  const { edit } = routes
  if (!edit || !hasCopies || !hasUserRight(add_right)) return []
  const args = new BillEditRouteArgs(Number(record[fields.id]), listener, { copy: true })
  return [menuEntry('common.copy', 'content_copy', () => pages.push(edit, args))]
}
