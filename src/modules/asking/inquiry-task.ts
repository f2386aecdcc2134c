/*
 * Sets up the bill module for inquiry tasks. The customer setup is built once on loading, and its
 * fields and rules both go into the head, while the goods part gets field setups for its rows.
 * Keys written after the catalogue entry win over those it brings.
 */
import { moduleIds } from '@/core/module-ids'
import { defineModule } from '@/bills/definition'
import { billModuleEntry } from '@/bills/registry/catalogue'
import type { FieldSetup } from '@/bills/model/field-setups'
import { goodsPart } from '../common/parts'
import { currentTime, customerChoice, operatorFields } from '../common/trade-rules'

/**
 * Its fields are spread into the head after those of the operators, so they win where both name
 * the same one.
 */
const customer = customerChoice({
  customerImport: 180206,
  contactImport: 180207,
  contactTexts: { linkemail: 'email' },
})

/**
 * One object serves both supplyeropcode and addexecopcode in the goods rows: a change here reaches
 * both.
 */
const severalUsers: FieldSetup = { definition: { editorType: 'etDictMulti' } }

/** A customer has asked for goods: buyers are told to find out what they cost. */
export default defineModule({
  ...billModuleEntry(moduleIds.inquiryTask),
  module_name: 'inquireTask',
  fields: { bill_no: 'inquiretaskno' },
  rights: { edit: 180201, edit_audited: 180207, edit_unaudited: 180213, return_draft: 180220 },
  approval: [
    ['aotReferAudit', 0],
    ['aotPass'],
    ['aotReturnDraft'],
    ['aotFinishToExec', 180210],
    ['aotFinish', 180210],
    ['aotNoPass', 180208, 'declaration.approved_rollback'],
    ['aotBreak', 180209],
    ['aotBreakToExec', 180209],
  ],
  report: { right: 180203 },
  formulaKey: '{frmInquireTaskEdit.FTTable1}',
  showsHiddenParts: 'in edit',
  formulaKind: 0,
  head: {
    fields: { ...operatorFields, ...customer.fields },
    presets: { orderdate: { valueIfEmpty: currentTime } },
    rules: customer.rules,
  },
  blocks: {
    product: goodsPart({
      masterKey: 'inquiretaskid',
      goods: { pictures: 180201 },
      formulaKey: '{InquireTaskProductInfo.ftwrtprdctInquiretask}',
      rows: { fields: { supplyeropcode: severalUsers, addexecopcode: severalUsers } },
    }),
  },
})
