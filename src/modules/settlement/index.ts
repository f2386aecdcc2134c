/*
 * Defines the settlement module, which settles shipped goods under an invoice number. Head, costs,
 * freight and sums come from the builders shared with the other shipping bills; what is written
 * here are the names, rights and formula keys that differ.
 */
import { moduleIds } from '@/core/module-ids'
import { defineModule } from '@/bills/definition'
import { billModuleEntry } from '@/bills/registry/catalogue'
import { freightPart, goodsPart, headInfoPart, shippingSumPart } from '../common/parts'
import { shippingCosts, shippingHead } from '../common/shipping'
import { hideEntrustingCustomer, unitOfDictionary } from '../common/trade-rules'

/**
 * Keys written after a spread win over those that it brings, so the module name and fields here
 * take precedence over the catalogue entry. In the same way locks is added to the shipping head
 * after its spread. Both finishing steps of the approval ask for the same right, 310212.
 */
export default defineModule({
  ...billModuleEntry(moduleIds.settlement),
  module_name: 'settlement',
  fields: { bill_no: 'invoiceno', change_count: 'chgno' },
  rights: {
    edit: 310211,
    edit_audited: 310210,
    edit_unaudited: 310216,
    delete: 310218,
    garbage: 310220,
    return_draft: 310217,
    edit_attachments: 310223,
  },
  approval: [
    ['aotReferAudit', 310211],
    ['aotPass'],
    ['aotReturnDraft'],
    ['aotFinishToExec', 310212],
    ['aotFinish', 310212],
    ['aotNoPass', 310206],
  ],
  amounts: { invoicemoney: 'moneykind' },
  numbers: { rule: 3102001 },
  change: { title: 'settlement.change_settlement', right: 310224 },
  report: { right: 310202 },
  formulaKey: '{frmBill_SettleEdit.FTTable1}',
  head: {
    ...shippingHead({
      customerImport: 310209,
      contactImport: 310215,
      date: 'invoicedate',
      rates: { exchangerate: '1' },
    }),
    locks: [hideEntrustingCustomer],
  },
  blocks: {
    ...shippingCosts('{FrmBill_HSB.FTblYSB}', '{frmChargeInfo.FTTable1}', 'salecontractno'),
    product: goodsPart({
      masterKey: 'billid',
      goods: { pictures: 310204 },
      formulaKey: '{frmBill_SettleWriteProduct.WriteProduct}',
      rows: { fields: unitOfDictionary },
    }),
    shipping: freightPart('/shipping', 'carriagemode'),
    head_info: headInfoPart,
    bill_sum: shippingSumPart,
  },
})
