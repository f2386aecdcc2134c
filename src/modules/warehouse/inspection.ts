/*
 * Builds the module definition of the inspection bill: its approval steps, head, goods and
 * reports, laid over the entry that the catalogue has for the module. Two follow-on bills lead to
 * the same inbound module and differ only in title and import kind. What the head may import
 * depends on warehouse parameters, read when the imports are asked for. In the goods, the standing
 * of the bill decides whether rows are kept, while locks go by whether the goods have moved.
 */
import { moduleIds } from '@/core/module-ids'
import { defineModule } from '@/bills/definition'
import type { FollowOnBill } from '@/bills/model/module'
import { billModuleEntry } from '@/bills/registry/catalogue'
import type { EditRules } from '@/bills/model/edit-rules'
import { typedChoice } from '@/bills/model/field-setups'
import { readWarehouseParam, warehouseParams } from '@/warehouse/parameters'
import { goingIn } from '@/warehouse/places'
import { scanProducts } from '@/warehouse/scanning/scans'
import { areMoved, isAudited, isBooked } from '@/warehouse/standing'
import { goodsPart } from '../common/parts'
import { orderRules } from '../common/orders'
import { currentTime, operatorFields } from '../common/trade-rules'

/** What has passed goes into the stock, and so does what has not, for itself. */
const putAway = (title: string, importKind: number): FollowOnBill => ({
  title: [title],
  module_id: moduleIds.inspectedInbound,
  rights: [],
  importKind,
})

/** Production orders always lead here. Of the ways from purchases the company has one. */
const offersImports: EditRules['imports'] = async () => {
  const { notices, secondWay } = warehouseParams
  // The results come back in the order of the array, so the names on the left must keep that
  // order.
  const [hasNotices, isSecond] = await Promise.all([notices, secondWay].map(readWarehouseParam))
  // Notices win: with both parameters set, the second way is not looked at.
  const way = hasNotices ? 632101 : isSecond ? 632103 : 632102
  // Every value that way can take must be listed here, or that kind would be offered whatever the
  // parameters say.
  const others = [632101, 632102, 632103, 632104, 632106, 632107]
  // Kinds outside the list pass. With no notices but the second way set, 632103 is offered, while
  // 632101, 632102, 632104, 632106 and 632107 are not.
  return ({ import_kind }) => import_kind === way || !others.includes(import_kind)
}

/** Goods are looked at before they come into the warehouse. */
export default defineModule({
  ...billModuleEntry(moduleIds.warehouseInspection),
  module_name: 'examine',
  fields: { bill_no: 'examineno' },
  rights: { edit: 632101, edit_audited: 632112, edit_unaudited: 632140, return_draft: 632130 },
  approval: [
    ['aotReferAudit', 632101],
    ['aotPass'],
    ['aotNoPass'],
    ['aotReturnDraft'],
    ['aotFinishToExec', 632111],
    ['aotFinish', 632110],
  ],
  numbers: { rule: 632101 },
  hasCopies: false,
  hasPictures: false,
  followOns: [
    putAway('warehouse.goods_in_stock', 631502),
    putAway('warehouse.unqualified_in_warehousing', 631501),
  ],
  report: { right: 632103, module_id: 632101 },
  formulaKey: '{frmStorageInspectEdit.FTTable1}',
  head: {
    fields: operatorFields,
    presets: { examinedate: { valueIfEmpty: currentTime } },
    imports: offersImports,
    rules: orderRules,
  },
  blocks: {
    product: goodsPart({
      keyField: 'examineproductid',
      masterKey: 'examineid',
      formulaKey: '{EXAMINEPRODUCTINFO.FTWriteProductExamine}',
      goods: { hidesProducts: true },
      keepsRows: isAudited,
      keepsStoredRows: isBooked,
      filledBy: 'bill',
      scans: scanProducts({ ...goingIn, quantity: 'goodsnum' }),
      rows: {
        fields: { goodsunit: typedChoice, color: typedChoice },
        locks: [
          {
            when: areMoved,
            fields:
              `goodscode specno goodsunit goodsnum eligiblenum uneligiblenum price contracttype supplyername
              unitrate supplyerid lotno`.split(/\s+/),
          },
        ],
      },
    }),
    report: {
      type: 'rows',
      path: '/report',
      detailRoute: '/Spec/view',
      // Unlike in the goods, the answer here does not depend on whether the bill is audited or
      // booked.
      keepsRows: () => true,
    },
    rep_file_info: { type: 'files' },
  },
})
