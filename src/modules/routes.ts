import type { ModuleDefinition } from '@/bills/definition'
import type { ModuleRoutes } from '@/bills/model/module'
import {
  BillEditRouteArgs,
  BillViewRouteArgs,
  BlockRowRouteArgs,
  CustomTaskRouteArgs,
  ProductSelectRouteArgs,
} from '@/bills/model/route-args'
import type { PageRoute, PageRoutes } from '@/ui/page-stack/pages'
import './product/module-handler'
import './warehouse/counting/module-handler'
import { ContractChoiceRouteArgs } from './warehouse/movement/route-args'
import { billModuleEntry } from '@/bills/registry/catalogue'
import { modulePage } from '@/bills/registry/module-pages'

type LoadModule = () => Promise<{ default: ModuleDefinition }>

/** What comes into the warehouse differs little: its bills share a file. */
const inbound =
  (name: keyof typeof import('./warehouse/inbound').inboundBills): LoadModule =>
  async () => ({ default: (await import('./warehouse/inbound')).inboundBills[name] })

const outbound =
  (name: keyof typeof import('./warehouse/outbound').outboundBills): LoadModule =>
  async () => ({ default: (await import('./warehouse/outbound')).outboundBills[name] })

const stock: LoadModule = () => import('./warehouse/stock')

/** The modules that are built, by their ids. */
const modules: Readonly<Record<number, LoadModule>> = {
  100: () => import('./customer'),
  300: () => import('./contact-info'),
  400: () => import('./express'),
  501: () => import('./product'),
  1600: () => import('./quotation'),
  1700: () => import('./sale'),
  1801: () => import('./task'),
  1802: () => import('./asking/inquiry-task'),
  2000: () => import('./production'),
  2101: () => import('./purchase'),
  2400: () => import('./inspection'),
  3000: () => import('./shipment-plan'),
  3001: () => import('./shipment'),
  3101: () => import('./declaration'),
  3102: () => import('./settlement'),
  3103: () => import('./invoice'),
  3201: () => import('./money/pay-in'),
  3202: () => import('./money/payment'),
  3207: () => import('./money/fee'),
  3208: () => import('./money/payable'),
  3209: () => import('./money/receivables'),
  3800: async () => ({ default: (await import('./asking/samples')).sample }),
  4100: () => import('./asking/inquiry'),
  4101: () => import('./asking/generated-inquiry'),
  4500: () => import('./money/pay-cent'),
  5500: async () => ({ default: (await import('./asking/samples')).sampleNotice }),
  6301: () => import('./warehouse/inbound-notice'),
  6311: inbound('produce'),
  6312: inbound('purchase'),
  6313: inbound('materialBack'),
  6314: inbound('saleBack'),
  6315: inbound('inspected'),
  6316: inbound('other'),
  6321: () => import('./warehouse/inspection'),
  6330: () => import('./warehouse/outbound-notice'),
  6331: outbound('sale'),
  6332: outbound('produce'),
  6333: outbound('purchaseBack'),
  6334: outbound('other'),
  6341: inbound('initial'),
  6351: () => import('./warehouse/movement'),
  6361: () => import('./warehouse/counting'),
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

/** A line of a bill of money. */
const line = {
  page: () => import('@/bills/view/RowViewPage.vue'),
  args: BlockRowRouteArgs,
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
  ...pagesOf({ edit: '/customer/contact' }, () => import('./contact-info/customer-contact')),
  '/product/Select': {
    page: () => import('./product/ProductSelectPage.vue'),
    args: ProductSelectRouteArgs,
  },
  '/warehouse/movement/search_contract_result': {
    page: () => import('./warehouse/movement/ContractChoicePage.vue'),
    args: ContractChoiceRouteArgs,
  },
  '/warehouse/counting/copy': {
    page: () => import('./warehouse/counting/CountingCopyPage.vue'),
  },
  ...pagesOf(
    { list: '/warehouse/counting/manager/list', view: '/warehouse/counting/manager/view' },
    () => import('./warehouse/counting/copies'),
  ),
  ...pagesOf({ list: '/warehouse/inventory/list', view: '/warehouse/inventory/view' }, stock),
  ...pagesOf({ list: '/warehouse/inventory/search/list' }, stock),
  '/task/my_task': workList,
  '/purchase/my_task': workList,
  '/Production/my_task': workList,
  '/payIn/detail/view': line,
  '/payIn/apportion/detail/view': line,
  '/payment/detail/view': line,
  '/fee/detail/view': line,
  '/otherPayOut/detail/view': line,
  '/otherPayIn/detail/view': line,
  ...pagesOf({ edit: '/inquire/feedback/edit' }, () => import('./asking/inquiry-feedback')),
  ...pagesOf({ edit: '/payIn/edit/file' }, () => import('./money/pay-in')),
  ...pagesOf({ edit: '/payment/edit/file' }, () => import('./money/payment')),
  ...pagesOf({ edit: '/payment/real_detail' }, () => import('./money/payment')),
  ...pagesOf({ view: '/inspection/report_view', edit: '/inspection/report_edit' }, async () => ({
    default: (await import('./inspection')).inspectionReports,
  })),
}
