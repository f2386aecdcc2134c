import type { PageRoutes } from '@/ui/page-stack/pages'
import { RowEditRouteArgs } from '../model/route-args'

export const routes: PageRoutes = {
  '/row/edit': { page: () => import('./RowEditPage.vue'), args: RowEditRouteArgs },
}
