// What the user should know before goods come in beside those that a bill has already.
import { textOf, type JsonMap } from '@/core/json'
import { translateKey } from '@/core/translations'
import type { FormField } from '@/forms/record/form-field'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { isCurrency } from '@/formulas/field-values'
import type { Bill } from '../model/bill'
import { findGoods, findOrigin, guidsIn, type ImportNode } from './source-rows'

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

export const hasGoods = ({ blocks }: Bill) =>
  blocks.some(({ kind, table }) => kind.goods && table.rows.size > 0)

/** What was taken out of a stored bill is still no other's: the server offers it again once that is saved. */
export const lacksStoredGoods = ({ blocks }: Bill) =>
  blocks.some(({ kind, table }) => kind.goods && [...table.removedRows.keys()].some((id) => id > 0))

export const findCurrency = (head: RecordRowModel | undefined) =>
  head?.fields.find(({ definition }) => isCurrency(definition))

/** Whether the first of the records has something else in a field than the bill. */
export function bringsOther(records: ImportNode, field: FormField) {
  const [first = {}] = records.rows
  const brought = readCaption(field, sourceValue(records, first, field))
  return !!brought && brought !== readCaption(field, field.value)
}

export function sourceValue({ mappings }: ImportNode, row: JsonMap, { definition }: FormField) {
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

export function readCaption({ dictionary }: FormField, value: unknown) {
  const text = textOf(value).trim()
  return ['0', '-1'].includes(text) ? '' : (dictionary?.captionsOf(text) ?? text)
}

const tellBoth = ({ label }: FormField, own: string, other: string) =>
  translateKey('common.import_differs', label, own, other)

export const tellReplaced = ({ label }: FormField, former: string, next: string) =>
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
