/*
 * Ties the path for shared content to a page loaded on demand.
 */
import type { PageRoutes } from '@/ui/page-stack/pages'

export const routes: PageRoutes = {
  '/shared': { page: () => import('./SharedContentPage.vue') },
}
