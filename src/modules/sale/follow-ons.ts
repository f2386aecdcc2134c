/*
 * Lists as plain data which bills can be made out of a contract; the sale definition hands the
 * list on as its followOns. Each entry ties a target module to rights and an import number.
 * Purchase and task appear twice, once for products and once for accessories, and the two
 * production entries differ only in the second title key and the kind. Purchase and production
 * bills alone also get the billtype of ofContract.
 */
import { moduleIds } from '@/core/module-ids'
import type { FollowOnBill } from '@/bills/model/module'

/**
 * Both production entries begin their title with this key; the second key, homegrown or outsource,
 * is what tells them apart for the user.
 */
const PRODUCTION = 'sale.production_finished_products'
/** What the new bill says of where it comes from. */
const ofContract = { billtype: 0 }

/** What carries out a contract: the goods are bought or made, and shipped. */
export const followOns: readonly FollowOnBill[] = [
  {
    title: ['sale.purchase_finished_products'],
    module_id: moduleIds.purchase,
    kind: 'product',
    values: ofContract,
    rights: [210101, 170008],
    importKind: 210106,
    importTitle: true,
  },
  {
    title: ['sale.purchasing_accessories'],
    module_id: moduleIds.purchase,
    kind: 'accessory',
    values: ofContract,
    rights: [210120],
    importKind: 210117,
    importTitle: true,
  },
  {
    title: ['sale.finished_task'],
    module_id: moduleIds.task,
    kind: 'product',
    rights: [180101, 170009],
    importKind: 180104,
    importTitle: true,
  },
  {
    title: ['sale.accessory_task'],
    module_id: moduleIds.task,
    kind: 'accessory',
    rights: [180116],
    importKind: 180104,
    importTitle: true,
  },
  {
    title: [PRODUCTION, 'sale.homegrown'],
    module_id: moduleIds.production,
    kind: 'self',
    values: ofContract,
    rights: [200001, 170013],
    importKind: 200005,
    importTitle: true,
  },
  {
    title: [PRODUCTION, 'sale.outsource'],
    module_id: moduleIds.production,
    kind: 'other',
    values: ofContract,
    rights: [200001, 170013],
    importKind: 200005,
    importTitle: true,
  },
  {
    title: ['sale.shipping_arrangements'],
    module_id: moduleIds.shipment,
    rights: [300101],
    importKind: 300101,
    importTitle: true,
  },
  {
    title: ['sale.inventory_product_allocation'],
    module_id: moduleIds.movement,
    rights: [635101, 170025],
    importKind: 635110,
  },
  {
    title: ['sale.sales_direct_out_stock'],
    module_id: moduleIds.saleOutbound,
    rights: [633101],
    importKind: 633101,
    importTitle: 'sale.out_of_stock',
  },
]
