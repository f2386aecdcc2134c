/*
 * Ties '/row/edit' to its lazily imported page and argument class.
 */
import type { PageRoutes } from '@/ui/page-stack/pages'
import { RowEditRouteArgs } from './row-edit-args'

export const routes: PageRoutes = {
  '/row/edit': { page: () => import('./RowEditPage.vue'), args: RowEditRouteArgs },
}
