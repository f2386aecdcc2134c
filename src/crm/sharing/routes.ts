/*
 * Gives the two sharing pages their paths; the code of each is imported when its loader is called.
 */
import type { PageRoutes } from '@/ui/page-stack/pages'
import { CustomerShareRouteArgs } from './route-args'

export const routes: PageRoutes = {
  '/customer/share': {
    page: () => import('./CustomerSharePage.vue'),
    args: CustomerShareRouteArgs,
  },
  '/customer/share/modules': { page: () => import('./ShareModulesPage.vue') },
}
