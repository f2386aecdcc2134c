/*
 * Maps the scan path to its page, imported on demand.
 */
import type { PageRoutes } from '@/ui/page-stack/pages'

export const routes: PageRoutes = {
  '/scan': { page: () => import('./scan-page/ScanPage.vue') },
}
