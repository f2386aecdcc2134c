/*
 * Ties the gallery's path to a page that is loaded on demand.
 */
import type { PageRoutes } from '@/ui/page-stack/pages'

export const routes: PageRoutes = {
  '/image-gallery': { page: () => import('./ImageGalleryPage.vue') },
}
