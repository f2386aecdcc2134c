import type { ModuleDefinition } from '@/bills/definition'
import type { ModuleRoutes } from '@/bills/model/module'
import {
  BillEditRouteArgs,
  BillViewRouteArgs,
  ProductSelectRouteArgs,
} from '@/bills/model/route-args'
import type { PageRoute, PageRoutes } from '@/ui/page-stack/pages'
import './product/module-handler'
import { billModuleEntry } from '@/bills/registry/catalogue'
import { modulePage } from '@/bills/registry/module-pages'

/** The modules that are built, by their ids. */
const modules: Record<number, () => Promise<{ default: ModuleDefinition }>> = {
  100: () => import('./customer'),
  400: () => import('./express'),
  501: () => import('./product'),
  1600: () => import('./quotation'),
  1700: () => import('./sale'),
}

export const builtModules = Object.keys(modules).map(Number)

/** What tells a module from the others; nothing for one that isn't built. */
export async function loadBillModule(moduleId: number) {
  return (await modules[moduleId]?.())?.default
}

const searchPage = () => import('@/bills/search/BillSearchPage.vue')

/** The framework's pages: each module has them under its own routes. */
const modulePages: readonly (PageRoute & { kind: keyof ModuleRoutes })[] = [
  { kind: 'list', page: () => import('@/bills/list/BillListPage.vue') },
  { kind: 'view', page: () => import('@/bills/view/BillViewPage.vue'), args: BillViewRouteArgs },
  { kind: 'edit', page: () => import('@/bills/edit/BillEditPage.vue'), args: BillEditRouteArgs },
  { kind: 'quick_search', page: searchPage },
  { kind: 'search_result', page: searchPage },
]

export const routes: PageRoutes = {
  '/customer/check_repeat': {
    page: modulePage(searchPage, () => import('./customer/duplicates')),
  },
  '/product/Select': {
    page: () => import('./product/ProductSelectPage.vue'),
    args: ProductSelectRouteArgs,
  },
}
for (const [moduleId, loadModule] of Object.entries(modules)) {
  const names = billModuleEntry(Number(moduleId)).routes
  for (const { kind, page, args } of modulePages) {
    const name = names[kind]
    if (name) routes[name] = { page: modulePage(page, loadModule), ...(args && { args }) }
  }
}
