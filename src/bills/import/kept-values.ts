// What a bill says of itself and keeps when records fill it.
import type { FormField } from '@/forms/record/form-field'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import type { Bill } from '../model/bill'
import { currenciesOf } from '../rules/goods-prices'
import { bringsOther, findCurrency, readCaption, sourceValue } from './compared-values'
import { findLists } from './listed-numbers'
import { hasGoods, type ImportNode } from './source-rows'

/** A bill that has no currency yet counts in that of the first goods, which the next ones have to fit. */
export function takeUpCurrency({ head }: Bill, records: ImportNode) {
  const currency = findCurrency(head)
  if (!currency || readCaption(currency, currency.value)) return
  const values = records.rows.map((row) => sourceValue(records, row, currency))
  currency.setFormFieldValue(values.find((value) => readCaption(currency, value)))
}

/** What the user has written in a record himself. */
export const findEntries = (record: RecordRowModel | undefined): FormField[] =>
  (record?.fields ?? []).filter(
    ({ isChangedByUser, value, loadedValue }) => isChangedByUser && value !== loadedValue,
  )

/** What records leave as it is where they fill a bill. `isFromBills`: the user has chosen them in another module. */
export function findKept(bill: Bill, records: ImportNode, { isFromBills = false }): FormField[] {
  const { head } = bill
  if (!head || records.table !== bill) return []
  const entries = findEntries(head)
  const rates = findRatesThatHold(bill, records)
  const kept = [
    ...entries.filter(({ definition }) => rates.includes(definition.dataKey)),
    // Those of more goods are added.
    ...(hasGoods(bill) ? findLists(bill) : []),
  ]
  if (!isFromBills) return kept
  const ofContact = findTextsOfContact(bill, records)
  return [...kept, ...entries.filter((field) => isOwnText(field) && !ofContact.includes(field))]
}

/** A rate that the user has written holds as long as the goods are in the same currency. */
const findRatesThatHold = (bill: Bill, records: ImportNode) =>
  currenciesOf(bill).flatMap(({ name, rates }) => {
    const currency = bill.head?.findFormField(name)
    return currency && bringsOther(records, currency) ? [] : rates
  })

/** The user's own words. Choices and numbers, such as the currency and its rate, are those of the goods. */
const isOwnText = ({ fieldType, isFromDictionary }: FormField) =>
  !isFromDictionary && !['ftInt', 'ftFloat'].includes(fieldType)

/** What a bill says of a contact, such as his address, is not that of the one who comes in his place. */
function findTextsOfContact({ head, model }: Bill, records: ImportNode): FormField[] {
  return Object.entries(model.module.head?.rules ?? {}).flatMap(([name, { fill, bring }]) => {
    const choice = head?.findFormField(name)
    const hasFormer = choice && readCaption(choice, choice.value)
    if (!hasFormer || !bringsOther(records, choice)) return []
    return Object.keys({ ...fill, ...bring }).flatMap((text) => head?.findFormField(text) ?? [])
  })
}
