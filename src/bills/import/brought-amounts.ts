// Amounts and rates of which a bill has one, such as a discount, when more goods come with theirs.
import type { JsonMap } from '@/core/json'
import { translateKey } from '@/core/translations'
import { convertFieldValue } from '@/forms/fields/convert'
import type { FormField } from '@/forms/record/form-field'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import type { Bill } from '../model/bill'
import { BillBlock } from '../model/bill-block'
import type { AgreedSums } from './agreed-sums'
import { bringsOther, findCurrency, tellReplaced } from './compared-values'
import { findEntries } from './kept-values'
import { findCard, hasGoods, isFormer, keyOfRecord, type ImportNode } from './source-rows'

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

const changeParts = (node: ImportNode, change: (part: ImportNode) => ImportNode): ImportNode => ({
  ...node,
  below: node.below.map(change),
})

const withoutFields = (part: ImportNode, isLeftOut: (name: string) => boolean): ImportNode => ({
  ...part,
  mappings: part.mappings.filter(({ target }) => !isLeftOut(target)),
})

/** Leaves out what would take the place of amounts that hold on. `isFilled`: the bill holds already what it says of itself. */
export function fitAmounts(node: ImportNode, bill: Bill, { isFilled }: { isFilled: boolean }) {
  const canAdd = canAddSums(node, bill)
  return changeParts(node, (part) => {
    const fitting = isFilled ? withoutEntries(part, canAdd) : part
    return hasGoods(bill) ? withoutEmptyAmounts(fitting) : fitting
  })
}

/** What the user has written himself stays: sums for more goods only come to it. */
function withoutEntries(part: ImportNode, canAdd: boolean) {
  const entries = findEntries(findCard(part)).flatMap((field) => [field, ...field.keyFields])
  if (!entries.length) return part
  const amounts = amountsOf(part)
  // Other parts belong together, such as the totals of all goods.
  if (amounts.every(({ isSum }) => isSum === undefined)) return withoutFields(part, () => true)
  const added = canAdd ? amounts.filter(isSumOfBoth).map(({ name }) => name) : []
  const names = entries.map(({ definition }) => definition.dataKey)
  const own = names.filter((name) => !added.includes(name))
  const others = withoutFields(part, (name) => own.includes(name))
  // Whether a discount that he has typed would no longer count is a question for him.
  const isOverruled = amountsOf(others).some(
    (one) =>
      one.wasSum !== one.isSum && [one.name, rateBeside(one)].some((name) => own.includes(name)),
  )
  return isOverruled ? part : others
}

/** Goods that come without a discount or the like of their own take none from those that are there. */
function withoutEmptyAmounts(part: ImportNode) {
  const amounts = amountsOf(part)
  const empty = amounts.filter(({ next }) => !next).map(({ name }) => name)
  // They would only say that such sums are to follow from rates, of which they have none either.
  const saysNothing =
    empty.length === amounts.length && amounts.some(({ wasSum, isSum }) => wasSum && !isSum)
  return withoutFields(part, (name) => !isRate(name) && (saysNothing || empty.includes(name)))
}

/**
 * What the amounts will be: sums that were agreed for goods add up, and what follows from rates does so from all goods.
 * `notes` take up what only the user can check.
 */
export function countAmounts(node: ImportNode, bill: Bill, sums: AgreedSums, notes: string[]) {
  const record = keyOfRecord(node)
  const canAdd = canAddSums(node, bill)
  return changeParts(node, (part) =>
    withAddedSums(withoutResults(part), { record, canAdd, sums, notes }),
  )
}

function withoutResults(part: ImportNode) {
  const card = findCard(part)
  const rules = part.table instanceof BillBlock ? part.table.kind.rows?.rules : undefined
  const causes = Object.entries(rules ?? {}).filter(([, { isCalculation }]) => isCalculation)
  // Who may not see all that it is worked out from gets it as it is.
  if (!causes.every(([name]) => card?.findFormField(name))) return part
  const results = amountsOf(part).filter(({ isSum }) => isSum === false)
  return withoutFields(part, (name) => results.some((one) => one.name === name))
}

interface AddingUp {
  record: string
  canAdd: boolean
  sums: AgreedSums
  notes: string[]
}

function withAddedSums(part: ImportNode, { record, canAdd, sums, notes }: AddingUp): ImportNode {
  const { table, mappings } = part
  const card = findCard(part)
  if (!card || !(table instanceof BillBlock)) return part
  // If these goods were there before, its sums can hold theirs already.
  const isUnsure = table.isShownInEdit && isFormer(card, table.bill)
  const added = new Map<string, string>()
  for (const amount of amountsOf(part)) {
    const { name, field, former, next, isSum } = amount
    if (!isSum || next === undefined) continue
    if (!canAdd || !isSumOfBoth(amount)) {
      sums.replace(table, field, record, next)
      continue
    }
    const sum = sums.add(table, field, record, next)
    added.set(name, `${sum}`)
    const mayRepeat = isUnsure && field.is_visible && Number(field.loadedValue) && sum !== former
    if (mayRepeat) notes.push(tellReplaced(field, `${former}`, `${sum}`))
  }
  return {
    ...part,
    mappings: mappings.map((one) => ({ ...one, fixed: added.get(one.target) ?? one.fixed })),
  }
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
    const changesWay = amounts.some(
      ({ field, former, wasSum, isSum }) =>
        former && wasSum !== isSum && !isUnsaid(field, card, bill),
    )
    return changesWay ? [...tellChoices(part, card), ...replaced] : replaced
  })
}

/** How the amounts are counted from now on, such as by rates in place of sums. */
function tellChoices(part: ImportNode, card: RecordRowModel) {
  const choices = part.table instanceof BillBlock ? part.table.kind.choices : undefined
  const brought = valuesOf(part)
  return Object.entries(choices ?? {}).flatMap(([name, captions]) => {
    const field = card.findFormField(name)
    if (!field?.is_visible || !(name in brought)) return []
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
