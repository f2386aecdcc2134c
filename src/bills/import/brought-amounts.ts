// Amounts and rates of which a bill has one, such as a discount, when more goods come with theirs.
import type { JsonMap } from '@/core/json'
import { translateKey } from '@/core/translations'
import { convertFieldValue } from '@/forms/fields/convert'
import type { FormField } from '@/forms/record/form-field'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import type { Bill } from '../model/bill'
import { BillBlock } from '../model/bill-block'
import type { AgreedSums } from './agreed-sums'
import type { ImportFieldMapping } from './definitions'
import { findEntries } from './kept-values'
import { bringsOther, findCurrency, hasGoods, tellReplaced } from './mixed-goods'
import { findCard, keyOfRecord, type ImportNode } from './source-rows'

/** An amount or a rate that is there, and what comes for it. */
interface Amount {
  name: string
  field: FormField
  former: number
  /** Missing: nothing comes. */
  next: number | undefined
  /** Whether it was agreed as a sum, and stays one with what comes; missing: nobody agrees on it. */
  wasSum: boolean | undefined
  isSum: boolean | undefined
}

/** What the first of the records has, under the names of the fields here. */
const valuesOf = ({ mappings, rows: [source = {}] }: ImportNode): JsonMap =>
  Object.fromEntries(
    mappings.map(({ source: name, target, fixed }) => [target, fixed ?? source[name]]),
  )

function amountsOf(part: ImportNode): Amount[] {
  const { table, rows } = part
  const card = findCard(part)
  if (!card || !rows.length || !(table instanceof BillBlock)) return []
  const brought = valuesOf(part)
  const after = { ...card.data, ...brought }
  const fields = card.fields.filter(({ fieldType }) => fieldType === 'ftFloat')
  return fields.map((field) => {
    const name = field.definition.dataKey
    const isAgreedSum = table.kind.rows?.rules?.[name]?.isAgreedSum
    return {
      name,
      field,
      former: numberIn(field, field.value),
      next: name in brought ? numberIn(field, brought[name]) : undefined,
      wasSum: isAgreedSum?.(card.data),
      isSum: isAgreedSum?.(after),
    }
  })
}

const numberIn = ({ definition }: FormField, value: unknown) =>
  Number(convertFieldValue(definition, value)) || 0

const isRate = (name: string) => name.endsWith('rate')
const rateBeside = ({ name }: Amount) => name.replace(/amt$/, 'rate')

/** What the user has written himself stays, with all that follows from it: sums for more goods only come to it. */
export function withoutOwnCards(node: ImportNode, bill: Bill): ImportNode {
  const below = node.below.map((part) => {
    const card = findCard(part)
    if (!card || !findEntries(card).length) return part
    const sums = canAddSums(node, bill) ? amountsOf(part).filter(isSumOfBoth) : []
    const isAdded = (target: string) => sums.some(({ name }) => name === target)
    return { ...part, isOwn: true, mappings: part.mappings.filter((one) => isAdded(one.target)) }
  })
  return { ...node, below }
}

/** Goods that come without a discount or the like of their own take none from those that are there. */
export function withoutEmptyAmounts(node: ImportNode, bill: Bill): ImportNode {
  if (!hasGoods(bill)) return node
  const below = node.below.map((part) => {
    const amounts = amountsOf(part)
    const empty = amounts.filter(({ next }) => !next).map(({ name }) => name)
    // They would only say that such sums are to follow from rates, of which they have none either.
    const saysNothing =
      empty.length === amounts.length && amounts.some(({ wasSum, isSum }) => wasSum && !isSum)
    const isKept = (name: string) => isRate(name) || !(saysNothing || empty.includes(name))
    return { ...part, mappings: part.mappings.filter(({ target }) => isKept(target)) }
  })
  return { ...node, below }
}

/** What follows from a rate does so from the goods that come, and not from all that there are in the record. */
export function withoutResults(node: ImportNode): ImportNode {
  const below = node.below.map((part) => {
    const card = findCard(part)
    const rules = part.table instanceof BillBlock ? part.table.kind.rows?.rules : undefined
    const causes = Object.entries(rules ?? {}).filter(([, { isCalculation }]) => isCalculation)
    // Who may not see all that it is worked out from gets it as it is.
    if (!causes.every(([name]) => card?.findFormField(name))) return part
    const results = amountsOf(part).flatMap(({ name, isSum }) => (isSum === false ? name : []))
    return { ...part, mappings: part.mappings.filter(({ target }) => !results.includes(target)) }
  })
  return { ...node, below }
}

/** Sums that were agreed for the goods that come are added to those for the goods that are there. */
export function withAddedSums(node: ImportNode, bill: Bill, sums: AgreedSums): ImportNode {
  const record = keyOfRecord(node)
  const canAdd = canAddSums(node, bill)
  const below = node.below.map((part) => {
    const { table, mappings } = part
    if (!(table instanceof BillBlock)) return part
    const added = new Map<string, string>()
    for (const amount of amountsOf(part)) {
      const { name, field, next, isSum } = amount
      if (!isSum || next === undefined) continue
      if (canAdd && isSumOfBoth(amount)) added.set(name, `${sums.add(table, field, record, next)}`)
      else sums.replace(table, field, record, next)
    }
    const fixedFor = ({ target, fixed }: ImportFieldMapping) => added.get(target) ?? fixed
    return { ...part, mappings: mappings.map((one) => ({ ...one, fixed: fixedFor(one) })) }
  })
  return { ...node, below }
}

function canAddSums(node: ImportNode, bill: Bill) {
  const currency = findCurrency(bill.head)
  return hasGoods(bill) && !(currency && bringsOther(node, currency))
}

const isSumOfBoth = ({ wasSum, isSum }: Amount) => !!wasSum && !!isSum

/** What those of the records would replace. */
export function tellReplacedAmounts(node: ImportNode, bill: Bill): string[] {
  const isAdded = canAddSums(node, bill) ? isSumOfBoth : () => false
  return node.below.flatMap((part) => {
    const card = findCard(part)
    if (!card || sumsUpGoods(part)) return []
    const amounts = amountsOf(part)
    // Nothing follows from the rate beside a sum.
    const sums = amounts.filter((one) => one.former && isSumOfBoth(one))
    const idle = new Set(sums.map(rateBeside).filter(isRate))
    const replaced = amounts.flatMap((amount) => {
      const { name, field, former, next = former, wasSum, isSum } = amount
      // What follows from a rate is only known with all goods.
      if (!field.is_visible || idle.has(name) || isAdded(amount) || isSum === false) return []
      // An amount comes for its own goods, but a rate would hold for those that are there, too.
      const isAgreed = former
        ? !field.isWorkedOut && wasSum !== false && !isUnsaid(field, card, bill)
        : isRate(name) && hasGoods(bill)
      return isAgreed && next !== former ? [tellReplaced(field, `${former}`, `${next}`)] : []
    })
    const changesWay = amounts.some(({ former, wasSum, isSum }) => former && wasSum !== isSum)
    return changesWay ? [...tellChoices(part, card, bill), ...replaced] : replaced
  })
}

/** How the amounts are counted from now on, such as by rates in place of sums. */
function tellChoices(part: ImportNode, card: RecordRowModel, bill: Bill) {
  const choices = part.table instanceof BillBlock ? part.table.kind.choices : undefined
  const brought = valuesOf(part)
  return Object.entries(choices ?? {}).flatMap(([name, captions]) => {
    const field = card.findFormField(name)
    if (!field?.is_visible || isUnsaid(field, card, bill) || !(name in brought)) return []
    const [former, next] = [field.value, brought[name]].map((one) => captions[Number(one)])
    const isNew = former && next && former !== next
    return isNew ? [tellReplaced(field, translateKey(former), translateKey(next))] : []
  })
}

/** Such sums take up the goods that come. */
const sumsUpGoods = ({ table }: ImportNode) =>
  table instanceof BillBlock && !!table.kind.rows?.follow

/** What the form proposes for each new bill was agreed with nobody, nor was what goods that have gone have left. */
const isUnsaid = (
  { assigned, isChangedByUser }: FormField,
  { isNew, isCopy }: RecordRowModel,
  bill: Bill,
) => isNew && !isCopy && (!assigned || (!isChangedByUser && !hasGoods(bill)))
