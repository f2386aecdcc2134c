/*
 * Describes the declaration bill as one definition object: its rights, the steps of its approval,
 * its head and the blocks below. Importing it merely builds that object; much of it comes from
 * common builders, which are given the field names, right numbers and formula keys that this bill
 * needs.
 */
import { moduleIds } from '@/core/module-ids'
import { defineModule } from '@/bills/definition'
import { billModuleEntry } from '@/bills/registry/catalogue'
import { freightPart, goodsPart, headInfoPart, shippingSumPart } from '../common/parts'
import { declaredCodeRules, shippingCosts, shippingHead } from '../common/shipping'
import { hideEntrustingCustomer, unitOfDictionary } from '../common/trade-rules'

/**
 * The spreads come first and the named entries after them, so on a clash what is written here
 * wins. This holds for the catalogue entry, for shippingHead and for shippingCosts; a spread moved
 * further down could silently replace the locks or a block.
 */
export default defineModule({
  ...billModuleEntry(moduleIds.declaration),
  module_name: 'declaration',
  fields: { bill_no: 'invoiceno' },
  rights: {
    edit: 310109,
    edit_audited: 310108,
    edit_unaudited: 310111,
    delete: 310113,
    garbage: 310115,
    return_draft: 310112,
    edit_attachments: 310117,
  },
  approval: [
    ['aotReferAudit', 310109],
    ['aotPass'],
    ['aotReturnDraft'],
    ['aotFinishToExec', 310110],
    ['aotFinish', 310107],
    ['aotNoPass', 310106, 'declaration.approved_rollback'],
  ],
  amounts: { invoicemoney: 'moneykind' },
  numbers: { rule: 3101001 },
  report: { right: 310102 },
  formulaKey: '{frmBill_DeclareEdit.FTTable1}',
  head: {
    ...shippingHead({
      customerImport: 310110,
      contactImport: 310114,
      date: 'invoicedate',
      rates: { exchangerate: '1', rmbrate: '1', usdrate: '2' },
    }),
    firstEntries: ['priceterm', 'batchmode', 'transfermode', 'settlemode'],
    locks: [hideEntrustingCustomer],
  },
  blocks: {
    ...shippingCosts('{FrmBill_HSB.FTblYSB}', '{frmChargeInfo.FTTable1}', 'salecontractno'),
    product: goodsPart({
      masterKey: 'declareid',
      goods: { pictures: 310105 },
      formulaKey: '{frmBill_DeclareWriteProduct.FTWriteProduct}',
      rows: { fields: unitOfDictionary, rules: declaredCodeRules },
    }),
    shipping: freightPart('/shipping', 'carriagemode'),
    head_info: headInfoPart,
    bill_sum: shippingSumPart,
  },
})
