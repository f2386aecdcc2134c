/*
 * Describes the rows of received invoices and keeps a summary card in step with them. loadSummary
 * loads the card's block when the bill is prepared, and sumUpArrivals then ties three of the
 * card's fields to the detail rows through followRows.
 */
import { formatDateText, parseDateTimeValue } from '@/core/dates'
import { textOf, type JsonMap } from '@/core/json'
import type { BlockKind } from '@/bills/model/block-kind'
import type { EditRules } from '@/bills/model/edit-rules'
import { joinNumbers } from '@/core/text/joined-numbers'
import { proposeOpenAmount, sumOfPart, sumUp } from '../common/open-amount'
import { currentDay, unitOfDictionary } from '../common/trade-rules'
import { followRows } from '../common/worked-out'

/** The invoices that have come in for a notice. */
export const arrivalPart: BlockKind = {
  type: 'rows',
  isHistory: true,
  path: '/detail',
  keyField: 'detailid',
  masterKey: 'NoticeID',
  detailRoute: '/Spec/view',
  rows: {
    fields: unitOfDictionary,
    presets: { receivedate: { valueIfEmpty: currentDay } },
    prepare: proposeOpenAmount('vatmoney', 'noticemoney', (bill) =>
      sumOfPart(bill, 'detail', 'vatmoney'),
    ),
  },
}

/** The company can hide that card: a new one would stand beside what the server has. */
export const loadSummary: EditRules['prepare'] = (_head, { bill }) =>
  bill.findBlock('ticket')?.load()

/**
 * Each key is both a field name on the card and a column of the rows; adding an entry is enough to
 * have another field followed.
 */
const summary = {
  vatinvno: (arrivals: readonly JsonMap[], length?: number) =>
    joinNumbers(
      arrivals.map(({ vatinvno }) => textOf(vatinvno)),
      '/',
      length,
    ),
  // Empty or unreadable amounts count as 0, so '12.5' and '' give 12.5 instead of NaN.
  vatmoney: (arrivals: readonly JsonMap[]) =>
    sumUp(arrivals, ({ vatmoney }) => Number(vatmoney) || 0),
  // Rows without a date are dropped, and with none left the result is undefined. Sorting compares
  // text, so the formatted dates must sort in calendar order.
  receivedate: (arrivals: readonly JsonMap[]) =>
    arrivals
      .map(({ receivedate }) => formatDateText(parseDateTimeValue(receivedate)))
      .filter(Boolean)
      .toSorted()
      .at(-1),
}

/** One card tells of all that has come in. */
export const sumUpArrivals: NonNullable<EditRules['follow']> = (_head, { bill }) => {
  const card = bill.findBlock('ticket')
  for (const [name, summaryOf] of Object.entries(summary)) {
    // Looks the field up at each call, so a card that is opened later is still found.
    const find = () => card?.openCard()?.findFormField(name)
    const resultOf = (arrivals: readonly JsonMap[]) =>
      summaryOf(arrivals, card?.fields.find(({ dataKey }) => dataKey === name)?.length)
    followRows({ find, part: bill.findBlock('detail'), resultOf })
  }
}
