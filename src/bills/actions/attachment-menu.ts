/*
 * Offers a single entry that opens the module's edit page for the attachments of a record under
 * way, or an empty list when the edit route, the right or that standing is missing.
 */
import { textOf, type JsonMap } from '@/core/json'
import { menuEntry, type ActionMenuEntry } from '@/ui/menus/action-menu'
import { pages } from '@/ui/page-stack/pages'
import type { BillModule } from '../model/module'
import { BillEditRouteArgs, type RecordListener } from '../model/route-args'
import { hasUserRight } from '../rights'
import { isUnderWay } from '../model/standing'

/** Changes the files of a record that can't be edited any more. */
export function buildAttachmentMenu(
  module: BillModule,
  record: JsonMap,
  listener: RecordListener,
): ActionMenuEntry[] {
  const { fields, rights, routes } = module
  const { edit } = routes
  // The right is asked for together with the record's op_code, not for the module alone.
  const mayChange = hasUserRight(rights.edit_attachments, textOf(record[fields.op_code]))
  if (!edit || !mayChange || !isUnderWay(module, record)) return []
  const args = new BillEditRouteArgs(Number(record[fields.id]), listener, {
    only: { title: 'sale.modify_attachments', parts: ['attachment'] },
  })
  return [menuEntry('sale.modify_attachments', 'attach_file', () => pages.push(edit, args))]
}
