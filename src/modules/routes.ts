/*
 * Ties module ids and page paths to the code that is loaded for them. The table "modules" maps
 * each id to a loader; loadBillModule uses it to fetch a definition, and "routes" uses it to give
 * every built module the framework's pages under the names from its catalogue entry. Pages and
 * definitions load on demand, while the two module handlers are imported for their effect alone
 * and run as soon as the routes load. Special pages and further uses of the framework's pages
 * follow the generated ones.
 */
import { moduleIds } from '@/core/module-ids'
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

/**
 * The shape is that of a dynamic import with a default export. A file that exports its definitions
 * by name has to be wrapped into it.
 */
type LoadModule = () => Promise<{ default: ModuleDefinition }>

/** What comes into the warehouse differs little: its bills share a file. */
const inbound =
  (name: keyof typeof import('./warehouse/inbound').inboundBills): LoadModule =>
  async () => ({ default: (await import('./warehouse/inbound')).inboundBills[name] })

/**
 * The parameter's type refers to the file only for checking and loads nothing. The real import
 * happens when the returned loader is called, and the bills that share the file also share its one
 * evaluation.
 */
const outbound =
  (name: keyof typeof import('./warehouse/outbound').outboundBills): LoadModule =>
  async () => ({ default: (await import('./warehouse/outbound')).outboundBills[name] })

/**
 * Serves the two inventory lists and the view below. It has no entry in "modules", so it isn't
 * among builtModules and loadBillModule doesn't find it.
 */
const stock: LoadModule = () => import('./warehouse/stock')

/** The modules that are built, by their ids. */
const modules: Readonly<Record<number, LoadModule>> = {
  // Each import stands inside a function, so naming a module here doesn't load it. The paths are
  // written out because a bundler has to see them to split the code.
  [moduleIds.customer]: () => import('./customer'),
  [moduleIds.contactRecord]: () => import('./contact-info'),
  [moduleIds.express]: () => import('./express'),
  [moduleIds.product]: () => import('./product'),
  [moduleIds.quotation]: () => import('./quotation'),
  [moduleIds.sale]: () => import('./sale'),
  [moduleIds.task]: () => import('./task'),
  [moduleIds.inquiryTask]: () => import('./asking/inquiry-task'),
  [moduleIds.production]: () => import('./production'),
  [moduleIds.purchase]: () => import('./purchase'),
  [moduleIds.inspection]: () => import('./inspection'),
  [moduleIds.shipmentPlan]: () => import('./shipment-plan'),
  [moduleIds.shipment]: () => import('./shipment'),
  [moduleIds.declaration]: () => import('./declaration'),
  [moduleIds.settlement]: () => import('./settlement'),
  [moduleIds.invoice]: () => import('./invoice'),
  [moduleIds.payIn]: () => import('./money/pay-in'),
  [moduleIds.payment]: () => import('./money/payment'),
  [moduleIds.fee]: () => import('./money/fee'),
  [moduleIds.payable]: () => import('./money/payable'),
  [moduleIds.receivables]: () => import('./money/receivables'),
  // Samples and their notices share a file without being its default export, so each loader picks
  // its own definition and puts it under "default".
  [moduleIds.sample]: async () => ({ default: (await import('./asking/samples')).sample }),
  [moduleIds.inquiry]: () => import('./asking/inquiry'),
  [moduleIds.generatedInquiry]: () => import('./asking/generated-inquiry'),
  [moduleIds.payCent]: () => import('./money/pay-cent'),
  [moduleIds.sampleNotice]: async () => ({
    default: (await import('./asking/samples')).sampleNotice,
  }),
  [moduleIds.inboundNotice]: () => import('./warehouse/inbound-notice'),
  [moduleIds.producedInbound]: inbound('produce'),
  [moduleIds.purchaseInbound]: inbound('purchase'),
  [moduleIds.materialReturn]: inbound('materialBack'),
  [moduleIds.saleReturn]: inbound('saleBack'),
  [moduleIds.inspectedInbound]: inbound('inspected'),
  [moduleIds.otherInbound]: inbound('other'),
  [moduleIds.warehouseInspection]: () => import('./warehouse/inspection'),
  [moduleIds.outboundNotice]: () => import('./warehouse/outbound-notice'),
  [moduleIds.saleOutbound]: outbound('sale'),
  [moduleIds.materialOutbound]: outbound('produce'),
  [moduleIds.purchaseReturn]: outbound('purchaseBack'),
  [moduleIds.otherOutbound]: outbound('other'),
  [moduleIds.initialStock]: inbound('initial'),
  [moduleIds.movement]: () => import('./warehouse/movement'),
  [moduleIds.counting]: () => import('./warehouse/counting'),
}

/**
 * Object keys are texts even where ids are numbers, hence the conversion. Integer keys come in
 * ascending order, not in the order of the table.
 */
export const builtModules = Object.keys(modules).map(Number)

/** What tells a module from the others; nothing for one that isn't built. */
export async function loadBillModule(moduleId: number) {
  // An id without a loader skips the call and gives undefined. A loader that fails is not caught:
  // its error reaches the caller.
  return (await modules[moduleId]?.())?.default
}

/**
 * One function for the quick search, the search result and the check for repeated customers, so
 * that all three show the same page.
 */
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
  // A kind for which the module gives no name yields an empty list, which flatMap drops. Given
  // only { edit: '/customer/contact' }, the result holds that single route.
  const found = modulePages.flatMap(({ kind, page, args }) => {
    const name = names[kind]
    // The key "args" is left out entirely for a page that takes none, rather than being set to
    // undefined.
    const route = { page: modulePage(page, loadModule), ...(args && { args }) }
    // "as const" keeps the pair a tuple of name and route; otherwise it would widen to an array of
    // either, and Object.fromEntries would lose the type of the routes.
    return name ? [[name, route] as const] : []
  })
  // If a module gave two kinds the same name, the later one in modulePages would win.
  return Object.fromEntries(found)
}

/**
 * Shared by the task lists of three modules; the path alone tells them apart here.
 */
const workList = {
  page: () => import('@/bills/tasks/CustomTaskPage.vue'),
  args: CustomTaskRouteArgs,
}

/** A line of a bill of money. */
const line = {
  // The same page shows a line of every kind of money bill listed below, with the row to show
  // coming from its route arguments.
  page: () => import('@/bills/view/RowViewPage.vue'),
  args: BlockRowRouteArgs,
}

/**
 * The names of the routes are collected once, when this code loads, but the loaders are only
 * handed on and not called. The generated routes come first, so a path written out below replaces
 * a generated one of the same name. A new module needs its entry in "modules" and its names in the
 * catalogue; only additional pages belong here.
 */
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
    // These pages are given directly, without modulePage, so no module definition is loaded for
    // them through the route.
    page: () => import('./product/ProductSelectPage.vue'),
    args: ProductSelectRouteArgs,
  },
  '/warehouse/movement/search_contract_result': {
    page: () => import('./warehouse/movement/ContractChoicePage.vue'),
    args: ContractChoiceRouteArgs,
  },
  '/warehouse/counting/copy': {
    // Without "args", unlike its neighbours: the route declares no arguments for this page.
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
