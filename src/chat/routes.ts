/*
 * Maps each chat path to a function that imports its page, so listing a page here does not load it
 * yet.
 */
import type { PageRoutes } from '@/ui/page-stack/pages'

export const routes: PageRoutes = {
  '/chat': { page: () => import('./home/ChatHomePage.vue') },
  '/chat/conversation': { page: () => import('./conversation/ChatConversationPage.vue') },
  '/chat/search': { page: () => import('./search/ChatSearchPage.vue') },
  '/chat/user': { page: () => import('./profiles/ChatUserInfoPage.vue') },
  '/chat/group': { page: () => import('./profiles/ChatGroupInfoPage.vue') },
}
