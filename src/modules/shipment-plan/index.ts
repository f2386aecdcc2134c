/*
 * Defines the shipment plan module from the same builders as the shipment, with rights, formula
 * keys and date field of its own. It names no change count and no change action.
 */
import { moduleIds } from '@/core/module-ids'
import { defineModule } from '@/bills/definition'
import { billModuleEntry } from '@/bills/registry/catalogue'
import { freightPart, goodsPart, shippingSumPart } from '../common/parts'
import { shippedCodeRules, shippingCosts, shippingHead } from '../common/shipping'

/**
 * The goods hang on the plan by carryplanid, but booking and bill_sum by carrydetailid. Their
 * masterKey therefore has to stand after the spread of the shared part, where it replaces any key
 * that the part brings; put before the spread, it could be overwritten.
 */
export default defineModule({
  ...billModuleEntry(moduleIds.shipmentPlan),
  module_name: 'shipmentPlan',
  fields: { bill_no: 'carryinvoiceno' },
  rights: {
    edit: 300001,
    edit_audited: 300011,
    edit_unaudited: 300008,
    delete: 300013,
    garbage: 300015,
    return_draft: 300012,
    countsOnlyOne: true,
  },
  approval: [
    ['aotReferAudit', 0],
    ['aotPass'],
    ['aotReturnDraft'],
    ['aotFinishToExec', 300010],
    ['aotFinish', 300009],
    ['aotNoPass', 300005, 'declaration.approved_rollback'],
  ],
  report: { right: 300003 },
  showsHiddenParts: 'in edit',
  formulaKey: '{frmCarryPlanEdit.FTTable1}',
  head: {
    ...shippingHead({
      customerImport: 300006,
      contactImport: 300009,
      date: 'carrydate',
      rates: { exchangerate: '1', usdrate: '2' },
    }),
    mayLackFirstRates: true,
  },
  blocks: {
    ...shippingCosts('{CarryPlanConstInfo.FTblYSB}', '{CarryDetailPayInfo.FTTable1}', 'contractno'),
    product: goodsPart({
      masterKey: 'carryplanid',
      goods: { pictures: 300004 },
      formulaKey: '{CarryPlanProduct.FTWPCarryPlan}',
      rows: { rules: shippedCodeRules },
    }),
    booking: { ...freightPart('/booking', 'freightmode'), masterKey: 'carrydetailid' },
    bill_sum: { ...shippingSumPart, masterKey: 'carrydetailid' },
  },
})
