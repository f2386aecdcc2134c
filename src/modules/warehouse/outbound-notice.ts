/*
 * Defines the notice that announces goods which are to leave a warehouse. While a notice is open
 * and not finished, its tasktype decides which kind of outbound bill can be made from it, and it
 * can be completed by hand; a closed one offers to undo that instead. Choosing a customer in the
 * head fetches the first contact, with linkname, linktel and _linkname kept in step. Closing a
 * notice also locks the announced goods.
 */
import { moduleIds } from '@/core/module-ids'
import { textOf, type JsonMap } from '@/core/json'
import type { UserSession } from '@/core/session'
import { defineModule } from '@/bills/definition'
import { billModuleEntry } from '@/bills/registry/catalogue'
import { findEntriesOf } from '@/bills/rules/field-rules'
import type { FieldRule } from '@/bills/model/field-rule'
import {
  checkNotice,
  completeByHand,
  isClosed,
  isOpen,
  mayEditNotice,
  NoticeRows,
  tellAutomaticNumber,
} from '@/warehouse/notices'
import { hiddenUnlessOn, warehouseParams } from '@/warehouse/parameters'
import { contractRules, followContracts } from '../common/contracts'
import { goodsPart } from '../common/parts'
import { currentTime, giftOrNot, operatorFields } from '../common/trade-rules'

/** Whether bills can still be made from it. */
const isAwaited = (notice: JsonMap) => isOpen(notice) && textOf(notice.isfinish) === '0'
/**
 * Both conditions must hold: the notice is still awaited, and its tasktype is among those given.
 * The comparison is between texts, so a stored number 0 matches '0'.
 */
const isFor =
  (...types: string[]) =>
  (notice: JsonMap) =>
    isAwaited(notice) && types.includes(textOf(notice.tasktype))

/**
 * Both directions share one path: 0 completes the notice and 1 takes that back. Each action below
 * pairs its number with the isfinish value that it reports.
 */
const complete = (type: 0 | 1) => (id: number, session: UserSession) =>
  session.writeData('outNotify/complete', { data: { bill_id: id, type } })

/** The goods go to the first contact of the chosen customer. */
const chooseContact: FieldRule = {
  async run({ field, item }, { row, fill, signal }) {
    // The key of a picked entry comes first. Without one, the key kept in _custname is used, and
    // the value of the field only if that is missing, too.
    const key = item?.key ?? textOf(row.data._custname ?? field.value)
    // Without an answer the goods would go to a contact of the former one.
    fill({ linkname: '', _linkname: undefined, linktel: '' })
    const [contact] = await findEntriesOf('DictCustLinkerFast', key)
    // If the rule has been aborted during the wait, this answer may belong to a former customer
    // and must not be written.
    if (signal.aborted) return
    // A customer without contacts gets empty texts, and _linkname stays undefined.
    fill({ linkname: contact?.value ?? '', linktel: contact?.extra?.tel ?? '' })
    // Somebody else may have been named meanwhile, or by an import.
    if (contact && row.data.linkname === contact.value) fill({ _linkname: contact.key })
  },
}

export default defineModule({
  ...billModuleEntry(moduleIds.outboundNotice),
  module_name: 'outNotify',
  audit_type: 0,
  fields: { bill_no: 'scheduleno', approve_status: '', exec_status: '' },
  rights: { edit: 633001 },
  mayEdit: mayEditNotice(633001, 633007),
  rows: NoticeRows,
  hasCopies: false,
  hasPictures: false,
  followOns: [
    {
      title: ['module.warehouse_outbound_other'],
      module_id: moduleIds.otherOutbound,
      rights: [633401, 633010],
      importKind: 633414,
      when: isFor('1'),
      inAnyState: true,
    },
    {
      title: ['module.warehouse_outbound_sale'],
      module_id: moduleIds.saleOutbound,
      rights: [633101, 633010],
      importKind: 633136,
      when: isFor('0', '2'),
      inAnyState: true,
    },
  ],
  actions: [
    completeByHand({
      right: 633006,
      when: isAwaited,
      send: complete(0),
      result: () => ({ isfinish: '1' }),
    }),
    completeByHand({
      isUndone: true,
      right: 633011,
      // The counterpart of isAwaited: an open notice with isfinish '0' is offered completion, a
      // closed one its undoing.
      when: (notice) => isOpen(notice) && isClosed(notice),
      send: complete(1),
      result: () => ({ isfinish: '0' }),
    }),
  ],
  report: { right: 633003 },
  formulaKey: '{frmOutStoreNotifyEdit.FTTable1}',
  head: {
    fields: { ...operatorFields, tasktype: { readOnly: true } },
    presets: { tasktype: { valueIfEmpty: '0' }, senddate: { valueIfEmpty: currentTime } },
    rules: { custname: chooseContact, linkname: { fill: { linktel: 'tel' } }, ...contractRules },
    follow(notice, place) {
      tellAutomaticNumber(notice, place)
      followContracts(notice, place)
    },
  },
  checkBeforeSave: checkNotice,
  blocks: {
    product: goodsPart({
      keyField: 'scheduleproductid',
      masterKey: 'scheduleid',
      goods: { pictures: 633001, hidesProducts: true },
      formulaKey: '{OutStoreNotifyProduct.ftwrtprdctInfo}',
      rows: {
        fields: {
          contracttype: { readOnly: true },
          contractno: { readOnly: true },
          ...giftOrNot,
        },
        locks: [
          {
            // Only stored rows are locked, so goods added to a closed notice can still be filled
            // in. A bill without head data counts as an empty notice.
            when: ({ isNew }, { bill }) => !isNew && isClosed(bill.head?.data ?? {}),
            fields: ['goodscode', 'specno', 'goodsnum', 'stdnum', 'unitrate', 'stdunit'],
          },
          hiddenUnlessOn(warehouseParams.lots, 'lotno'),
          hiddenUnlessOn(warehouseParams.skus, 'skuno'),
        ],
      },
    }),
  },
})
