import { moduleIds } from '@/core/module-ids'
import type { FollowOnBill } from '@/bills/model/module'

/** What is bought comes into the warehouse, some of it after an inspection. */
export const followOns: readonly FollowOnBill[] = [
  {
    title: ['module.warehouse_inbound_purchase'],
    module_id: moduleIds.purchaseInbound,
    rights: [631201],
    importKind: 631228,
    importTitle: 'purchase.direct_storage',
  },
  {
    title: ['purchase.apply_inspection'],
    module_id: moduleIds.warehouseInspection,
    rights: [632101],
    importKind: 632102,
  },
  {
    title: ['purchase.apply_for_inspection'],
    module_id: moduleIds.inspection,
    rights: [240001],
    importKind: 240011,
  },
]
