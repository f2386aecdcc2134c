// What a bill says of itself when more goods come in: what stays as it is, and what comes and goes with the goods.
import type { FormField } from '@/forms/record/form-field'
import type { Bill } from '../model/bill'
import { currenciesOf } from '../rules/goods-prices'
import { findEntriesSince } from './brought-along'
import {
  bringsOther,
  findCurrency,
  hasGoods,
  readCaption,
  sourceValue,
  tellOtherOwners,
} from './mixed-goods'
import type { ImportNode } from './source-rows'

/** What currencies were when bills took them up from their goods. */
const takenUp = new WeakMap<FormField, unknown>()

/** A bill that has no currency yet counts in that of the first goods, which the next ones have to fit. */
export function takeUpCurrency({ head }: Bill, records: ImportNode) {
  const currency = findCurrency(head)
  if (!currency || readCaption(currency, currency.value)) return
  const values = records.rows.map((row) => sourceValue(records, row, currency))
  currency.setFormFieldValue(values.find((value) => readCaption(currency, value)))
  takenUp.set(currency, currency.value)
  head?.findKeysOfImported([currency])
}

/** A currency that has only come with goods goes with them. */
export function giveUpCurrency(bill: Bill) {
  const currency = findCurrency(bill.head)
  if (!currency?.value || currency.isChangedByUser || hasGoods(bill)) return
  if (takenUp.get(currency) === currency.value) currency.setFormFieldValue(undefined)
}

/** The rates of the currencies that come with the records, or of those that stay. */
const findRates = (bill: Bill, records: ImportNode, { areBrought }: { areBrought: boolean }) =>
  currenciesOf(bill).flatMap(({ name, rates }) => {
    const currency = bill.head?.findFormField(name)
    const isBrought = !!currency && bringsOther(records, currency)
    return isBrought === areBrought ? rates : []
  })

/** A rate that the user has written himself holds as long as the goods are in the same currency. */
export function findOwnRates(bill: Bill, records: ImportNode): FormField[] {
  const { head } = bill
  if (!head || !records.rows.length || records.table !== bill) return []
  const rates = findRates(bill, records, { areBrought: false })
  return findEntriesSince(head).filter(({ definition }) => rates.includes(definition.dataKey))
}

/** What the user has written of a contact, such as his address, is not that of the one who comes in his place. */
export function findTextsOfFormer(bill: Bill, records: ImportNode): FormField[] {
  const { head, model } = bill
  if (!head || records.table !== bill) return []
  return Object.entries(model.module.head?.rules ?? {}).flatMap(([name, { fill, bring }]) => {
    const choice = head.findFormField(name)
    const hasFormer = choice && readCaption(choice, choice.value)
    if (!hasFormer || !bringsOther(records, choice)) return []
    return Object.keys({ ...fill, ...bring }).flatMap((text) => head.findFormField(text) ?? [])
  })
}

/** What a bill says of itself was agreed for the goods that it has: more of them for the same people change none of it. */
export function findAgreed(bill: Bill, records: ImportNode): FormField[] {
  const { head, model } = bill
  if (!head || records.table !== bill || !hasGoods(bill)) return []
  if (tellOtherOwners(bill, records, { replacesHead: true }).length) return []
  const { rules = {} } = model.module.head ?? {}
  const filled = new Set(records.mappings.map(({ target }) => target))
  // The rate of no currency was agreed with nobody.
  for (const rate of findRates(bill, records, { areBrought: true })) filled.delete(rate)
  // The contact stays: an address that he lacks is not that of the other one.
  const ofContact = findTextsOfFormer(bill, records)
  return head.fields.filter((field) => {
    const { dataKey } = field.definition
    const isSaid = !!readCaption(field, field.value) || ofContact.includes(field)
    return filled.has(dataKey) && !rules[dataKey]?.joins && isSaid
  })
}
