/*
 * Gives the tracking paths their lazily loaded pages; the bare import also registers the module
 * handler.
 */
import type { Component } from 'vue'
import type { PageRoutes } from '@/ui/page-stack/pages'
import './module-handler'

/**
 * Page maker and view load side by side once the returned loader is called, and `default` keeps
 * the shape of an imported component module.
 */
const followUpPage = (loadView: () => Promise<{ default: Component }>) => async () => {
  const [{ followUpPage: make }, view] = await Promise.all([
    import('./follow-up-pages'),
    loadView(),
  ])
  return { default: make(view.default) }
}

const search = { page: followUpPage(() => import('@/bills/search/BillSearchPage.vue')) }

export const routes: PageRoutes = {
  '/tracking': { page: () => import('./FollowUpKindsPage.vue') },
  '/tracking/list': { page: followUpPage(() => import('@/bills/list/BillListPage.vue')) },
  '/tracking/edit': { page: followUpPage(() => import('@/bills/edit/BillEditPage.vue')) },
  '/tracking/quick_search_list': search,
  '/tracking/search_list': search,
}
