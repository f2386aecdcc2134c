// What a bill says of itself when more goods come in: what stays as it is, and what comes and goes with the goods.
import type { FormField } from '@/forms/record/form-field'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import type { Bill } from '../model/bill'
import { currenciesOf } from '../rules/goods-prices'
import { findLists } from './listed-numbers'
import {
  bringsOther,
  findCurrency,
  hasGoods,
  readCaption,
  sourceValue,
  tellOtherOwners,
} from './mixed-goods'
import type { ImportNode } from './source-rows'

/** A bill that has no currency yet counts in that of the first goods, which the next ones have to fit. */
export function takeUpCurrency({ head }: Bill, records: ImportNode) {
  const currency = findCurrency(head)
  if (!currency || readCaption(currency, currency.value)) return
  const values = records.rows.map((row) => sourceValue(records, row, currency))
  currency.setFormFieldValue(values.find((value) => readCaption(currency, value)))
}

/** What the user has written in a record himself. */
export const findEntries = ({ fields }: RecordRowModel) =>
  fields.filter(
    ({ isChangedByUser, value, loadedValue }) => isChangedByUser && value !== loadedValue,
  )

/** The rates of the currencies that come with the records, or of those that stay. */
const findRates = (bill: Bill, records: ImportNode, { areBrought }: { areBrought: boolean }) =>
  currenciesOf(bill).flatMap(({ name, rates }) => {
    const currency = bill.head?.findFormField(name)
    const isBrought = !!currency && bringsOther(records, currency)
    return isBrought === areBrought ? rates : []
  })

/**
 * What records leave as it is where they fill a bill. `isFromBills`: the user has chosen them in another module. `isFilled`:
 * the bill says already what it has to.
 */
export function findKept(
  bill: Bill,
  records: ImportNode,
  { isFromBills = false, isFilled = false },
): FormField[] {
  const { head } = bill
  if (!head || records.table !== bill) return []
  const entries = findEntries(head)
  // Those of the user hold as long as the goods are in the same currency.
  const rates = findRates(bill, records, { areBrought: false })
  const own = entries.filter(({ definition }) => rates.includes(definition.dataKey))
  const kept = hasGoods(bill) ? [...own, ...findLists(bill)] : own
  if (!isFromBills) return kept
  const ofContact = findTextsOfContact(bill, records)
  const texts = entries.filter((field) => isOwnText(field) && !ofContact.includes(field))
  return [...kept, ...texts, ...(isFilled ? findAgreed(bill, records, ofContact) : [])]
}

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

/** What a bill says of itself was agreed for the goods that it has: more of them for the same people change none of it. */
function findAgreed(bill: Bill, records: ImportNode, ofContact: readonly FormField[]) {
  const { head, model } = bill
  const isForOthers = tellOtherOwners(bill, records, { replacesHead: true }).length > 0
  if (!head || !hasGoods(bill) || isForOthers) return []
  const { rules = {} } = model.module.head ?? {}
  const filled = new Set(records.mappings.map(({ target }) => target))
  // The rate of no currency was agreed with nobody.
  for (const rate of findRates(bill, records, { areBrought: true })) filled.delete(rate)
  return head.fields.filter((field) => {
    const { dataKey } = field.definition
    // The contact stays: an address that he lacks is not that of the other one.
    const isSaid = !!readCaption(field, field.value) || ofContact.includes(field)
    return filled.has(dataKey) && !rules[dataKey]?.joins && isSaid
  })
}
