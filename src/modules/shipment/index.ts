/*
 * Defines the shipment module and the two bills that can be made out of it, a settlement and a
 * declaration. The head comes from the shared shipping builder, and gatherContracts is its follow
 * step: on a new bill that is no copy it works out the contract fields from the goods already
 * there, then lets them follow later changes.
 */
import { moduleIds } from '@/core/module-ids'
import { defineModule } from '@/bills/definition'
import { billModuleEntry } from '@/bills/registry/catalogue'
import { freightPart, goodsPart, headInfoPart, shippingSumPart } from '../common/parts'
import { shippedCodeRules, shippingCosts, shippingHead } from '../common/shipping'
import { gatherContracts } from './contracts'

/**
 * In the head, firstEntries and follow come after the spread of shippingHead, so that they hold
 * even if the builder sets the same keys. Without gatherContracts there, a bill made from a source
 * would not take the contract numbers from the goods it arrives with. The goods reuse the code
 * rules of the shipment plan.
 */
export default defineModule({
  ...billModuleEntry(moduleIds.shipment),
  module_name: 'shipment',
  fields: { bill_no: 'carryinvoiceno', change_count: 'chgno' },
  rights: {
    edit: 300101,
    edit_audited: 300108,
    edit_unaudited: 300111,
    delete: 300115,
    garbage: 300117,
    return_draft: 300113,
  },
  approval: [
    ['aotReferAudit', 300101],
    ['aotPass'],
    ['aotReturnDraft'],
    ['aotFinishToExec', 300110],
    ['aotFinish', 300109],
    ['aotNoPass', 300105],
  ],
  amounts: { fctotalmoney: 'moneykind' },
  followOns: [
    {
      title: ['shipment.generate_foreign_exchange'],
      module_id: moduleIds.settlement,
      rights: [310211],
      importKind: 310203,
      importTitle: true,
    },
    {
      title: ['shipment.generate_customs_declaration'],
      module_id: moduleIds.declaration,
      rights: [310109],
      importKind: 310103,
      importTitle: true,
    },
  ],
  change: { title: 'shipment.shipping_changes', right: 300114 },
  report: { right: 300103 },
  formulaKey: '{frmCarryDetailEdit.FTTable1}',
  head: {
    ...shippingHead({
      customerImport: 300109,
      contactImport: 300128,
      date: 'carrydate',
      rates: { exchangerate: '1', usdrate: '2' },
    }),
    firstEntries: ['priceterm', 'paymode', 'transmode', 'batchmode', 'transfermode'],
    follow: gatherContracts,
  },
  blocks: {
    ...shippingCosts('{ContractCostInfo.FTblYSB}', '{CarryDetailPayInfo.FTTable1}', 'contractno'),
    product: goodsPart({
      masterKey: 'carrydetailid',
      goods: { pictures: 300103 },
      formulaKey: '{CarryDetailProduct.FTWPCarryDetail}',
      rows: { rules: shippedCodeRules },
    }),
    booking: freightPart('/booking', 'freightmode'),
    head_info: headInfoPart,
    bill_sum: shippingSumPart,
  },
})
