/*
 * Ties the path '/modules' to a page imported on demand.
 */
import type { PageRoutes } from '@/ui/page-stack/pages'

export const routes: PageRoutes = {
  '/modules': { page: () => import('./ModuleGridPage.vue') },
}
