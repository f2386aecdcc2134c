/*
 * Ties the agenda's two paths to pages loaded on demand; importing it also registers the agenda's
 * module handler.
 */
import type { PageRoutes } from '@/ui/page-stack/pages'
import './module-handler'

export const routes: PageRoutes = {
  '/agenda': { page: () => import('./calendar/AgendaPage.vue') },
  '/agenda/edit': { page: () => import('./edit/AgendaEditPage.vue') },
}
