import { toRaw } from 'vue'
import { debugLog, logMessage } from '@/core/log'
import { takeLeadingCharacters } from '@/core/text'
import { translateKey } from '@/core/translations'
import { convertFieldValue } from '@/forms/fields/convert'
import { showErrorToast } from '@/ui/overlay'
import { BillScope, missingField, type Calculation, type FormulaInput } from './bill-scope'
import type { FormulaDefinition } from './definitions'
import { isCurrency, toStoredValue } from './field-values'
import { roundToPrecision } from '@/core/decimals'
import { effort } from './language/effort'
import { compileExpression, type Evaluate } from './language/evaluate'
import { parseFormula } from './language/parser'
import {
  FormulaDesignError,
  FormulaDivisionByZeroError,
  type FormulaValue,
} from './language/values'
import { sortFormulas } from './order'
import type { FormulaBlock, FormulaField, FormulaRow } from './page'
import { TableCursor, type FormulaParameter } from './table-cursor'

interface Formula {
  targetReference: string
  /** The field that it fills. */
  target: FormulaParameter
  inputs: readonly FormulaInput[]
  evaluate: Evaluate
  /** The formulas whose results it reads. */
  prerequisites: readonly Formula[]
}

/** In which rows a field has changed. */
export type Changes = Map<FormulaParameter, Set<FormulaRow>>

export interface ChangeOptions {
  /** These stay as they are, whatever formula would fill them. */
  keptFields?: ReadonlySet<FormulaField>
  /** A table in which rows came or went. */
  resizedTable?: TableCursor
}

/** How many steps of a formula take as long as to fill a field. */
const STEPS_PER_FIELD = 50
/** Steps after which a page that stands still wants to be explained. */
const LONG_WORK = 1_000_000

/** The formulas of one bill. Each is read once, and fills its field whenever one that it reads has changed. */
export class FormulaCalculator implements Calculation {
  readonly dictionaries = new Set<string>()
  readonly sharedResults = new Map<Evaluate, FormulaValue>()
  /** The head and the tables below it. */
  readonly cursors: readonly TableCursor[]
  private formulas: readonly Formula[]
  private current: Formula | undefined
  private readonly failures = new Map<Formula, unknown>()
  private readonly loggedFailures = new Set<string>()

  constructor(mainBlock: FormulaBlock, definitions: readonly FormulaDefinition[]) {
    this.cursors = cursorsOf(mainBlock)
    const formulas = definitions.flatMap((definition) => this.prepareFormula(definition) ?? [])
    for (const formula of formulas) {
      const read = new Set(formula.inputs.map(({ parameter }) => parameter))
      formula.prerequisites = formulas.filter(
        (other) => other !== formula && read.has(other.target),
      )
    }
    this.formulas = sortFormulas(formulas)
  }

  /** Whether a formula may need exchange rates. */
  get readsCurrencies() {
    const parameters = this.formulas.flatMap(({ inputs }) => inputs.map((input) => input.parameter))
    return parameters.some(({ definition }) => definition && isCurrency(definition))
  }

  findParameter(reference: string): FormulaParameter {
    const cursor = this.findCursor(reference)
    if (!cursor) throw missingField(reference)
    return cursor.getParameter(fieldNameOf(reference))
  }

  /** A formula that fails in many rows is told once. */
  reportFailure(error: unknown) {
    if (this.current && !this.failures.has(this.current)) this.failures.set(this.current, error)
  }

  /**
   * Fills the fields that depend on the changed ones, and those that depend on these. It does so in one go,
   * but offers a pause whenever that has taken long.
   */
  *applyChanges(changes: Changes, { keptFields, resizedTable }: ChangeOptions = {}) {
    for (const cursor of this.cursors) cursor.refresh()
    for (const [{ cursor }, rows] of changes) for (const row of rows) cursor.moveTo(row)

    // Each formula is calculated once at most. Where formulas read each other it takes more than one
    // pass, and the field that a result came from stays: a new quantity never touches the price.
    const waiting = new Set(this.formulas)
    const usedFields = new Set<FormulaParameter>()
    let work = 0
    let count: number
    do {
      count = waiting.size
      for (const formula of waiting) {
        const rows = findAffectedRows(formula, changes, resizedTable)
        if (!rows.size || usedFields.has(formula.target)) continue
        waiting.delete(formula)
        for (const { parameter } of formula.inputs) usedFields.add(parameter)
        const filled = this.fillRows(formula, rows, keptFields)
        for (const row of filled) addChange(changes, formula.target, row)
        work += effort.steps + rows.size * STEPS_PER_FIELD
        if (work < LONG_WORK) continue
        work = 0
        yield
      }
    } while (waiting.size < count)

    for (const [formula, error] of this.failures) this.tellFailure(formula, error)
    this.failures.clear()
  }

  /** Nothing for a formula that is not for this page, or that nobody could calculate. */
  private prepareFormula(definition: FormulaDefinition): Formula | undefined {
    const { targetReference, text } = definition
    const target = this.findTarget(definition)
    const references = text.match(/\{[^{\]]*\]/g) ?? []
    if (!text || !target || !references.every((name) => this.findCursor(name))) return undefined
    try {
      const scope = new BillScope(this, target.cursor)
      const evaluate = compileExpression(parseFormula(text), scope)
      return { targetReference, target, evaluate, inputs: scope.inputs, prerequisites: [] }
    } catch (error) {
      this.logFailure(targetReference, error)
      return undefined
    }
  }

  private findTarget({ targetReference, hasTable }: FormulaDefinition) {
    const fieldName = fieldNameOf(targetReference)
    if (hasTable) return this.findCursor(targetReference)?.getParameter(fieldName)
    const target = this.cursors[0]?.getParameter(fieldName)
    return target?.definition && target
  }

  private findCursor(reference: string) {
    const name = reference.toLowerCase()
    return this.cursors.find(({ block }) => {
      const key = block.blockReferenceKey.toLowerCase()
      return key && name.startsWith(key)
    })
  }

  /** Answers the rows that have a new value. */
  private fillRows(formula: Formula, rows: Iterable<FormulaRow>, kept?: ReadonlySet<FormulaField>) {
    const { cursor, fieldName } = formula.target
    const filled = new Set<FormulaRow>()
    this.current = formula
    effort.steps = 0
    this.sharedResults.clear()
    cursor.visit(rows, (row) => {
      try {
        const field = row.findFormField(fieldName)
        if (!field) throw missingField(fieldName)
        if (kept?.has(toRaw(field))) return
        if (fillField(field, formula)) filled.add(row)
      } catch (error) {
        this.reportFailure(error)
      }
    })
    if (effort.isExhausted) this.formulas = this.formulas.filter((other) => other !== formula)
    return filled
  }

  private tellFailure({ targetReference }: Formula, error: unknown) {
    this.logFailure(targetReference, error)
    if (error instanceof FormulaDivisionByZeroError || error instanceof FormulaDesignError) return
    const field = `${translateKey('tracking.field')}:${targetReference}`
    showErrorToast(
      `${field} \n${translateKey('public.formula_execution_error')}：${messageOf(error)}`,
    )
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

export function addChange(changes: Changes, parameter: FormulaParameter, row: FormulaRow) {
  const rows = changes.get(parameter)
  if (rows) rows.add(row)
  else changes.set(parameter, new Set([row]))
}

/** Answers whether the field has a new value. One that is given its own again would count as edited. */
function fillField(field: FormulaField, { evaluate, inputs, target }: Formula): boolean {
  const raw = toRaw(field)
  const before = raw.value
  const value = toStoredValue(raw, evaluate())
  if (holdsValue(raw, value)) return false
  field.setFormFieldValue(value)
  // A formula may keep what it finds in its own field, but not count on from there with each change.
  const readsItself = inputs.some(({ parameter, counted }) => parameter === target && !counted)
  if (!readsItself || holdsValue(raw, toStoredValue(raw, evaluate()))) return true
  field.setFormFieldValue(before)
  throw new FormulaDesignError('it depends on itself')
}

function holdsValue(field: FormulaField, value: unknown): boolean {
  // Amounts are the most, and this is the fastest way to compare them.
  const isAmount = typeof value === 'number' && field.fieldType === 'ftFloat'
  if (isAmount && roundToPrecision(value, field.precision) === field.value) return true
  return convertFieldValue(field, value) === field.value
}

function findAffectedRows({ target, inputs }: Formula, changes: Changes, resized?: TableCursor) {
  const affected = new Set<FormulaRow>()
  for (const { parameter, counted } of inputs) {
    const { cursor } = parameter
    const changed = changes.get(parameter)
    const rows = changed?.size ? target.cursor.rowsAffectedBy(cursor, changed, { counted }) : []
    for (const row of counted && cursor === resized ? target.cursor.rows : rows) affected.add(row)
  }
  return affected
}

/** The name in the innermost brackets. */
function fieldNameOf(reference: string) {
  return /\[([^[\]]*)\]/.exec(reference)?.[1] ?? ''
}

/** It may quote what the formula has read, however long that is. */
function messageOf(error: unknown) {
  return takeLeadingCharacters(error instanceof Error ? error.message : String(error), 200)
}

function cursorsOf(block: FormulaBlock, parent?: TableCursor): TableCursor[] {
  const cursor = new TableCursor(block, parent)
  return [cursor, ...block.childBlocks.flatMap((child) => cursorsOf(child, cursor))]
}
