import { toRaw } from 'vue'
import type { FormulaInput } from './bill-scope'
import { Changes, type FieldRows } from './changes'
import type { FormulaField, FormulaRow } from './page'
import type { FormulaParameter } from './table-cursor'

export interface DependentField {
  /** The field that a formula fills. */
  target: FormulaParameter
  inputs: readonly FormulaInput[]
  /** Whether there is a division in it. */
  divides: boolean
}

/** What a calculation leaves as it is. */
export interface FixedFields {
  /** Those that the user, an import or a rule of the page has just given their values. */
  entered: Set<FormulaField>
  /** Those of circles that a result came from: it would be wrong if they changed. */
  sources: FieldRows
}

interface Member<Formula> {
  formula: Formula
  calculated: Set<FormulaRow>
  /** The rows in which it has to be calculated now. */
  waiting: Set<FormulaRow>
}

/**
 * Leads through formulas that read each other, such as an amount from a price and that price from the amount.
 * In each row only one side can follow. A formula comes when nothing that it reads is still to change; where all
 * wait for each other, the one comes first that takes least away from the user, and of his own entries the oldest.
 */
export function* walkCircle<Formula extends DependentField>(
  formulas: readonly Formula[],
  changes: Changes,
  fixed: FixedFields,
  /** Counts the entries of the user; 0 for a field that he has not filled. */
  entryOf: (field: FormulaField) => number,
): Generator<[Formula, ReadonlySet<FormulaRow>]> {
  const members = sortAsFollowers(formulas).map((formula): Member<Formula> => ({
    formula,
    calculated: new Set(),
    waiting: new Set(),
  }))
  const harmOf = ({ target, inputs }: Formula, row: FormulaRow): Harm => {
    const field = findFilledField(row, target)
    const entry = field ? entryOf(field) : 0
    const readsBlank = inputs.some(
      ({ parameter, counted }) =>
        !counted &&
        parameter.cursor === target.cursor &&
        members.some(({ formula }) => formula.target === parameter) &&
        !findFilledField(row, parameter),
    )
    return { degree: (entry ? 2 : 0) + (readsBlank ? 1 : 0), entry }
  }

  for (;;) {
    for (const member of members) member.waiting = findWaitingRows(member, changes, fixed)
    const next = findFree(members, fixed) ?? findLeastHarmful(members, harmOf)
    if (!next) return
    const [{ formula, calculated }, rows] = next
    for (const row of rows) calculated.add(row)
    yield [formula, rows]
  }
}

/** The rows in which a formula has to follow what has changed. */
export function findAffectedRows({ target, inputs }: DependentField, changes: Changes) {
  const affected = new Set(changes.retried.get(target))
  for (const { parameter, counted } of inputs) {
    const { cursor } = parameter
    const changed = changes.values.get(parameter)
    const isResized = counted && changes.isResized(cursor)
    if (!isResized && !changed.size) continue
    const rows = isResized
      ? target.cursor.rows
      : target.cursor.rowsAffectedBy(cursor, changed, { counted })
    for (const row of rows) affected.add(row)
  }
  return affected
}

/** Remembers what the results in these rows came from. */
export function fixSources(
  { target, inputs }: DependentField,
  rows: ReadonlySet<FormulaRow>,
  { sources }: FixedFields,
) {
  for (const { parameter, counted } of inputs) {
    const { cursor } = parameter
    const isWholeColumn = counted && cursor === target.cursor
    sources.add(parameter, cursor.rowsAffectedBy(target.cursor, rows, { counted: isWholeColumn }))
  }
}

function findWaitingRows<Formula extends DependentField>(
  { formula, calculated }: Member<Formula>,
  changes: Changes,
  { entered, sources }: FixedFields,
) {
  const { target } = formula
  const used = sources.get(target)
  const rows = [...findAffectedRows(formula, changes)].filter((row) => {
    if (calculated.has(row) || used.has(row)) return false
    const field = row.findFormField(target.fieldName)
    return !field || !entered.has(toRaw(field))
  })
  return new Set(rows)
}

function findFree<Formula extends DependentField>(
  members: readonly Member<Formula>[],
  fixed: FixedFields,
) {
  for (const member of members) {
    if (!member.waiting.size) continue
    const others = members.filter((other) => other !== member)
    const blocked = findAffectedRows(member.formula, findComingChanges(others, fixed))
    const free = [...member.waiting].filter((row) => !blocked.has(row))
    if (free.length) return [member, new Set(free)] as const
  }
  return undefined
}

/** What the waiting formulas will change, and what these changes lead to. */
function findComingChanges<Formula extends DependentField>(
  members: readonly Member<Formula>[],
  fixed: FixedFields,
) {
  const coming = new Changes()
  for (const { formula, waiting } of members) coming.values.add(formula.target, waiting)
  // With each round a change gets at least one formula further.
  for (const _ of members) {
    for (const member of members) {
      coming.values.add(member.formula.target, findWaitingRows(member, coming, fixed))
    }
  }
  return coming
}

/** What a formula would take away. */
interface Harm {
  degree: number
  /** The entry that would be lost. */
  entry: number
}

function findLeastHarmful<Formula>(
  members: readonly Member<Formula>[],
  harmOf: (formula: Formula, row: FormulaRow) => Harm,
) {
  for (const degree of [0, 1, 2, 3]) {
    for (const member of members) {
      const rows = [...member.waiting].filter((row) => {
        const harm = harmOf(member.formula, row)
        const isNoOlder = ({ formula, waiting }: Member<Formula>) => {
          const other = waiting.has(row) ? harmOf(formula, row) : harm
          return other.degree !== degree || other.entry >= harm.entry
        }
        return harm.degree === degree && members.every(isNoOlder)
      })
      if (rows.length) return [member, new Set(rows)] as const
    }
  }
  return undefined
}

/** 0 is as good as nothing here: a price of 0 would make every amount 0. */
function findFilledField(row: FormulaRow, { fieldName }: FormulaParameter) {
  const field = row.findFormField(fieldName)
  return field?.value ? toRaw(field) : undefined
}

/**
 * Who follows first where the user has said nothing else. Of amounts it is the product, for a quotient such as a price only
 * leads back, and then the one that is rounded more. Whole numbers, such as those of cartons, stand where the company has
 * put them: only it knows whether a larger carton means more goods or fewer cartons.
 */
function sortAsFollowers<Formula extends DependentField>(formulas: readonly Formula[]) {
  const amounts = formulas
    .filter(isOfAmount)
    .toSorted((a, b) => Number(a.divides) - Number(b.divides) || decimalsOf(a) - decimalsOf(b))
  return formulas.map((formula) => (isOfAmount(formula) && amounts.shift()) || formula)
}

const isOfAmount = ({ target }: DependentField) => target.definition?.fieldType === 'ftFloat'

/** Where a form names none, it is money like most. */
const decimalsOf = ({ target }: DependentField) => target.definition?.precision || 2
