/*
 * Ties the paths of the home area to their pages. Each import stands in a function, so a page is
 * fetched when that function is called.
 */
import type { PageRoutes } from '@/ui/page-stack/pages'

export const routes: PageRoutes = {
  '/modules': { page: () => import('./module-grid/ModuleGridPage.vue') },
  '/warehouse': { page: () => import('./module-grid/WarehouseMenuPage.vue') },
  '/workspace': { page: () => import('./workspace/WorkspacePage.vue') },
  '/early_warnings': { page: () => import('./warnings/EarlyWarningCentrePage.vue') },
  '/quick_launch': { page: () => import('./quick-launch/QuickLaunchSettingsPage.vue') },
  '/todo_settings': { page: () => import('./to-dos/TodoSettingsPage.vue') },
}
