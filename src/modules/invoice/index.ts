/*
 * Defines the module for invoice notices: its rights, approval steps, head and blocks. The head
 * starts from the shared shipping head and adds presets, the loading of the summary card and the
 * following of arrivals. The detail and ticket blocks work as a pair, since sumUpArrivals finds
 * both by these names and fills the card from the rows. Saving first passes through
 * confirmFactory, which may ask the user.
 */
import { moduleIds } from '@/core/module-ids'
import { asQuestion, translateKey } from '@/core/translations'
import { declarationSummary } from '@/bills/model/custom-parts/kinds'
import { defineModule } from '@/bills/definition'
import type { Bill } from '@/bills/model/bill'
import { billModuleEntry } from '@/bills/registry/catalogue'
import { showConfirmDialog } from '@/ui/dialogs'
import { askMeanwhile } from '@/ui/overlay/run-operation'
import { costPart, costParts, goodsPart, withoutZeros } from '../common/parts'
import { declaredCodeRules, feeOfContract, shippingHead } from '../common/shipping'
import { unitOfDictionary } from '../common/trade-rules'
import { arrivalPart, loadSummary, sumUpArrivals } from './arrivals'
import { issuerRules } from './issuer'

/**
 * Used twice below: spread into the module's head, and called directly for its follow step, which
 * the spread alone would lose.
 */
const head = shippingHead({
  customerImport: 310309,
  name: 'producername',
  key: 'producerid',
  date: 'noticedate',
  rates: { exchangerate: '1', rmbrate: '1', usdrate: '2' },
})
/**
 * Only the fee part is kept. It is spread into the fee block, which then sets its own path, rows
 * and choices and extends the additions.
 */
const { fee } = costParts('', '{frmBillNoticeChargeInfo.FTTable1}')

/** Whoever sends the invoice should be who has signed the contract. */
async function confirmFactory({ head: notice }: Bill) {
  // The order of the two names matches the destructuring: first the signer of the contract, then
  // the issuer. Without a head both are undefined.
  const [signed, issuer] = ['signfactoryname', 'producername'].map((name) =>
    notice?.findFormField(name),
  )
  // Nothing is asked when no signer is filled in, when the form has no issuer field, or when both
  // texts are identical. A signer with an empty issuer does lead to the question, as the texts
  // then differ.
  if (!signed?.text || !issuer || signed.text === issuer.text) return true
  const question = asQuestion(translateKey('invoice.whether_to_save'))
  // Only 'yes' lets the save go on; any other answer, including a dismissed dialog, gives false.
  return (await askMeanwhile(() => showConfirmDialog(question))) === 'yes'
}

/** Suppliers are told which invoices to send, and what has arrived is noted. */
export default defineModule({
  ...billModuleEntry(moduleIds.invoice),
  module_name: 'invoice',
  fields: { bill_no: 'noticeno', party: 'signfactoryname' },
  rights: {
    edit: 310308,
    edit_audited: 310307,
    edit_unaudited: 310314,
    delete: 310315,
    garbage: 310317,
    return_draft: 310312,
    edit_attachments: 310317,
  },
  approval: [
    ['aotReferAudit', 310308],
    ['aotPass'],
    ['aotReturnDraft'],
    ['aotFinishToExec', 310310],
    ['aotFinish', 310309],
    ['aotNoPass', 310306, 'declaration.approved_rollback'],
  ],
  amounts: { noticemoney: 'moneykind', invoicemoney: 'moneykind' },
  numbers: { rule: 3103001 },
  report: { right: 310302 },
  checkBeforeSave: confirmFactory,
  formulaKey: '{frmBillingNotificateEdit.FTTable1}',
  head: {
    ...head,
    presets: {
      ...head.presets,
      invoicetype: { valueIfEmpty: () => translateKey('invoice.vat_invoice') },
      invoicingtype: { valueIfEmpty: () => translateKey('invoice.purchase_invoice') },
      // The company's own currency: the server need not know its rate to another one.
      moneykind: { valueIfEmpty: '1' },
    },
    mayLackFirstRates: true,
    prepare: loadSummary,
    // This method takes the place of the follow that came with the spread, so the shared one has
    // to be called by hand. Dropping that call would end whatever the shipping head keeps in step,
    // while the arrivals would still be summed up.
    follow(notice, place) {
      head.follow(notice, place)
      sumUpArrivals(notice, place)
    },
  },
  blocks: {
    product: goodsPart({
      masterKey: 'declareid',
      goods: { pictures: 310305 },
      formulaKey: '{frmBillingNotificateProduct.WriteProduct}',
      rows: { fields: unitOfDictionary, rules: declaredCodeRules },
    }),
    detail: arrivalPart,
    ticket: {
      type: 'card',
      isHistory: true,
      path: '/ticket',
      masterKey: 'noticeid',
      logCaption: 'module.invoice',
      rewrite: withoutZeros,
    },
    head_info: {
      type: 'card',
      path: '/head-data',
      fieldPath: 'invoice/head-field',
      rewrite: withoutZeros,
      rows: issuerRules,
    },
    income: { ...costPart('{FrmBill_HSB.FTblYSB}'), masterKey: 'noticeid' },
    declare_sum: {
      ...declarationSummary,
      formulaKey: '{frmBillingNotificateProduct.FTtblProduct}',
    },
    fee: {
      ...fee,
      path: '/fee',
      additions: { ...fee.additions, caption: 'typenamereg' },
      rows: feeOfContract('salecontractno'),
      choices: {
        srctype: [
          '',
          'module.purchase',
          'module.receivables',
          'module.payable',
          'invoice.advance_payment',
          'module.payment',
          'invoice.fee_registration',
        ],
      },
    },
  },
})
