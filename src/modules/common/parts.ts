// The parts that trade bills have in common.
import { textOf } from '@/core/json'
import { translateKey } from '@/core/translations'
import type { BlockKind } from '@/bills/model/block-kind'
import { readSystemOption } from '@/dict/system-options'
import type { TextRewriter } from '@/forms/display/shown-field'
import { commissionRules } from './commission'
import { packingTotalRules } from './packing-totals'
import { shippingPartyRules } from './shipping-parties'

/** The goods of a bill. */
export const goodsPart = (kind: Omit<BlockKind, 'type'>): BlockKind => ({
  type: 'rows',
  path: '/product',
  detailRoute: '/Spec/view',
  goods: {},
  ...kind,
})

const BUDGET_OPTION = 41

const costChoices = {
  claimfeetype: ['public.other_deductions', 'public.claim_deduction'],
  caldiscounttype: [
    'public.both_count',
    'public.manual_record_commission',
    'public.discount_manual',
    'public.both_recorded_hand',
  ],
  calcommtype: [
    'public.commission_before_discount',
    'public.commission_after_discount',
    'public.according_contract',
  ],
}

/** What a bill costs and brings in; formulas name it by the key. */
export const costPart = (formulaKey: string): BlockKind => ({
  type: 'cost',
  path: 'common/cost',
  fieldPath: 'common/field',
  masterKey: 'contractid',
  formulaKey,
  choices: costChoices,
  rows: commissionRules,
})

/** What a bill costs. The keys are those by which formulas name its two tables. */
export function costParts(costKey: string, feeKey: string) {
  return {
    cost: {
      ...costPart(costKey),
      hasBudget: async () => (await readSystemOption(BUDGET_OPTION)) === 1,
    },
    fee: {
      type: 'rows',
      path: 'common/fee',
      fieldPath: 'common/field',
      masterKey: 'mainid',
      formulaKey: feeKey,
      // 0: entered here, and not taken from another bill.
      rewrite: (text, name) => (name === 'srctype' && text === '0' ? '' : text),
      additions: { dictionary: 'DictPaymentType', keyStart: '3', field: 'chargetype' },
    },
    income: { type: 'layout' },
  } satisfies Record<string, BlockKind>
}

/** Many numbers that are 0 only stand for nothing. A flag that is off says so. */
export const withoutZeros: TextRewriter = (text, fieldName, data) =>
  textOf(data[fieldName]) === '0' && text !== translateKey('common.false') ? '' : text

export const headInfoPart: BlockKind = {
  type: 'card',
  placeInView: 2,
  path: 'common/head-info-data',
  fieldPath: 'common/head-info-field',
  rows: shippingPartyRules,
  rewrite(text, fieldName, data, { bill }) {
    // Only his key is kept, and most often the customer himself is the last one.
    const { custid, custname } = bill.head?.data ?? {}
    if (fieldName === 'finalcustid' && custid && textOf(data.finalcustid) === textOf(custid)) {
      return textOf(custname)
    }
    return withoutZeros(text, fieldName, data)
  },
  choices: {
    tidanheadpeoplekind: [
      '',
      'TO ORDER',
      'TO ORDER OF SHIPPER',
      'TO ORDER OF OPENBANK',
      'TO ORDER OF APPLICANT',
      'TO OPENBANK',
      'TO APPLICANT',
      'OTHER',
    ],
    tidannotifierkind: [
      '',
      'OPENBANK',
      'OPENBANK AND APPLICANT',
      'APPLICANT',
      'APPLICANT  AND OPENBANK',
      'B/L CONSIGNEE',
      'OTHER',
      'SAME AS CONSIGNEE',
    ],
    productaddrcertmankind: ['', 'APPLICANT', 'B/L NOTIFY PARTY', 'OTHER'],
  },
}

/** How the freight of a shipment is paid, which stands in the field. */
export const freightPart = (path: string, field: string): BlockKind => ({
  type: 'card',
  path,
  placeInView: 1,
  rows: { fields: { [field]: { options: ['Freight Collect', 'Freight Prepaid'] } } },
})

export const billSumPart: BlockKind = {
  type: 'card',
  path: 'common/bill-sum-data',
  formulaKey: '{FrmBill_InfoSum.FTTable1}',
  hiddenFields: ['moduleid', 'billid'],
  addsUpBy: 'sumkind',
  rows: packingTotalRules,
}

/** The same on the papers of a shipment. */
export const shippingSumPart: BlockKind = { ...billSumPart, placeInView: 3 }
