/*
 * Defines the sale contract as a bill module: its rights, approval steps, head and parts, put
 * together from shared builders and the sale files beside it. The head rules hand changes of
 * customer and customer contract number to the contract-no functions, while follow remembers the
 * number and recalls the sums.
 */
import { moduleIds } from '@/core/module-ids'
import { textOf } from '@/core/json'
import {
  currentTime,
  customerChoice,
  customsCodeChoice,
  operatorFields,
} from '../common/trade-rules'
import { recallSums } from '../common/contracts'
import { billSumPart, costParts, goodsPart } from '../common/parts'
import { defineModule } from '@/bills/definition'
import { withoutImports } from '@/bills/model/edit-rules'
import { hasUserRight } from '@/bills/rights'
import { billModuleEntry } from '@/bills/registry/catalogue'
import { leaveContractNo, passContractNoOn, rememberContractNo } from './contract-no'
import { followOns } from './follow-ons'
import { contactImport, importQuotedContact } from './quoted-contact'
import { changeExecutor } from './executor'

/**
 * The head takes both fields and rules from this one result. It writes custid again after
 * spreading the rules, with run set to leaveContractNo; in the other order the plain rule would
 * win. Spreading the former custid rule into the new one keeps the rest of it.
 */
const customer = customerChoice({
  customerImport: 170006,
  contactImport,
  contactTexts: { linkemail: 'email' },
})

export default defineModule({
  ...billModuleEntry(moduleIds.sale),
  module_name: 'sale',
  listPath: 'batch-get',
  fields: { bill_no: 'contractno', change_count: 'chgno' },
  rights: {
    edit: 170001,
    edit_audited: 170011,
    edit_unaudited: 170024,
    delete: 170031,
    delete_changed: 170016,
    garbage: 170032,
    return_draft: 170027,
    edit_attachments: 170034,
  },
  approval: [
    ['aotReferAudit', 170001],
    ['aotPass'],
    ['aotReturnDraft'],
    ['aotFinishToExec', 170018],
    ['aotFinish', 170014],
    ['aotNoPass', 170006],
    ['aotBreak', 170007],
    ['aotBreakToExec', 170007],
  ],
  amounts: { contractmoney: 'moneykindid' },
  // Only aotNoPass gets an answer here, from right 170006 and the opcode of the record. For other
  // operations undefined leaves the question open, which is not the same as false.
  mayReview: (operation, { opcode }) =>
    operation === 'aotNoPass' ? hasUserRight(170006, textOf(opcode)) : undefined,
  actions: [changeExecutor],
  followOns,
  change: { title: 'sale.change_contract', right: 170015, isChecked: true },
  changedRefusal: 'sale.no_changes_permission',
  report: { right: 170003 },
  formulaKey: '{frmContractEdit.FTTable1}',
  head: {
    fields: { ...operatorFields, ...customer.fields },
    presets: { signdate: { valueIfEmpty: currentTime } },
    firstEntries: [
      'pricetermid',
      'paymodel',
      'trademode',
      'trafficmode',
      'boxmodelid',
      'batchmode',
      'transfermode',
    ],
    rules: {
      ...customer.rules,
      custid: { ...customer.rules.custid, run: leaveContractNo },
      moneykindid: { rates: { exchangerate: '1', usdrate: '2' } },
      custcontractno: { run: passContractNoOn },
    },
    follow(head, { bill }) {
      rememberContractNo(head)
      recallSums(bill)
    },
    imported: { 17000201: importQuotedContact },
  },
  blocks: {
    ...costParts('{ContractCostInfo.FTblYSB}', '{ContractPayInfo.FTTable1}'),
    bill_sum: billSumPart,
    product: goodsPart({
      masterKey: 'contractid',
      goods: { pictures: 170003 },
      formulaKey: '{ContractProductInfo.FTWriteProduct1}',
      rows: {
        imports: withoutImports(170008),
        presets: {
          procustcontractno: {
            // An empty number in a goods row is taken from the head that owns the row. Without an
            // owner or without that field the result is undefined.
            valueIfEmpty: ({ owner }) => owner?.findFormField('custcontractno')?.value,
          },
        },
        rules: customsCodeChoice({
          code: 'cdhsno',
          name: 'cdhsname',
          englishName: 'cdhsename',
          unit: 'cdhsunit',
          tax: 'addtaxrate',
          drawback: 'drawbackrate',
        }),
      },
    }),
  },
})
