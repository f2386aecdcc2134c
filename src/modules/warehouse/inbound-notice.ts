/*
 * Defines the notice of goods to come: how it is edited, completed by hand, reopened, deleted and
 * turned into a receipt or an inspection. The follow-on bills and manual completion are offered
 * while a notice is open, and reopening when it is not. Both changes of state go through one save
 * request that differs in its edit mode. Deletion first asks the server whether another bill uses
 * the notice.
 */
import { editModes } from '@/core/edit-modes'
import { moduleIds } from '@/core/module-ids'
import { isTrue, textOf, type JsonMap } from '@/core/json'
import { refusal } from '@/core/requests'
import type { UserSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import { defineModule } from '@/bills/definition'
import { billModuleEntry } from '@/bills/registry/catalogue'
import type { EditRules } from '@/bills/model/edit-rules'
import { readSystemOption } from '@/dict/system-options'
import { showErrorToast } from '@/ui/overlay'
import {
  checkNotice,
  completeByHand,
  isOpen,
  mayEditNotice,
  NoticeRows,
  tellAutomaticNumber,
} from '@/warehouse/notices'
import { hiddenUnlessOn, readWarehouseParam, warehouseParams } from '@/warehouse/parameters'
import { goodsPart } from '../common/parts'
import { orderRules } from '../common/orders'
import { currentTime, giftOrNot, operatorFields } from '../common/trade-rules'

const { lots, skus, secondWay } = warehouseParams
const SOURCE_OPTION = 631201

/** What it is in use for, by the server's numbers. */
const uses: Readonly<Record<string, string>> = {
  1: 'warehouse.used_by_inspection_bill',
  2: 'warehouse.used_by_warehousing_bill',
}

class InboundNoticeRows extends NoticeRows {
  protected override isAwaited(row: JsonMap) {
    return isOpen(row)
  }

  /**
   * Sends the removal after the check has passed; otherwise the result is false and no removal
   * goes out.
   */
  protected override async sendRemoval(row: JsonMap) {
    return (await this.checkInNoticeDeletable(this.idOf(row))) && super.sendRemoval(row)
  }

  /**
   * With `in_use` 1 or 2 the user reads which kind of bill uses the notice, with its number, and
   * the result is false. With 0 there is no message and the result is true. An answer without
   * digits throws.
   */
  private async checkInNoticeDeletable(id: number) {
    const use = await this.session.loadData('notify/can-delete', { data: { bill_id: id } })
    const inUse = textOf(use?.in_use)
    const problem = uses[inUse]
    if (problem) showErrorToast(translateKey(problem, textOf(use?.use_no)))
    // A server that doesn't say has not looked.
    else if (!/^\d+$/.test(inUse)) throw refusal('')
    return !problem
  }
}

/**
 * Unwraps the `data` of an answer. If there is no answer, the result is undefined.
 */
const ask = async (path: string, id: number, session: UserSession) =>
  (await session.loadData(path, { data: { bill_id: id } }))?.data

/**
 * Takes the mode first and returns the function that sends it, so both actions below share it.
 * Mode and id are given twice, beside `fields` and within it.
 */
const saveAs = (edit_mode: number) => (id: number, session: UserSession) =>
  session.writeData('notify/save', {
    data: { bill_id: id, data: { edit_mode, id, fields: { edit_mode, id } } },
  })

const offersImports: EditRules['imports'] = async () => {
  // At most one import type is hidden. Without the second way it is 630003, and the option isn't
  // read. With it, 630002 is hidden unless the option is 1; then `hidden` is false, which equals
  // no type number, so nothing is left out.
  const hidden = !(await readWarehouseParam(secondWay))
    ? 630003
    : (await readSystemOption(SOURCE_OPTION)) !== 1 && 630002
  return ({ import_ext_type }) => import_ext_type !== hidden
}

export default defineModule({
  ...billModuleEntry(moduleIds.inboundNotice),
  module_name: 'notify',
  audit_type: 0,
  fields: { bill_no: 'scheduleno', approve_status: '', exec_status: '' },
  rights: { edit: 630101 },
  mayEdit: mayEditNotice(630101, 630107),
  rows: InboundNoticeRows,
  hasCopies: false,
  hasPictures: false,
  followOns: [
    {
      title: ['module.warehouse_inbound_purchase'],
      module_id: moduleIds.purchaseInbound,
      rights: [631201, 630105],
      importKind: 631222,
      when: isOpen,
      inAnyState: true,
    },
    {
      title: ['module.warehouse_inspection'],
      module_id: moduleIds.warehouseInspection,
      rights: [632101, 630109],
      importKind: 632101,
      when: isOpen,
      inAnyState: true,
    },
  ],
  actions: [
    completeByHand({
      right: 630106,
      when: isOpen,
      send: saveAs(editModes.completed),
      // Completion leaves nothing to come, so the row gets 0 without another request.
      result: () => ({ leftnum: 0 }),
    }),
    completeByHand({
      isUndone: true,
      right: 630108,
      // The exact opposite of the condition above, so a notice isn't offered both completion and
      // its undoing.
      when: (notice) => !isOpen(notice),
      // Asks the server before reopening.
      isAllowed: async (id, session) => isTrue(await ask('notify/undo-complete', id, session)),
      send: saveAs(editModes.reopened),
      // What is left after reopening is known to the server alone. An answer that is no number
      // counts as 0.
      result: async (id, session) => ({
        leftnum: Number(await ask('notify/left-num', id, session)) || 0,
      }),
    }),
  ],
  report: { right: 630102, module_id: 630101 },
  formulaKey: '{frmProductNotifyEdit.FTTable1}',
  formulaKind: 630121,
  head: {
    fields: { ...operatorFields, tasktype: { readOnly: true } },
    presets: {
      inscheduletype: { valueIfEmpty: '0' },
      tasktype: { valueIfEmpty: '0' },
      senddate: { valueIfEmpty: currentTime },
    },
    imports: offersImports,
    rules: orderRules,
    follow: tellAutomaticNumber,
  },
  checkBeforeSave: checkNotice,
  blocks: {
    product: goodsPart({
      keyField: 'scheduleproductid',
      masterKey: 'scheduleid',
      goods: { pictures: 630101, hidesProducts: true },
      formulaKey: '{OutStoreNotifyProduct.ftwrtprdctInfo}',
      filledBy: 'bill',
      rows: {
        fields: {
          goodscode: { readOnly: false },
          contracttype: { readOnly: true },
          contractno: { readOnly: true },
          ...giftOrNot,
        },
        numbers: { lotno: { module_id: moduleIds.inboundNotice, rule: 630106 } },
        locks: [hiddenUnlessOn(lots, 'lotno'), hiddenUnlessOn(skus, 'skuno')],
      },
    }),
  },
})
