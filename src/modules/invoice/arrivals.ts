import { watch } from 'vue'
import { textOf } from '@/core/json'
import type { Bill } from '@/bills/model/bill'
import type { BlockKind } from '@/bills/model/block-kind'
import type { EditRules } from '@/bills/model/edit-rules'
import { proposeOpenAmount, sumOfPart } from '../common/open-amount'
import { currentDay, unitOfDictionary } from '../common/trade-rules'
import { hasChangesIn, setWorkedOutValue } from '../common/worked-out'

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

const partOf = ({ blocks }: Bill, wanted: string) => blocks.find(({ name }) => name === wanted)

const valuesOf = (bill: Bill, name: string) =>
  partOf(bill, 'detail')
    ?.recordsOf()
    .map((arrival) => textOf(arrival[name])) ?? []

/** The company can hide that card: a new one would stand beside what the server has. */
export const loadSummary: EditRules['prepare'] = (_head, { bill }) => partOf(bill, 'ticket')?.load()

/** One card tells of all that has come in. */
export const sumUpArrivals: EditRules['follow'] = (_head, { bill }) => {
  watch(
    [
      () => valuesOf(bill, 'vatinvno').filter(Boolean).join('/'),
      () => sumOfPart(bill, 'detail', 'vatmoney'),
      () =>
        valuesOf(bill, 'receivedate')
          .map((date) => date.slice(0, 10))
          .toSorted()
          .at(-1),
    ],
    ([vatinvno, vatmoney, receivedate]) => {
      const ticket = partOf(bill, 'ticket')?.openCard()
      for (const [name, value] of Object.entries({ vatinvno, vatmoney, receivedate })) {
        const field = ticket?.findFormField(name)
        if (field) setWorkedOutValue(field, value)
      }
    },
    {
      immediate: hasChangesIn(partOf(bill, 'detail'), 'vatinvno', 'vatmoney', 'receivedate'),
    },
  )
}
