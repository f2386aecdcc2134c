/*
 * Maps two paths to pages imported on demand, each with the class that holds its arguments.
 */
import type { PageRoutes } from '@/ui/page-stack/pages'
import { ApprovalLogRouteArgs, BlockRowRouteArgs } from '../model/route-args'

export const routes: PageRoutes = {
  '/Spec/view': { page: () => import('./RowViewPage.vue'), args: BlockRowRouteArgs },
  'approval/log': { page: () => import('./logs/ApprovalLogPage.vue'), args: ApprovalLogRouteArgs },
}
