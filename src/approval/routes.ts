/*
 * Serves both approval paths from one lazily loaded page; only the list path takes arguments.
 */
import { ApprovalListArgs } from '@/bills/registry/module-handlers'
import type { PageRoutes } from '@/ui/page-stack/pages'

const page = () => import('./ApprovalPage.vue')

export const routes: PageRoutes = {
  '/approval': { page },
  '/approval/common/list': { page, args: ApprovalListArgs },
}
