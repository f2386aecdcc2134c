// What the user should know before goods come in beside those that a bill has already.
import { textOf, type JsonMap } from '@/core/json'
import { translateKey } from '@/core/translations'
import type { FormField } from '@/forms/record/form-field'
import { showConfirmDialog } from '@/ui/dialogs'
import { askMeanwhile } from '@/ui/overlay/run-operation'
import type { Bill } from '../model/bill'
import { tellReplacedAmounts } from './brought-amounts'
import { findCurrency, readCaption, sourceValue, tellReplaced } from './compared-values'
import {
  fillsHead,
  findGoods,
  findOrigin,
  guidsIn,
  hasGoods,
  type ImportNode,
  type ImportRequest,
} from './source-rows'

export class MixedGoods {
  /** Records whose goods the user has let in although they are for somebody else. */
  private readonly admitted = new Set<string>()

  /** Asks before goods come in that don't fit those in the bill. `heads`: the records that they belong to. */
  async confirm(
    bill: Bill,
    node: ImportNode,
    heads: ImportNode | undefined,
    { detail, source, isFromBills }: ImportRequest,
  ) {
    if (!findGoods(node)) return true
    const records = `${detail.import_kind} ${source.ids.join()}`
    // Goods alone would count in the currency that the bill has already.
    const replacesHead = fillsHead(node, bill)
    const isKnown = this.admitted.has(records)
    const others = heads && !isKnown ? tellOtherOwners(bill, heads, { replacesHead }) : []
    const details = [
      ...others,
      ...tellReplacedAmounts(node, bill),
      ...(isFromBills ? tellRepeatedGoods(node) : []),
    ]
    if (!details.length) return true
    const question = translateKey('common.import_confirm')
    const answer = await askMeanwhile(() => showConfirmDialog(question, { details }))
    if (answer === 'yes' && others.length) this.admitted.add(records)
    return answer === 'yes'
  }
}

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

const tellBoth = ({ label }: FormField, own: string, other: string) =>
  translateKey('common.import_differs', label, own, other)

/** The rows that have come from the same ones before. */
function tellRepeatedGoods(node: ImportNode): string[] {
  const goods = findGoods(node)
  const origin = goods && findOrigin(goods)
  // A table that takes nothing twice refuses it by itself.
  if (!origin || goods.mappings.some(({ exists_check }) => exists_check)) return []
  const known = guidsIn(goods.table.recordsOf(), origin)
  const count = goods.rows.filter(({ recguid }) => known.has(textOf(recguid))).length
  return count ? [translateKey('common.import_repeats', count)] : []
}
