import type { BlockKind } from '@/bills/model/block-kind'
import type { ModuleAction } from '@/bills/model/module'
import { BillEditRouteArgs } from '@/bills/model/route-args'
import { pages } from '@/ui/page-stack/pages'

/** What a bill of money consists of: whom it is for, and which contracts. */
export const linesPart = (detailRoute: string, path = '/detail'): BlockKind => ({
  type: 'rows',
  path,
  detailRoute,
})

/** Such bills are only read here, but for some of their parts. */
export function changeOfParts(
  route: string,
  parts: readonly string[],
  action: Omit<ModuleAction, 'run'>,
): ModuleAction {
  const only = { title: action.title, parts }
  return {
    ...action,
    run: ({ id, listener }) => pages.push(route, new BillEditRouteArgs(id, listener, { only })),
  }
}

export const changeOfFiles = (
  route: string,
  action: Pick<ModuleAction, 'right' | 'inAnyState'>,
): ModuleAction =>
  changeOfParts(route, ['attachment'], {
    title: 'sale.modify_attachments',
    icon: 'attach_file',
    ...action,
  })
