/*
 * Maps the paths of the account pages to functions that import them, so the code of a page is
 * loaded only when its function is called. Where a page takes arguments, the entry names their
 * class as well. That class is used as a value here, so its import cannot become a type-only one.
 */
import type { PageRoutes } from '@/ui/page-stack/pages'
import { ServerConnectionEditArgs, VersionHistoryEntry } from './page-args'

export const routes: PageRoutes = {
  '/profile': { page: () => import('./profile/ProfilePage.vue') },
  '/settings': { page: () => import('./settings/SettingsPage.vue') },
  '/themes': { page: () => import('./settings/ThemePage.vue') },
  '/language': { page: () => import('./settings/LanguagePage.vue') },
  '/bind': { page: () => import('./device-binding/DeviceBindPage.vue') },
  '/bind/list': { page: () => import('./device-binding/DeviceBindingListPage.vue') },
  '/change_password': { page: () => import('./password/ChangePasswordPage.vue') },
  '/avatar': { page: () => import('./avatar/AvatarPage.vue') },
  '/feedback': { page: () => import('./feedback/FeedbackPage.vue') },
  '/version_history': { page: () => import('./upgrade/VersionHistoryPage.vue') },
  '/version_entry': {
    page: () => import('./upgrade/VersionEntryPage.vue'),
    args: VersionHistoryEntry,
  },
  '/server_connection/edit': {
    page: () => import('./servers/ServerConnectionEditPage.vue'),
    args: ServerConnectionEditArgs,
  },
}
