/*
 * Ties one path to its arguments and a page imported on demand.
 */
import type { PageRoutes } from '@/ui/page-stack/pages'
import { CustomTaskRouteArgs } from '../model/route-args'

export const routes: PageRoutes = {
  '/custom_task': { page: () => import('./CustomTaskPage.vue'), args: CustomTaskRouteArgs },
}
