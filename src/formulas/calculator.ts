import { toRaw } from 'vue'
import { debugLog, logMessage } from '@/core/log'
import { reasonOf, takeLeadingCharacters } from '@/core/text'
import { translateKey, withCaption } from '@/core/translations'
import { convertFieldValue, roundAmount } from '@/forms/fields/convert'
import type { FieldValue } from '@/forms/fields/types'
import { showErrorToast } from '@/ui/overlay'
import { BillScope, missingField, type Calculation } from './bill-scope'
import { FieldRows, type Changes } from './changes'
import {
  findAffectedRows,
  fixSources,
  walkCircle,
  type DependentField,
  type FixedFields,
} from './circle'
import type { FormulaDefinition } from './definitions'
import { ExchangeRateError } from './exchange-rates'
import { isCurrency, toStoredValue, type ReadChoice } from './field-values'
import { effort } from './language/effort'
import { compileExpression, type Evaluate } from './language/evaluate'
import { parseFormula } from './language/parser'
import {
  FormulaDesignError,
  FormulaDivisionByZeroError,
  type FormulaValue,
} from './language/values'
import { sortFormulas } from './order'
import { rowVariables, type FormulaBlock, type FormulaField, type FormulaRow } from './page'
import { TableCursor, type FormulaParameter } from './table-cursor'

interface Formula extends DependentField {
  targetReference: string
  evaluate: Evaluate
  /** Whether it asks what its own field holds. */
  readsItself: boolean
  /** Whether it only tells the place of a row, which no copy takes along. */
  numbersRows: boolean
  /** The formulas whose results it reads. */
  prerequisites: readonly Formula[]
}

/** How many steps of a formula take as long as to fill a field. */
const STEPS_PER_FIELD = 50
/** Steps after which a page that stands still wants to be explained. */
const LONG_WORK = 1_000_000

/** The formulas of one bill. Each is read once, and fills its field whenever one that it reads has changed. */
export class FormulaCalculator implements Calculation {
  readonly dictionaries = new Set<string>()
  readonly sharedResults = new Map<Evaluate, FormulaValue>()
  readonly readChoices = new Map<FormulaValue, ReadChoice>()
  /** The head and the tables below it. */
  readonly cursors: readonly TableCursor[]
  /** The field that a formula is just giving its value. */
  filledField: FormulaField | undefined
  /** What stays empty for want of an exchange rate. */
  private withoutRate = new FieldRows()
  /** In the order in which they run; those that read each other are together. */
  private groups: readonly Formula[][]
  /** When each field last got its value since the bill was loaded, counted in changes; 0 for that of a formula. */
  private entries = new Map<FormulaField, number>()
  private lastEntry = 0
  private work = 0
  private current: Formula | undefined
  private readonly failures = new Map<Formula, unknown>()
  private readonly shownFailures = new Set<Formula>()
  private readonly loggedFailures = new Set<string>()

  constructor(mainBlock: FormulaBlock, definitions: readonly FormulaDefinition[]) {
    this.cursors = cursorsOf(mainBlock)
    const formulas = definitions.flatMap((definition) => this.createFormula(definition) ?? [])
    buildFormulaDependencies(formulas)
    this.groups = sortFormulas(formulas)
  }

  /** Whether a formula may need exchange rates. */
  get readsCurrencies() {
    const inputs = this.groups.flat().flatMap((formula) => formula.inputs)
    return inputs.some(({ parameter: { definition } }) => definition && isCurrency(definition))
  }

  /** The fields that are still empty for want of an exchange rate. */
  takeFieldsWithoutRate(): FieldRows {
    const fields = new FieldRows()
    for (const [parameter, rows] of this.withoutRate) {
      const empty = [...rows].filter(
        (row) => row.findFormField(parameter.fieldName)?.value === undefined,
      )
      if (empty.length) fields.add(parameter, empty)
    }
    this.withoutRate = new FieldRows()
    return fields
  }

  isCalculated(field: FormulaField) {
    return this.entries.get(field) === 0
  }

  /** The formulas that fill a field. */
  formulasOf({ block, fieldName }: { block: FormulaBlock; fieldName: string }) {
    const target = this.findCursor(block)?.findParameter(fieldName)
    return this.groups.flat().filter((formula) => formula.target === target)
  }

  /** The field holds what a formula has found in another version of the record. */
  takeResult(field: FormulaField) {
    this.entries.set(field, 0)
  }

  /** Which fields have their values from whom. Answers a function that puts it back. */
  rememberEntries() {
    const entries = new Map(this.entries)
    return () => void (this.entries = new Map(entries))
  }

  findCursor(block: FormulaBlock) {
    return this.cursors.find((cursor) => toRaw(cursor.block) === toRaw(block))
  }

  getOrCreateFormulaParameter(reference: string): FormulaParameter {
    const cursor = this.findBlockForReference(reference)
    if (!cursor) throw missingField(reference)
    return cursor.getParameter(fieldNameOf(reference))
  }

  /** A formula that fails in many rows is told once, for a reason that the user can mend if there is one. */
  reportFailure(error: unknown) {
    const { current, failures } = this
    if (current && (!failures.has(current) || isBeyondUser(failures.get(current)))) {
      failures.set(current, error)
    }
  }

  /**
   * Fills the fields that depend on the changed ones, and those that depend on these; then what depends on
   * further changes, for rules of the page answer to what formulas fill. It does so in one go, but offers a pause
   * whenever that has taken long.
   */
  *applyChanges(takeChanges: () => Changes | undefined) {
    const fixed: FixedFields = { entered: new Set(), sources: new FieldRows() }
    this.work = 0
    for (let changes = takeChanges(); changes; changes = takeChanges()) {
      this.takeUp(changes, fixed)
      for (const group of this.groups) {
        for (const [formula, rows] of this.walkGroup(group, changes, fixed)) {
          const done = this.calculateFormula(formula, rows, changes, fixed)
          if (group.length > 1) fixSources(formula, done, fixed)
          if (this.work < LONG_WORK) continue
          this.work = 0
          yield
        }
      }
    }
    for (const [formula, error] of this.failures) this.tellFailure(formula, error)
    this.failures.clear()
  }

  private takeUp(changes: Changes, { entered }: FixedFields) {
    for (const cursor of this.cursors) cursor.refresh()
    for (const [{ cursor }, rows] of changes.values) {
      // One that is gone by now is meant by nobody.
      const row = [...rows].find((one) => cursor.rows.includes(one))
      if (row) cursor.moveTo(row)
    }
    for (const field of changes.keptFields) entered.add(field)
    this.lastEntry += 1
    for (const field of changes.enteredFields) {
      entered.add(field)
      this.entries.set(field, this.lastEntry)
    }
  }

  private *walkGroup(group: readonly Formula[], changes: Changes, fixed: FixedFields) {
    const [formula] = group
    if (formula && group.length === 1) {
      const rows = findAffectedRows(formula, changes)
      if (rows.size) yield [formula, rows] as const
      return
    }
    yield* walkCircle(group, changes, fixed, (field) => this.entries.get(field) ?? 0)
  }

  /** Nothing for a formula that is not for this page, or that nobody could calculate. */
  private createFormula(definition: FormulaDefinition): Formula | undefined {
    const { targetReference, text } = definition
    const target = this.findTarget(definition)
    const references = text.match(/\{[^{\]]*\]/g) ?? []
    if (!text || !target || !references.every((name) => this.findBlockForReference(name))) {
      return undefined
    }
    try {
      const scope = new BillScope(this, target.cursor)
      const evaluate = compileExpression(parseFormula(text), scope)
      const { inputs } = scope
      const readsItself = inputs.some(({ parameter, counted }) => parameter === target && !counted)
      const index = target.cursor.findParameter(rowVariables.index)
      const numbersRows = !!index && inputs.every(({ parameter }) => parameter === index)
      // A percentage is no quotient.
      const divides = /\/\s*[^\s\d]/.test(text)
      const reading = { inputs, divides, readsItself, numbersRows }
      return { targetReference, target, evaluate, ...reading, prerequisites: [] }
    } catch (error) {
      this.logFailure(targetReference, error)
      return undefined
    }
  }

  private findTarget({ targetReference, hasTable }: FormulaDefinition) {
    const fieldName = fieldNameOf(targetReference)
    if (hasTable) return this.findBlockForReference(targetReference)?.getParameter(fieldName)
    const target = this.cursors[0]?.getParameter(fieldName)
    return target?.definition && target
  }

  private findBlockForReference(reference: string) {
    const name = reference.toLowerCase()
    return this.cursors.find(({ block }) => {
      const key = block.blockReferenceKey.toLowerCase()
      return key && name.startsWith(key)
    })
  }

  /**
   * Fills the field of a formula in all rows or, if that takes too long, in none. Answers the rows in which the
   * formula holds now.
   */
  private calculateFormula(
    formula: Formula,
    rows: Iterable<FormulaRow>,
    { values }: Changes,
    { entered }: FixedFields,
  ) {
    const done = new Set<FormulaRow>()
    const results = new Map<FormulaRow, unknown>()
    this.sharedResults.clear()
    this.readChoices.clear()
    this.visitRows(formula, rows, (row, field) => {
      const isFixed = entered.has(toRaw(field)) && !formula.numbersRows
      if (isFixed || !knowsItsRows(formula)) return
      results.set(row, this.toStoredValue(field, this.evaluate(formula, row)))
    })
    if (effort.isExhausted) {
      this.groups = this.groups.map((group) => group.filter((other) => other !== formula))
      return done
    }
    const changed: FormulaRow[] = []
    this.visitRows(formula, results.keys(), (row, field) => {
      if (this.writeFormulaResult(formula, field, results.get(row))) changed.push(row)
      done.add(row)
    })
    if (changed.length) values.add(formula.target, changed)
    if (!this.failures.has(formula)) this.shownFailures.delete(formula)
    return done
  }

  /** An amount in another currency is worse than none. */
  private evaluate(formula: Formula, row: FormulaRow): FormulaValue {
    try {
      return formula.evaluate()
    } catch (error) {
      if (!(error instanceof ExchangeRateError)) throw error
      this.withoutRate.add(formula.target, [row])
      this.reportFailure(error)
      return null
    }
  }

  /** Right after the result: the next one may come from other choices. */
  private toStoredValue(field: FormulaField, result: FormulaValue) {
    return toStoredValue(toRaw(field), result, this.readChoices.get(result))
  }

  /** What fails in one row hurts no other. */
  private visitRows(
    formula: Formula,
    rows: Iterable<FormulaRow>,
    visit: (row: FormulaRow, field: FormulaField) => void,
  ) {
    const { cursor, fieldName } = formula.target
    this.current = formula
    effort.steps = 0
    cursor.visit(rows, (row) => {
      this.work += STEPS_PER_FIELD
      if (effort.isExhausted) return
      try {
        const field = row.findFormField(fieldName)
        if (!field) throw missingField(fieldName)
        visit(row, field)
      } catch (error) {
        this.reportFailure(error)
      }
    })
    this.work += effort.steps
  }

  /** Answers whether the field has a new value. One that is given its own again would count as edited. */
  private writeFormulaResult(formula: Formula, field: FormulaField, value: unknown): boolean {
    const raw = toRaw(field)
    const before = raw.value
    if (isSameValue(raw, value, before)) return false
    this.filledField = raw
    try {
      field.setFormFieldValue(value)
      this.entries.set(raw, 0)
      if (!formula.readsItself) return true
      // A formula may keep what it finds in its own field, but not count on from there with each change.
      const again = this.toStoredValue(raw, formula.evaluate())
      if (isSameValue(raw, again, raw.value)) return true
      field.setFormFieldValue(before)
    } finally {
      this.filledField = undefined
    }
    throw new FormulaDesignError('it depends on itself')
  }

  /** The user sees what he may be able to mend, and that once as long as it lasts. */
  private tellFailure(formula: Formula, error: unknown) {
    const { targetReference } = formula
    this.logFailure(targetReference, error)
    if (isBeyondUser(error) || this.shownFailures.has(formula)) return
    this.shownFailures.add(formula)
    const reason = withCaption('public.formula_execution_error', messageOf(error))
    showErrorToast(`${translateKey('tracking.field')}:${targetReference} \n${reason}`)
  }

  /** The log file has each failure once, however often the user types. */
  private logFailure(targetReference: string, error: unknown) {
    const line = `字段: ${targetReference} \n计算公式执行出错：${messageOf(error)}`
    debugLog(line)
    const failure = `${targetReference} ${error instanceof Error && error.name}`
    if (!this.loggedFailures.has(failure)) void logMessage(line)
    this.loggedFailures.add(failure)
  }
}

/** Whether the user can do nothing about it. */
function isBeyondUser(error: unknown) {
  return error instanceof FormulaDivisionByZeroError || error instanceof FormulaDesignError
}

/** Whether there is one row for each field that the formula reads by itself. */
function knowsItsRows({ inputs }: Formula) {
  return inputs.every(({ parameter, counted }) => counted || !parameter.cursor.isUndecided)
}

function buildFormulaDependencies(formulas: readonly Formula[]) {
  for (const formula of formulas) {
    const read = new Set(formula.inputs.map(({ parameter }) => parameter))
    formula.prerequisites = formulas.filter((other) => other !== formula && read.has(other.target))
  }
}

/** Whether the field would keep the value as the one that it has. */
function isSameValue(field: FormulaField, value: unknown, held: FieldValue): boolean {
  // Amounts are the most, and this is the fastest way to compare them.
  const isAmount = typeof value === 'number' && field.fieldType === 'ftFloat'
  if (isAmount && roundAmount(field, value) === held) return true
  return convertFieldValue(field, value) === held
}

/** The name in the innermost brackets. */
function fieldNameOf(reference: string) {
  return /\[([^[\]]*)\]/.exec(reference)?.[1] ?? ''
}

/** It may quote what the formula has read, however long that is. */
function messageOf(error: unknown) {
  return takeLeadingCharacters(reasonOf(error), 200)
}

function cursorsOf(block: FormulaBlock, parent?: TableCursor): TableCursor[] {
  const cursor = new TableCursor(block, parent)
  return [cursor, ...block.childBlocks.flatMap((child) => cursorsOf(child, cursor))]
}
