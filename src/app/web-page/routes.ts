/*
 * Ties the path /web to the in-app web page, whose component is imported on demand.
 */
import type { PageRoutes } from '@/ui/page-stack/pages'
import { WebPageArgs } from '@/ui/page-stack/web-page-args'

export const routes: PageRoutes = {
  '/web': { page: () => import('./InAppWebPage.vue'), args: WebPageArgs },
}
