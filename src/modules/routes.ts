import type { ModuleDefinition } from '@/bills/definition'
import type { ModuleRoutes } from '@/bills/model/module'
import {
  BillEditRouteArgs,
  BillViewRouteArgs,
  CustomTaskRouteArgs,
  ProductSelectRouteArgs,
} from '@/bills/model/route-args'
import type { PageRoute, PageRoutes } from '@/ui/page-stack/pages'
import './product/module-handler'
import { billModuleEntry } from '@/bills/registry/catalogue'
import { modulePage } from '@/bills/registry/module-pages'

type LoadModule = () => Promise<{ default: ModuleDefinition }>

/** The modules that are built, by their ids. */
const modules: Readonly<Record<number, LoadModule>> = {
  100: () => import('./customer'),
  400: () => import('./express'),
  501: () => import('./product'),
  1600: () => import('./quotation'),
  1700: () => import('./sale'),
  1801: () => import('./task'),
  2000: () => import('./production'),
  2101: () => import('./purchase'),
  2400: () => import('./inspection'),
  3000: () => import('./shipment-plan'),
  3001: () => import('./shipment'),
  3101: () => import('./declaration'),
  3102: () => import('./settlement'),
  3103: () => import('./invoice'),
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

/** The framework's pages for a module, under the names that it gives them. */
function pagesOf(names: Partial<ModuleRoutes>, loadModule: LoadModule): PageRoutes {
  const found = modulePages.flatMap(({ kind, page, args }) => {
    const name = names[kind]
    const route = { page: modulePage(page, loadModule), ...(args && { args }) }
    return name ? [[name, route] as const] : []
  })
  return Object.fromEntries(found)
}

const workList = {
  page: () => import('@/bills/tasks/CustomTaskPage.vue'),
  args: CustomTaskRouteArgs,
}

export const routes: PageRoutes = {
  ...Object.assign(
    {},
    ...Object.entries(modules).map(([id, loadModule]) =>
      pagesOf(billModuleEntry(Number(id)).routes, loadModule),
    ),
  ),
  '/customer/check_repeat': {
    page: modulePage(searchPage, () => import('./customer/duplicates')),
  },
  '/product/Select': {
    page: () => import('./product/ProductSelectPage.vue'),
    args: ProductSelectRouteArgs,
  },
  '/task/my_task': workList,
  '/purchase/my_task': workList,
  '/Production/my_task': workList,
  ...pagesOf({ view: '/inspection/report_view', edit: '/inspection/report_edit' }, async () => ({
    default: (await import('./inspection')).inspectionReports,
  })),
}
