/**
 * Amounts and rates of which a bill has one, such as a discount, when goods come with theirs:
 *
 * - Sums for goods of their own add up, in one currency.
 * - What the user has typed stays, and a rate of his is for all goods. If a sum would no longer count, or would keep from
 *   counting what comes, he is asked.
 * - What was agreed for goods that are there stays where the others bring nothing. Else he is asked.
 * - What was agreed for goods that have gone gives way.
 */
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
  /** Both sums are for goods of their own. */
  isAdded: boolean
}

/** What the first of the records has, under the names of the fields here. */
const valuesOf = ({ mappings, rows: [source = {}] }: ImportNode): JsonMap =>
  Object.fromEntries(
    mappings.map(({ source: name, target, fixed }) => [target, fixed ?? source[name]]),
  )

/** Those of a part. `node`: all that comes. */
function amountsOf(part: ImportNode, node: ImportNode): Amount[] {
  const { table, rows } = part
  const card = findCard(part)
  if (!card || !rows.length || !(table instanceof BillBlock)) return []
  const { bill, kind } = table
  const brought = valuesOf(part)
  const after = { ...card.data, ...brought }
  const currency = findCurrency(bill.head)
  const canAdd = hasGoods(bill) && !(currency && bringsOther(node, currency))
  const fields = card.fields.filter(({ fieldType }) => fieldType === 'ftFloat')
  return fields.map((field) => {
    const name = field.definition.dataKey
    const isAgreedSum = kind.rows?.rules?.[name]?.isAgreedSum
    const [wasSum, isSum] = [isAgreedSum?.(card.data), isAgreedSum?.(after)]
    return {
      name,
      field,
      former: numberIn(field, field.value),
      next: name in brought ? numberIn(field, brought[name]) : undefined,
      wasSum,
      isSum,
      isAdded: canAdd && !!wasSum && !!isSum,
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
export const fitAmounts = (node: ImportNode, bill: Bill, { isFilled }: { isFilled: boolean }) =>
  changeParts(node, (part) => {
    const entries = isFilled ? findEntries(findCard(part)) : []
    if (!entries.length && !hasGoods(bill)) return part
    const amounts = amountsOf(part, node)
    const isAgreed = amounts.some(({ isSum }) => isSum !== undefined)
    // Other parts belong together, such as the totals of all goods.
    if (entries.length && !isAgreed) return withoutFields(part, () => true)
    const empty = amounts.filter(({ next }) => !next).map(({ name }) => name)
    // Who brings no amounts doesn't say either how they are counted.
    const saysNothing = isAgreed && empty.length === amounts.length
    const terms = saysNothing ? withoutFields(part, (name) => !empty.includes(name)) : part
    const typed = entries.flatMap((field) => [field, ...field.keyFields])
    const own = typed
      .map(({ definition }) => definition.dataKey)
      .filter((name) => !givesWay(name, terms, node))
    const isLeft = (name: string) => hasGoods(bill) && !isRate(name) && empty.includes(name)
    return withoutFields(terms, (name) => own.includes(name) || isLeft(name))
  })

/** Whether what the user has typed would not count with what comes, or that not with it, or both are added up. */
function givesWay(name: string, part: ImportNode, node: ImportNode) {
  const rest = withoutFields(part, (one) => one === name)
  const ways = amountsOf(rest, node).map(({ isSum }) => isSum)
  return amountsOf(part, node).some((one, index) => {
    const isOverruled = one.wasSum !== one.isSum && [one.name, rateBeside(one)].includes(name)
    return isOverruled || one.isSum !== ways[index] || (one.isAdded && one.name === name)
  })
}

/** What the amounts will be. What follows from rates does so from all goods. `notes` take up what only the user can check. */
export function countAmounts(node: ImportNode, bill: Bill, sums: AgreedSums, notes: string[]) {
  const record = keyOfRecord(node)
  return changeParts(node, (part) => {
    const { table } = part
    const card = findCard(part)
    if (!card || !(table instanceof BillBlock)) return part
    // If these goods were there before, its sums can hold theirs already.
    const isUnsure = table.isShownInEdit && isFormer(card, bill)
    const added = new Map<string, string>()
    const amounts = amountsOf(part, node)
    for (const { name, field, former, next, isSum, isAdded } of amounts) {
      if (!isSum || next === undefined) continue
      if (!isAdded) {
        sums.replace(table, field, record, next)
        continue
      }
      const sum = sums.add(table, field, record, next)
      added.set(name, `${sum}`)
      const mayRepeat = isUnsure && field.is_visible && Number(field.loadedValue) && sum !== former
      if (mayRepeat) notes.push(tellReplaced(field, `${former}`, `${sum}`))
    }
    const results = seesCauses(table, card) ? amounts.filter(({ isSum }) => isSum === false) : []
    const { mappings } = withoutFields(part, (name) => results.some((one) => one.name === name))
    return {
      ...part,
      mappings: mappings.map((one) => ({ ...one, fixed: added.get(one.target) ?? one.fixed })),
    }
  })
}

/** Who may not see all that amounts are worked out from gets them as they are. */
const seesCauses = ({ kind }: BillBlock, card: RecordRowModel) =>
  Object.entries(kind.rows?.rules ?? {}).every(
    ([name, { isCalculation }]) => !isCalculation || card.findFormField(name),
  )

/** What those of the records would replace. */
export const tellReplacedAmounts = (node: ImportNode, bill: Bill): string[] =>
  node.below.flatMap((part) => {
    const card = findCard(part)
    if (!card || sumsUpGoods(part)) return []
    const amounts = amountsOf(part, node)
    // What the form proposes for each new bill was agreed with nobody, nor was what goods that have gone have left. Goods
    // can have a sum of 0, where others have brought the whole.
    const isSaid = ({ field: { assigned, isChangedByUser }, former, wasSum }: Amount) =>
      (!!former || (!!wasSum && hasGoods(bill))) &&
      (!card.isNew || card.isCopy || (assigned && (isChangedByUser || hasGoods(bill))))
    // Nothing follows from the rate beside a sum.
    const sums = amounts.filter(({ former, wasSum, isSum }) => former && wasSum && isSum)
    const idle = new Set(sums.map(rateBeside).filter(isRate))
    const replaced = amounts.flatMap((amount) => {
      const { name, field, former, next = former, wasSum, isSum, isAdded } = amount
      // What follows from a rate is only known with all goods.
      if (!field.is_visible || idle.has(name) || isAdded || isSum === false) return []
      // An amount comes for its own goods, but a rate would hold for those that are there, too.
      const isAgreed = former
        ? !field.isWorkedOut && wasSum !== false && isSaid(amount)
        : isRate(name) && hasGoods(bill)
      return isAgreed && next !== former ? [tellReplaced(field, `${former}`, `${next}`)] : []
    })
    const changesWay = amounts.some((one) => one.wasSum !== one.isSum && isSaid(one))
    return changesWay ? [...tellChoices(part, card), ...replaced] : replaced
  })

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
