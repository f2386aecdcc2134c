/*
 * Lists the modules that can be opened by their id, and works out the routes, search numbers and
 * rights of those whose records are bills. Helpers build the routes and the kinds of records,
 * bill() joins them with its defaults into an entry, and moduleGroups holds the entries by group.
 * The flat table and the map by id derive from moduleGroups while the module loads, so an entry
 * added there turns up in both. module-handlers.ts then makes a handler for each entry that has
 * routes.
 */
import { moduleIds } from '@/core/module-ids'
import type { ModuleRoutes, RecordKind } from '../model/module'

/** Tiles of the home page that are no modules of the server. */
export const tileIds = { businessCard: -1, chat: -2, approval: -3, agenda: -4 } as const

/** A module as it is listed, searched and opened from elsewhere. */
export interface ModuleMenuEntry {
  /**
   * The key in the map of entries, so it must be unique in the catalogue. hasModuleRight lets
   * everybody pass with an id below 100, and so also with the negative ids of the tiles.
   */
  readonly module_id: number
  /** Translation key of what the module is called. */
  readonly title: string
  /** Its picture, one of those in `home/module-icons/images`. */
  readonly icon: string
  /** The page that its tile opens. */
  readonly route: string
}

/** A module whose records are bills. */
export interface BillModuleEntry extends ModuleMenuEntry {
  /**
   * This key tells a bill module from a plain tile at run time: billModuleEntry and the loop in
   * module-handlers.ts both test for it with "in". A plain entry must not carry it, not even as
   * undefined, since the test looks at the key and not at its value.
   */
  readonly routes: ModuleRoutes
  /** The number of its search form, and that of its quick search. */
  readonly query_kind: number
  /**
   * Follows query_kind unless an entry sets it, as the purchase inbound does with 631204. Setting
   * query_kind alone, such as 90006, changes both.
   */
  readonly quick_search_kind: number
  /** By what the server knows its search form, if not by the module's own number. */
  readonly search_module_id?: number
  /** The right to make a new record, where `kinds` don't tell it; missing where none is made. Its list can ask for another one. */
  readonly add_right: number | undefined
  /** Missing where all records are of one kind. */
  readonly kinds?: readonly RecordKind[]
  /**
   * What the list of records to be approved is called, where the to-do item has no name. Missing where the module's own
   * list has them; empty where there is never anything to do.
   */
  readonly approvals: string | undefined
  /** The home page can warn of its records. */
  readonly hasWarnings: boolean
}

interface ModuleGroup {
  title: string
  /** The page that tells more of them together. */
  route?: string
  /**
   * Plain entries get no handler from the catalogue: without a call of registerModuleHandler,
   * openInModule answers that the module is not yet open.
   */
  modules: readonly (ModuleMenuEntry | BillModuleEntry)[]
}

/**
 * What an entry may set for itself. The route is left out because bill() takes it from
 * routes.list; an override would let the tile open another page than the list.
 */
type Special = Partial<Omit<BillModuleEntry, 'module_id' | 'title' | 'route' | 'routes'>>

/**
 * Fills in the defaults of a bill module and lets `special` replace them. The spread comes last,
 * so a key in `special` wins even with undefined: `add_right: undefined` takes the default right
 * away, while leaving the key out keeps it.
 */
function bill(
  module_id: number,
  title: string,
  routes: ModuleRoutes,
  special: Special = {},
): BillModuleEntry {
  // An id of 12 gives 1201. The number is the default both for the search form and for the right
  // to add; replacing one of them leaves the other alone.
  const firstCode = module_id * 100 + 1
  // Settled before the object is built because quick_search_kind needs it too: an entry with
  // query_kind 240002 gets 240002 for both, not the first code for its quick search.
  const query_kind = special.query_kind ?? firstCode
  // The icon is the title without "module.", so "module.sale" gives "sale". Where no picture has
  // that name, the entry must name one, as "module.payIn" does with "fee".
  return {
    module_id,
    title,
    route: routes.list,
    routes,
    icon: title.replace('module.', ''),
    query_kind,
    quick_search_kind: query_kind,
    add_right: firstCode,
    approvals: undefined,
    hasWarnings: false,
    ...special,
  }
}

/**
 * Without an edit page, BillModuleHandler.add returns before it opens anything. canAdd doesn't
 * look at the routes, though, so the entries that use these also pass `add_right: undefined`;
 * otherwise bill() would give them the default right.
 */
function readOnlyRoutes(base: string): ModuleRoutes {
  // openModulePage looks these names up in pages.routes letter by letter, and shows the
  // not-yet-open message for one that isn't there.
  return {
    list: base,
    view: `${base}/view`,
    quick_search: `${base}/quick_search`,
    search_result: `${base}/search_result`,
  }
}

/**
 * Adds the page that the handler opens with the id -1 for a new record. The list stays at the base
 * itself: "/sale" gives "/sale" and "/sale/edit".
 */
const plainRoutes = (base: string) => ({ ...readOnlyRoutes(base), edit: `${base}/edit` })

/**
 * For a list with a page name of its own: "/sample" gives "/sample/list" and
 * "/sample/search/result", while view, edit and quick_search stay as plainRoutes makes them. The
 * spread must come first, or it would put the base back as the list.
 */
const listRoutes = (base: string) => ({
  ...plainRoutes(base),
  list: `${base}/list`,
  search_result: `${base}/search/result`,
})

/**
 * The base comes without a slash in front: "in_notify" gives "/warehouse/in_notify/list" and
 * "/warehouse/in_notify/search/quick_search". Warehouse modules whose quick search lies directly
 * below their base call listRoutes with the full path instead.
 */
const stockRoutes = (base: string) => ({
  ...listRoutes(`/warehouse/${base}`),
  quick_search: `/warehouse/${base}/search/quick_search`,
})

/**
 * Finished products, their accessories, and materials, which only other bills lead to. `changeRights`: each allows to
 * change them all.
 */
function goodsKinds(
  field: string,
  rights: readonly [product: number, accessory: number, material: number],
  changeRights: readonly number[],
) {
  // The field is "producttype" for tasks and "stocktype" for purchases, with the same 0, 1 and 2
  // in both. tileActions offers only kinds with isOnTile whose right the user has, so the
  // material, which has no title either, stays off the tile.
  const kinds: RecordKind[] = [
    {
      name: 'product',
      title: 'purchase.new_finished_product',
      right: rights[0],
      values: { [field]: 0 },
      isOnTile: true,
    },
    {
      name: 'accessory',
      title: 'purchase.new_accessories',
      right: rights[1],
      values: { [field]: 1 },
      isOnTile: true,
    },
    { name: 'material', right: rights[2], values: { [field]: 2 } },
  ]
  // The kind's own right comes first, then the shared ones. For tasks, an accessory gets [180116,
  // 180101] and a product [180101, 180101], so a right can stand in the list twice.
  return kinds.map((kind) => ({ ...kind, changeRights: [kind.right, ...changeRights] }))
}

/** Goods that come in, and red bills that take back what has come in by mistake. */
const inboundKinds = (moduleId: number): RecordKind[] => {
  // The same code that bill() takes as the default add_right. For an id of 12 it is 1201, and the
  // red bill has 1207.
  const edit = moduleId * 100 + 1
  // Both kinds use the module's one edit page and differ in billtype. The changeRights of the red
  // one are complete as written: its own right is not put in front, as goodsKinds would do.
  // Neither has isOnTile, so the tile offers no entries for them.
  return [
    { name: 'black', title: 'common.add', right: edit, values: { billtype: 0 } },
    {
      name: 'red',
      title: 'common.bill_red',
      right: moduleId * 100 + 7,
      changeRights: [edit],
      values: { billtype: 1 },
    },
  ]
}

/**
 * All modules of the system, in the groups in which the home page shows them at first; the title of a group is a
 * translation key behind "t.".
 */
export const moduleGroups: readonly ModuleGroup[] = [
  {
    title: 'CRM',
    modules: [
      { module_id: tileIds.businessCard, title: 'module.card', icon: 'business-card', route: '' },
      bill(moduleIds.customer, 'module.customer', plainRoutes('/customer'), { hasWarnings: true }),
      { module_id: moduleIds.mail, title: 'module.mail', icon: 'mail', route: '/mail' },
      bill(moduleIds.product, 'module.product', plainRoutes('/product'), { add_right: undefined }),
      { module_id: moduleIds.file, title: 'module.file', icon: 'file', route: '/file' },
      bill(moduleIds.express, 'module.express', listRoutes('/express'), {
        kinds: [{ name: 'parcel', right: 0, changeRights: [40009], values: {} }],
      }),
      {
        module_id: tileIds.approval,
        title: 'module.approval',
        icon: 'approval',
        route: '/approval',
      },
      { module_id: tileIds.agenda, title: 'module.agenda', icon: 'agenda', route: '/agenda' },
      { module_id: tileIds.chat, title: 'module.chat', icon: 'message', route: '/chat' },
      bill(
        moduleIds.contactRecord,
        'module.customer_contact',
        { ...listRoutes('/contactInfo'), list: '/contactInfo/index' },
        {
          icon: 'customer',
          query_kind: 90006,
          search_module_id: moduleIds.message,
          add_right: 90011,
          approvals: '',
        },
      ),
    ],
  },
  {
    title: 't.home.export_business',
    modules: [
      bill(moduleIds.quotation, 'module.quotation', plainRoutes('/quotation'), {
        approvals: '待批报价',
      }),
      bill(moduleIds.sale, 'module.sale', plainRoutes('/sale'), {
        approvals: '待批合同',
        hasWarnings: true,
      }),
      bill(moduleIds.task, 'module.task', plainRoutes('/task'), {
        approvals: '待批任务',
        kinds: goodsKinds('producttype', [180101, 180116, 180117], [180101]),
      }),
      bill(moduleIds.purchase, 'module.purchase', plainRoutes('/purchase'), {
        approvals: '待批采购',
        hasWarnings: true,
        kinds: goodsKinds('stocktype', [210101, 210120, 210121], [210101, 210120, 210121]),
      }),
      bill(moduleIds.production, 'module.production', plainRoutes('/production'), {
        query_kind: 200002,
        approvals: '待批生产',
        kinds: [
          {
            name: 'self',
            title: 'production.new_self_produced',
            right: 200001,
            values: { producetype: 0 },
            isOnTile: true,
          },
          {
            name: 'other',
            title: 'production.new_outsourcing',
            right: 200001,
            values: { producetype: 1 },
            isOnTile: true,
          },
        ],
      }),
      bill(
        moduleIds.inspection,
        'module.inspection',
        { ...plainRoutes('/inspection'), list: '/inspection/list' },
        { query_kind: 240002, approvals: '待批验货' },
      ),
      bill(moduleIds.shipmentPlan, 'module.shipmentPlan', listRoutes('/shipmentPlan'), {
        approvals: '待批出运计划',
      }),
      bill(moduleIds.shipment, 'module.shipment', plainRoutes('/shipment'), {
        approvals: '待批出运',
      }),
      bill(moduleIds.declaration, 'module.declaration', plainRoutes('/declaration'), {
        add_right: 310109,
        approvals: '待批报关',
      }),
      bill(moduleIds.settlement, 'module.settlement', plainRoutes('/settlement'), {
        add_right: 310211,
        approvals: '待批结汇',
      }),
      bill(moduleIds.invoice, 'module.invoice', plainRoutes('/invoice'), {
        add_right: 310309,
        approvals: '待批开票',
      }),
      bill(moduleIds.inquiryTask, 'module.inquireTask', listRoutes('/inquireTask'), {
        approvals: '待批询价任务',
      }),
      bill(moduleIds.inquiry, 'module.inquire', listRoutes('/inquire'), {
        // A stored one doesn't say which it is.
        kinds: [
          { name: 'product', right: 410001, values: {} },
          { name: 'accessory', right: 410017, values: {} },
          { name: 'material', right: 410018, values: {} },
        ],
        approvals: '待批询价',
      }),
      bill(moduleIds.generatedInquiry, 'module.inquireGen', listRoutes('/InquireGen'), {
        icon: 'inquire',
        add_right: 0,
        approvals: '待批普通询价',
      }),
      bill(moduleIds.sampleNotice, 'module.sampleNotify', listRoutes('/sampleNotify'), {
        query_kind: 550006,
        add_right: undefined,
        approvals: '待批打样通知',
      }),
      bill(moduleIds.sample, 'module.sample', listRoutes('/sample'), {
        add_right: undefined,
        approvals: '待批打样',
      }),
    ],
  },
  {
    title: 't.home.funding',
    modules: [
      bill(moduleIds.payIn, 'module.payIn', readOnlyRoutes('/payIn'), {
        icon: 'fee',
        add_right: undefined,
      }),
      bill(moduleIds.payment, 'module.payment', readOnlyRoutes('/payment'), {
        add_right: undefined,
        approvals: '待批付款',
      }),
      bill(moduleIds.fee, 'module.fee', readOnlyRoutes('/fee'), {
        add_right: undefined,
        approvals: '待批费用',
      }),
      bill(moduleIds.payable, 'module.payable', readOnlyRoutes('/otherPayOut'), {
        add_right: undefined,
        approvals: '待批其他应付款',
      }),
      bill(moduleIds.receivables, 'module.receivables', readOnlyRoutes('/otherPayIn'), {
        add_right: undefined,
        approvals: '待批其他应收款',
      }),
      bill(
        moduleIds.payCent,
        'module.payCent',
        {
          ...readOnlyRoutes('/payCent'),
          list: '/payCent/list',
          search_result: '/payCent/search/result',
        },
        { icon: 'settlement', add_right: undefined, approvals: '待批出口结算' },
      ),
    ],
  },
  {
    title: 't.module.warehouse_management',
    route: '/warehouse',
    modules: [
      bill(moduleIds.initialStock, 'module.warehouse_inbound_init', stockRoutes('inbound/init'), {
        icon: 'inbound',
        approvals: '待批初始化',
      }),
      bill(
        moduleIds.warehouseInspection,
        'module.warehouse_inspection',
        listRoutes('/warehouse/inspection'),
        {
          icon: 'warehouse-inspection',
          approvals: '待批验货入库',
        },
      ),
      bill(moduleIds.inboundNotice, 'module.warehouse_in_notify', stockRoutes('in_notify'), {
        icon: 'inbound',
        query_kind: 630102,
        approvals: '入库通知',
      }),
      bill(
        moduleIds.purchaseInbound,
        'module.warehouse_inbound_purchase',
        stockRoutes('inbound/purchase'),
        {
          icon: 'purchase-inbound',
          quick_search_kind: 631204,
          kinds: inboundKinds(moduleIds.purchaseInbound),
          approvals: '待批采购入库',
        },
      ),
      bill(
        moduleIds.producedInbound,
        'module.warehouse_inbound_produce',
        stockRoutes('inbound/produce'),
        {
          icon: 'produce-inbound',
          quick_search_kind: 631104,
          kinds: inboundKinds(moduleIds.producedInbound),
          approvals: '待批生产入库',
        },
      ),
      bill(
        moduleIds.inspectedInbound,
        'module.warehouse_inspection_inbound',
        listRoutes('/warehouse/inspection/inbound'),
        {
          icon: 'inspection-inbound',
          quick_search_kind: 631504,
          kinds: inboundKinds(moduleIds.inspectedInbound),
          approvals: '待批验货入库',
        },
      ),
      bill(
        moduleIds.otherInbound,
        'module.warehouse_inbound_other',
        {
          ...listRoutes('/warehouse/inbound/other'),
          quick_search: '/warehouse/inbound/search/quick_search',
          search_result: '/warehouse/inbound/search/result',
        },
        {
          icon: 'inbound',
          quick_search_kind: 631604,
          kinds: inboundKinds(moduleIds.otherInbound),
          approvals: '待批其他入库',
        },
      ),
      bill(moduleIds.outboundNotice, 'module.warehouse_out_notify', stockRoutes('out_notify'), {
        icon: 'outbound',
        approvals: '入库通知',
      }),
      bill(
        moduleIds.saleOutbound,
        'module.warehouse_outbound_sale',
        listRoutes('/warehouse/outbound/sale'),
        {
          icon: 'sale-outbound',
          query_kind: 633104,
          approvals: '待批销售出库',
        },
      ),
      bill(
        moduleIds.materialOutbound,
        'module.warehouse_outbound_produce',
        listRoutes('/warehouse/outbound/produce'),
        {
          icon: 'produce-outbound',
          query_kind: 633204,
          approvals: '待批生产领料',
        },
      ),
      bill(
        moduleIds.otherOutbound,
        'module.warehouse_outbound_other',
        listRoutes('/warehouse/outbound/other'),
        {
          icon: 'outbound',
          query_kind: 633404,
          approvals: '待批其他出库',
        },
      ),
      bill(moduleIds.movement, 'module.warehouse_movement', listRoutes('/warehouse/movement'), {
        icon: 'movement',
        kinds: [
          { name: 'contract', title: 'common.add', right: 635101, values: { transfertype: 0 } },
          {
            name: 'empty',
            title: 'warehouse.contract_blank',
            right: 635101,
            values: { transfertype: 1 },
          },
        ],
        approvals: '待批调拨',
      }),
      bill(moduleIds.counting, 'module.warehouse_counting', listRoutes('/warehouse/counting'), {
        icon: 'counting',
        quick_search_kind: 636102,
        approvals: '待批盘点',
      }),
      {
        module_id: moduleIds.stock,
        title: 'module.warehouse_check',
        icon: 'inventory',
        route: '/warehouse/inventory/list',
      },
      bill(
        moduleIds.materialReturn,
        'module.warehouse_production_back',
        stockRoutes('production_back'),
        {
          icon: 'inbound',
          query_kind: 631304,
          approvals: '待批生产退料',
        },
      ),
      bill(moduleIds.saleReturn, 'module.warehouse_sale_back', stockRoutes('sale_back'), {
        icon: 'inbound',
        query_kind: 631404,
        approvals: '待批销售退货',
      }),
      bill(
        moduleIds.purchaseReturn,
        'module.warehouse_purchase_back',
        stockRoutes('purchase_back'),
        {
          icon: 'outbound',
          query_kind: 633304,
          approvals: '待批采购退货',
        },
      ),
    ],
  },
]

/**
 * Keeps the order of the groups but drops their titles and routes.
 */
export const workspaceModuleTable = moduleGroups.flatMap(({ modules }) => modules)

/**
 * Holds the same objects as the table. If an id stood in two groups, the map would keep only the
 * later entry while the table listed both.
 */
const entries = new Map(workspaceModuleTable.map((entry) => [entry.module_id, entry]))

/**
 * Gives undefined for an unknown id. It can also find a plain entry such as the mail, so a caller
 * that needs routes or search numbers should use billModuleEntry.
 */
export const findModuleEntry = (moduleId: number) => entries.get(moduleId)

/** The entry of a module whose records are bills. */
export function billModuleEntry(moduleId: number) {
  const entry = findModuleEntry(moduleId)
  // A known id of a plain entry, such as tileIds.chat, throws just like an unknown one. The test
  // also narrows the type, so the function returns a BillModuleEntry without a cast.
  if (!entry || !('routes' in entry)) throw new Error(`no bill module ${moduleId}`)
  return entry
}
