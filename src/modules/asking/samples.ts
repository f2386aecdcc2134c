/*
 * Sets up two bill modules that share their numbering and their head. The shared part is spread
 * after the catalogue entry and before each module's own keys, so it overrides the first and gives
 * way to the second. Rights, approval steps and blocks are set for each module apart, so a change
 * to these in one has to be considered for the other.
 */
import { moduleIds } from '@/core/module-ids'
// Samples of goods, and the notices by which they are ordered.
import { defineModule } from '@/bills/definition'
import type { BillModule } from '@/bills/model/module'
import { billModuleEntry } from '@/bills/registry/catalogue'
import { goodsPart } from '../common/parts'
import { shippedCodeRules, shippingHead } from '../common/shipping'
import { currentDay } from '../common/trade-rules'

/**
 * The carrydate named here gets its preset further down, where the other presets of this head are
 * spread in first; without that they would be lost. Another date field would have to be named in
 * both places.
 */
const head = shippingHead({
  customerImport: 300006,
  contactImport: 300009,
  date: 'carrydate',
  rates: { exchangerate: '1', usdrate: '2' },
})

/** They are numbered like shipment plans, and follow their customer as these do. */
const likeShipmentPlans = {
  numbers: { module_id: moduleIds.shipmentPlan },
  showsHiddenParts: 'in edit',
  head: {
    ...head,
    presets: { ...head.presets, carrydate: { valueIfEmpty: currentDay } },
    mayLackFirstRates: true,
  },
} satisfies Partial<BillModule>

/**
 * One right, 550019, covers both ways to finish, and going back to a draft is a step from
 * execution.
 */
export const sampleNotice = defineModule({
  ...billModuleEntry(moduleIds.sampleNotice),
  ...likeShipmentPlans,
  module_name: 'sampleNotify',
  fields: { bill_no: 'notifyno' },
  rights: {
    edit: 550001,
    edit_audited: 550007,
    edit_unaudited: 550008,
    delete: 550021,
    garbage: 550022,
    return_draft: 550020,
  },
  approval: [
    ['aotReferAudit', 0],
    ['aotPass'],
    ['aotReturnDraft'],
    ['aotFinishToExec', 550019],
    ['aotFinish', 550019],
    ['aotExecToDraft', 550006, 'declaration.approved_rollback'],
    ['aotBreak', 550018],
    ['aotBreakToExec', 550016],
  ],
  report: { right: 550003, catalog_id: 550001 },
  formulaKey: '{frmSampleNotifyEdit.FTTable1}',
  formulaKind: 550006,
  blocks: {
    product: goodsPart({
      masterKey: 'billid',
      goods: { pictures: 550002 },
      formulaKey: '{SampleNotifyINFOProduct.FTWriteProduct1}',
      rows: { rules: shippedCodeRules },
    }),
  },
})

/**
 * No goods part is set up here, only pictures to look at, so a search for the block with the goods
 * finds none. Unlike in the notice, the two ways to finish have rights of their own, 380015 and
 * 380010.
 */
export const sample = defineModule({
  ...billModuleEntry(moduleIds.sample),
  ...likeShipmentPlans,
  module_name: 'sample',
  fields: { bill_no: 'sampleno' },
  rights: {
    edit: 380001,
    edit_audited: 380009,
    edit_unaudited: 380012,
    delete: 380020,
    garbage: 380014,
    return_draft: 380013,
  },
  approval: [
    ['aotReferAudit', 0],
    ['aotPass'],
    ['aotReturnDraft'],
    ['aotFinishToExec', 380015],
    ['aotFinish', 380010],
    ['aotNoPass', 380002, 'declaration.approved_rollback'],
    ['aotBreak', 380011],
    ['aotBreakToExec', 380011],
  ],
  report: { right: 380004 },
  formulaKey: '{frmSampleEdit.FTTable1}',
  blocks: { image_type: { type: 'pictures', isOnlyToView: true } },
})
