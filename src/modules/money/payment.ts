import { moduleIds } from '@/core/module-ids'
import { addDecimals, roundToPrecision } from '@/core/decimals'
import { textOf, type JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { asQuestion, translateKey } from '@/core/translations'
import { defineModule } from '@/bills/definition'
import type { Bill } from '@/bills/model/bill'
import type { BlockKind } from '@/bills/model/block-kind'
import { billModuleEntry } from '@/bills/registry/catalogue'
import type { EditRules } from '@/bills/model/edit-rules'
import type { RuleContext } from '@/bills/model/field-rule'
import { dictionaryCache } from '@/dict/dictionary-cache'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { loadCurrencyRates, lookupExchangeRate } from '@/formulas/exchange-rates'
import { showConfirmDialog } from '@/ui/dialogs'
import { showRefusalOrThrow } from '@/ui/overlay'
import { askMeanwhile } from '@/ui/overlay/run-operation'
import { accountOfBank, askAgainBeforeSave, prepareEntries } from '../common/dictionary-entries'
import { findOpenAmount, proposeOpenAmount, recordsOfPart, sumUp } from '../common/open-amount'
import { currentDay, operatorFields } from '../common/trade-rules'
import { changeOfFiles, changeOfParts, linesPart } from './parts'

const BANKS = 'DictBankAcco'

/** The server keeps what the bank is called beside its number. */
function bankNameOf({ data: { paybankid } }: RecordRowModel) {
  const accounts = dictionaryCache().getCachedDictionary(BANKS)?.items ?? []
  const chosen = accounts.findLast(
    ({ extra }) => !!paybankid && textOf(extra?.bankid) === textOf(paybankid),
  )
  return chosen ? { paybankname: textOf(chosen.extra?.bankname) } : {}
}

/** The currency that all rates of payments lead to. */
const OWN_CURRENCY = '1'

/** Whether a payment is in another currency than the request. */
function isInOther({ moneykind }: JsonMap, { head }: Bill) {
  const requested = textOf(head?.data.moneykind)
  return !!requested && !['', requested].includes(textOf(moneykind))
}

/** All that was paid, in the currency of the request. */
async function sumPaid(bill: Bill) {
  const payments = recordsOfPart(bill, 'paid_detail')
  if (payments.some((payment) => isInOther(payment, bill))) {
    await loadCurrencyRates().catch(showRefusalOrThrow)
  }
  return sumUp(payments, (payment) => {
    const amount = Number(payment.paymoney) || 0
    if (!isInOther(payment, bill)) return amount
    return roundToPrecision(amount * worthOfUnit(payment, bill), 2)
  })
}

const rateOfRequest = ({ head }: Bill) =>
  Number(head?.data.rmbrate) || rateOf(textOf(head?.data.moneykind))

/** What the request counts for one unit of another currency. */
const worthOfUnit = ({ rmbratio, moneykind }: JsonMap, bill: Bill) =>
  (Number(rmbratio) || rateOf(textOf(moneykind))) / rateOfRequest(bill)

/** Where the company has none, the numbers themselves are compared. */
function rateOf(currency: string) {
  try {
    return lookupExchangeRate(currency, OWN_CURRENCY) || 1
  } catch (error) {
    debugLog('rateOf: ', error)
    return 1
  }
}

/**
 * What is proposed follows the currency that is chosen for a new line, and the rate of the bank; what somebody has written
 * there stays.
 */
async function proposeRestAnew({ row, bill, signal }: RuleContext, rmbratio?: unknown) {
  const amount = row.findFormField('paymoney')
  const isProposed = () => row.isNew && !row.isCopy && !amount?.assigned
  if (!amount || !isProposed()) return
  // It is no part of what was paid.
  amount.setFieldValue(undefined)
  const rest = await findOpenAmount(bill, 'reqmoney', sumPaid)
  if (signal.aborted || !isProposed() || rest <= 0) return
  const { moneykind } = row.data
  const worth = isInOther(row.data, bill) ? worthOfUnit({ moneykind, rmbratio }, bill) : 1
  amount.setFieldValue(roundToPrecision(rest / worth, 2))
}

/** A new line begins with what is still to be paid, in the currency of the request. */
const preparePayment: EditRules['prepare'] = async (row, place) => {
  // A save names the bank, also where nobody chooses another one.
  prepareEntries(BANKS)
  await proposeOpenAmount('paymoney', 'reqmoney', sumPaid)(row, place)
  const currency = row.findFormField('moneykind')
  // Its rate follows, as it doesn't from a preset.
  if (row.isNew && currency?.value === undefined) {
    currency?.setFormFieldValue(place.bill.head?.data.moneykind)
  }
}

const paidPart: BlockKind = {
  ...linesPart('/payment/detail/view', '/paid-detail'),
  keyField: 'realpaydtlid',
  masterKey: 'paymentreqid',
  rowsRight: 320231,
  savedWith: bankNameOf,
  rows: {
    presets: { ...operatorFields, paydate: { valueIfEmpty: currentDay } },
    prepare: preparePayment,
    follow: (row) => askAgainBeforeSave(row, { paybankid: 'payaccount' }),
    rules: {
      paybankid: accountOfBank('payaccount'),
      moneykind: {
        rates: { rmbratio: OWN_CURRENCY },
        async run({ field }, context) {
          const { fill } = context
          // The rate of the former currency goes with it.
          if (!textOf(field.value)) fill({ rmbratio: 1 })
          if (field.isChangedByUser) await proposeRestAnew(context)
        },
      },
      rmbratio: {
        async run({ field }, context) {
          if (field.isChangedByUser) await proposeRestAnew(context, field.value)
        },
      },
    },
  },
}

/** In another currency nobody can pay what is requested more exactly than to the cent. */
const centsOfOthers = (bill: Bill) =>
  recordsOfPart(bill, 'paid_detail')
    .filter((payment) => isInOther(payment, bill))
    .reduce((sum, payment) => sum + worthOfUnit(payment, bill) / 100, 0)

/** More can be paid than was requested, but not by mistake. */
async function confirmAmount(bill: Bill) {
  const paid = await sumPaid(bill)
  const requested = Number(bill.head?.data.reqmoney) || 0
  if (addDecimals(paid, -requested) <= centsOfOthers(bill)) return true
  const actually = `${translateKey('payment.actually_paid')}(${paid})`
  const application = `${translateKey('payment.greater_than_application')}(${requested})`
  const question = asQuestion(`${actually}${application},${translateKey('payment.ok_to_save')}`)
  return (await askMeanwhile(() => showConfirmDialog(question))) === 'yes'
}

/** The names of the banks may not have come with the rows. */
async function checkPayments(bill: Bill) {
  const isByBank = recordsOfPart(bill, 'paid_detail').some(({ paybankid }) => Number(paybankid) > 0)
  if (isByBank) {
    await dictionaryCache().loadDictionary(BANKS, { withRows: true }).catch(showRefusalOrThrow)
  }
  return confirmAmount(bill)
}

/** Somebody asks for money to be paid, and notes what was. */
export default defineModule({
  ...billModuleEntry(moduleIds.payment),
  module_name: 'payment',
  fields: { id: 'paymentreqid', bill_no: 'paymentreqno', create_time: 'occurdate' },
  rights: {
    edit: 320201,
    edit_audited: 320210,
    edit_unaudited: 320229,
    delete: 320232,
    garbage: 320233,
    return_draft: 320228,
  },
  approval: [
    ['aotReferAudit', 320201],
    ['aotPass'],
    ['aotReturnDraft'],
    ['aotFinishToExec', 320224],
    ['aotFinish', 320208, 'payment.split_complete'],
    ['aotNoPass', 320206],
  ],
  hasPictures: false,
  amounts: { reqmoney: 'moneykind' },
  report: { right: 320203 },
  actions: [
    changeOfFiles('/payment/edit/file', { right: 320211 }),
    changeOfParts('/payment/real_detail', ['paid_detail'], {
      title: 'payment.payment_details',
      icon: 'payments',
      right: 320231,
      inAnyState: true,
    }),
  ],
  checkBeforeSave: checkPayments,
  formulaKey: '{frmPayOutEdit.FTTable1}',
  formulaKind: 0,
  blocks: {
    payment_detail: linesPart('/payment/detail/view', '/payment-detail'),
    paid_detail: paidPart,
  },
})
