// What the user should know before goods come in beside those that a bill has already.
import { textOf, type JsonMap } from '@/core/json'
import { translateKey } from '@/core/translations'
import { convertFieldValue } from '@/forms/fields/convert'
import type { FormField } from '@/forms/record/form-field'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { isCurrency } from '@/formulas/field-values'
import type { Bill } from '../model/bill'
import { BillBlock } from '../model/bill-block'
import { currenciesOf } from '../rules/goods-prices'
import { findEntriesSince, wasFilledByImport } from './brought-along'
import { findCard, findGoods, findOrigin, guidsIn, type ImportNode } from './source-rows'

/**
 * Where the records are for somebody else than the bill, or in another currency: both sides in words. `replacesHead`: the
 * first of them fills the bill, which the others have to fit. Where goods are there already, the user has to know that.
 */
export function tellOtherOwners(
  bill: Bill,
  records: ImportNode,
  { replacesHead = false } = {},
): string[] {
  const { head, model } = bill
  const party = head?.findFormField(model.module.fields.party ?? 'custname')
  return [party, findCurrency(head)].flatMap((field) => {
    if (!field || field.row.isSecret(field.definition.dataKey)) return []
    const { former, own, others } = compareOwners(field, records, replacesHead)
    return [
      ...(former && hasGoods(bill) ? [tellReplaced(field, former, own)] : []),
      ...(others.length ? [tellBoth(field, own, others.join(', '))] : []),
    ]
  })
}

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

/** A rate that the user has written himself holds as long as the goods are in the same currency. */
export function findOwnRates(bill: Bill, records: ImportNode): FormField[] {
  const { head } = bill
  const [first] = records.rows
  if (!head || !first || records.table !== bill) return []
  const own = findEntriesSince(head)
  return currenciesOf(bill).flatMap(({ name, rates }) => {
    const currency = head.findFormField(name)
    const brought = currency && readCaption(currency, sourceValue(records, first, currency))
    const isSame = !brought || brought === readCaption(currency, currency.value)
    return isSame ? own.filter(({ definition }) => rates.includes(definition.dataKey)) : []
  })
}

/** What the user has written of a contact, such as his address, is not that of the one who comes in his place. */
export function findTextsOfFormer(bill: Bill, records: ImportNode): FormField[] {
  const { head, model } = bill
  const [first] = records.rows
  if (!head || !first || records.table !== bill) return []
  return Object.entries(model.module.head?.rules ?? {}).flatMap(([name, { fill, bring }]) => {
    const choice = head.findFormField(name)
    const former = choice && readCaption(choice, choice.value)
    const brought = choice && readCaption(choice, sourceValue(records, first, choice))
    if (!former || !brought || former === brought) return []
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
  return head.fields.filter((field) => {
    const { dataKey } = field.definition
    return filled.has(dataKey) && !rules[dataKey]?.joins && !!readCaption(field, field.value)
  })
}

const hasGoods = ({ blocks }: Bill) =>
  blocks.some(({ kind, table }) => kind.goods && table.rows.size > 0)

/** What was taken out of a stored bill is still no other's: the server offers it again once that is saved. */
export const lacksStoredGoods = ({ blocks }: Bill) =>
  blocks.some(({ kind, table }) => kind.goods && [...table.removedRows.keys()].some((id) => id > 0))

const findCurrency = (head: RecordRowModel | undefined) =>
  head?.fields.find(({ definition }) => isCurrency(definition))

function sourceValue({ mappings }: ImportNode, row: JsonMap, { definition }: FormField) {
  const mapping = mappings.find(({ target }) => target === definition.dataKey)
  return mapping?.fixed ?? row[mapping?.source ?? '']
}

/**
 * What the records have in a field, as far as that is known and something else than the bill will have there. `former`: what
 * it has now, if the first of them replaces that.
 */
function compareOwners(field: FormField, records: ImportNode, replacesHead: boolean) {
  const { rows } = records
  const [first = {}] = rows
  const valueNow = (one: FormField) => readCaption(one, one.value)
  const valueIn = (row: JsonMap) => (one: FormField) =>
    readCaption(one, sourceValue(records, row, one))
  const own = replacesHead || !valueNow(field) ? valueIn(first) : valueNow
  const isOther = (valueOf: (one: FormField) => string) => {
    // A name can have been changed since: then the key is still the same.
    const pairs = [field, ...field.keyFields]
      .map((one) => [own(one), valueOf(one)])
      .filter((pair) => pair.every(Boolean))
    return pairs.length > 0 && pairs.every(([mine, other]) => mine !== other)
  }
  const others = new Set(rows.map(valueIn).flatMap((one) => (isOther(one) ? one(field) : [])))
  const former = isOther(valueNow) ? valueNow(field) : undefined
  return { former, own: own(field), others: [...others] }
}

function readCaption({ dictionary }: FormField, value: unknown) {
  const text = textOf(value).trim()
  return ['0', '-1'].includes(text) ? '' : (dictionary?.captionsOf(text) ?? text)
}

/** Goods that come without a discount or the like of their own take none from those that are there. */
export function withoutEmptyAmounts(node: ImportNode, bill: Bill): ImportNode {
  if (!hasGoods(bill)) return node
  const below = node.below.map((part) => {
    const [source = {}] = part.rows
    const card = findCard(part)
    const isEmpty = ({ source: name, target, fixed }: ImportNode['mappings'][number]) => {
      const field = card?.findFormField(target)
      return (
        field?.fieldType === 'ftFloat' && !isRate(target) && !numberIn(field, fixed ?? source[name])
      )
    }
    return { ...part, mappings: part.mappings.filter((mapping) => !isEmpty(mapping)) }
  })
  return { ...node, below }
}

const isRate = (name: string) => name.endsWith('rate')

const numberIn = ({ definition }: FormField, value: unknown) =>
  Number(convertFieldValue(definition, value)) || 0

/** Amounts and rates of which a bill has one, such as a discount, that those of the records would replace. */
export function tellReplacedAmounts({ below }: ImportNode, bill: Bill): string[] {
  return below.flatMap((part) => {
    const { mappings, rows } = part
    const [source] = rows
    const card = findCard(part)
    if (!source || !card || sumsUpGoods(part)) return []
    // Those of goods that were cleared are nobody's any more.
    if (!hasGoods(bill) && wasFilledByImport(card)) return []
    return mappings.flatMap(({ source: name, target, fixed }) => {
      const field = card.findFormField(target)
      if (field?.fieldType !== 'ftFloat' || !field.is_visible) return []
      const former = numberIn(field, field.value)
      const next = numberIn(field, fixed ?? source[name])
      // An amount comes for its own goods, but a rate would hold for those that are there, too.
      const isAgreed = former
        ? !followsFromRate(field) && !isDefault(field, card)
        : isRate(target) && hasGoods(bill)
      return isAgreed && next !== former ? [tellReplaced(field, `${former}`, `${next}`)] : []
    })
  })
}

/** Such sums take up the goods that come. */
const sumsUpGoods = ({ table }: ImportNode) =>
  table instanceof BillBlock && !!table.kind.rows?.follow

/** What the form proposes for each new bill was agreed with nobody. */
const isDefault = ({ assigned }: FormField, { isNew, isCopy }: RecordRowModel) =>
  isNew && !isCopy && !assigned

/** An amount that was worked out will be so again. In a stored record only the rate beside it tells. */
function followsFromRate({ row, definition, assigned, isWorkedOut }: FormField) {
  const rate = definition.dataKey.replace(/amt$/, 'rate')
  const isStored = !assigned && rate !== definition.dataKey
  return isWorkedOut || (isStored && Number(row.data[rate]) > 0)
}

const tellBoth = ({ label }: FormField, own: string, other: string) =>
  translateKey('common.import_differs', label, own, other)

const tellReplaced = ({ label }: FormField, former: string, next: string) =>
  translateKey('common.import_replaces', label, former, next)

/** The rows that have come from the same ones before. */
export function tellRepeatedGoods(node: ImportNode): string[] {
  const goods = findGoods(node)
  const origin = goods && findOrigin(goods)
  // A table that takes nothing twice refuses it by itself.
  if (!origin || goods.mappings.some(({ exists_check }) => exists_check)) return []
  const known = guidsIn(goods.table.recordsOf(), origin)
  const count = goods.rows.filter(({ recguid }) => known.has(textOf(recguid))).length
  return count ? [translateKey('common.import_repeats', count)] : []
}
