/*
 * Maps the paths of the message pages to components loaded on demand; importing it also registers
 * the module's handler.
 */
import type { PageRoutes } from '@/ui/page-stack/pages'
import './module-handler'

export const routes: PageRoutes = {
  '/message': { page: () => import('./centre/MessagePage.vue') },
  '/message/search': { page: () => import('./search/MessageSearchPage.vue') },
  '/message/view': { page: () => import('./details/MessageDetailsPage.vue') },
}
