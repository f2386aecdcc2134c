/*
 * Maps the library's two paths to pages loaded on demand, and registers its module handler on
 * import.
 */
import type { PageRoutes } from '@/ui/page-stack/pages'
import './module-handler'

export const routes: PageRoutes = {
  '/file': { page: () => import('./library/FileLibraryPage.vue') },
  '/file/details': { page: () => import('./details/FileDetailsPage.vue') },
}
