/*
 * Ties the path of the import's source choice to its lazily loaded page.
 */
import type { PageRoutes } from '@/ui/page-stack/pages'
import { ImportSourceRouteArgs } from '../model/route-args'

export const routes: PageRoutes = {
  '/import/select': { page: () => import('./ImportSourcePage.vue'), args: ImportSourceRouteArgs },
}
