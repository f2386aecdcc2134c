import { toRaw } from 'vue'
import { formatFixedDecimals, formatNumberText } from '@/core/decimals'
import { currentSession } from '@/core/session'
import { aggregates, concat, getOne, type Aggregate } from './aggregates'
import { ExchangeRateError } from './exchange-rates'
import {
  exchangeRateOf,
  isCurrency,
  renderFieldValue,
  renderWantedEntry,
  type ReadableField,
  type ReadChoice,
} from './field-values'
import { effort } from './language/effort'
import {
  compileCall,
  compileExpression,
  type Evaluate,
  type FormulaScope,
} from './language/evaluate'
import type { Expression } from './language/parser'
import { FormulaDesignError, MissingEntriesError, type FormulaValue } from './language/values'
import { rowVariables } from './page'
import type { FormulaParameter, TableCursor } from './table-cursor'

/** A field that a formula reads. */
export interface FormulaInput {
  parameter: FormulaParameter
  /** Whether it is read in many rows at once. */
  counted: boolean
}

/** What the formulas of a bill share. */
export interface Calculation {
  getOrCreateFormulaParameter(reference: string): FormulaParameter
  /** The names of the dictionaries that formulas look into. */
  readonly dictionaries: Set<string>
  /** What is the same in all rows that a formula is being calculated for. */
  readonly sharedResults: Map<Evaluate, FormulaValue>
  /** What formulas have read of choices last, by what that is in a formula. */
  readonly readChoices: Map<FormulaValue, ReadChoice>
  reportFailure(error: unknown): void
}

/** What a formula of a bill may name besides the functions: fields, and what counts their rows together. */
export class BillScope implements FormulaScope {
  readonly inputs: FormulaInput[] = []
  /** These stand for their dictionaries. */
  private readonly dictionaryFields = new Set<FormulaParameter>()

  constructor(
    private readonly calculation: Calculation,
    /** Whose rows a formula goes through. */
    private own: TableCursor,
  ) {}

  reference(text: string, { isInText = false }): Evaluate {
    const parameter = this.calculation.getOrCreateFormulaParameter(text)
    const { cursor, fieldName } = parameter
    const variable = variables.get(fieldName)
    this.inputs.push({ parameter, counted: !!variable })
    if (variable) return () => BigInt(variable(cursor, this.own))
    const { definition } = parameter
    if (definition?.fieldType === 'ftFloat' && !isCurrency(definition)) {
      const read = () => renderFieldValue(definition, readRecordValue(parameter))
      if (!isInText) return read
      const { precision } = definition
      if (!precision) return () => formatNumberText(Number(read()))
      return () => formatFixedDecimals(Number(read()), precision)
    }
    return () => {
      const field = findField(parameter)
      const isRate = isCurrency(field) && !this.dictionaryFields.has(parameter)
      const result = isRate ? exchangeRateOf(field) : renderFieldValue(field)
      if (field.isFromDictionary) {
        const { dict_name, keepsKeys, value } = field
        this.calculation.readChoices.set(result, { dict_name, keepsKeys, value })
      }
      return result
    }
  }

  name(name: string): Evaluate {
    if (name.toUpperCase() !== 'NULL') throw missingField(name)
    return () => null
  }

  call(name: string, args: readonly Expression[]): Evaluate | undefined {
    const [first, second] = args
    if (name === 'LOGINOPCODE') return () => currentSession().userName
    if (!first) return undefined
    if (dictionaryFunctions.has(name)) return this.lookUp(name, first, args.slice(1))
    if (name === 'CONCAT') return this.overRows(first, concat, args.slice(1))
    if (name === 'GETONE' && second) {
      return this.overRows(
        { kind: 'call', name: 'CASE', args: [first, second] },
        getOne,
        args.slice(2),
      )
    }
    const aggregate = aggregates.get(name)
    return aggregate && !second ? this.overRows(first, aggregate, []) : undefined
  }

  private lookUp(name: string, dictionary: Expression, args: readonly Expression[]) {
    if (dictionary.kind === 'value') this.calculation.dictionaries.add(String(dictionary.value))
    const nameOf =
      dictionary.kind === 'reference'
        ? this.dictionaryOf(dictionary.text)
        : compileExpression(dictionary, this)
    return compileCall(name, [nameOf, ...args.map((arg) => this.compileWanted(arg, nameOf))])
  }

  /** A field in the place of a dictionary's name stands for its own dictionary. */
  private dictionaryOf(reference: string): Evaluate {
    const parameter = this.calculation.getOrCreateFormulaParameter(reference)
    const { definition } = parameter
    if (definition) this.calculation.dictionaries.add(definition.dict_name)
    this.dictionaryFields.add(parameter)
    return () => {
      const { dict_name } = findField(parameter)
      if (!dict_name) throw new MissingEntriesError(reference)
      return dict_name
    }
  }

  /** A currency that is looked up is the entry itself, and not its rate. */
  private compileWanted(arg: Expression, dictionary: Evaluate): Evaluate {
    const evaluate = compileExpression(arg, this)
    if (arg.kind !== 'reference') return evaluate
    const parameter = this.calculation.getOrCreateFormulaParameter(arg.text)
    if (!parameter.definition?.dict_name) return evaluate
    return () => renderWantedEntry(findField(parameter), dictionary())
  }

  private overRows(
    expression: Expression,
    aggregate: Aggregate,
    options: readonly Expression[],
  ): Evaluate {
    const scope = new BillScope(this.calculation, this.own)
    const evaluateRow = compileExpression(expression, scope)
    const evaluateOptions = options.map((option) => compileExpression(option, this))
    this.inputs.push(...scope.inputs.map(({ parameter }) => ({ parameter, counted: true })))

    const table = findCountedTable(scope.inputs)
    if (table) scope.own = table
    const evaluate = () =>
      aggregate(
        table ? this.collect(table, evaluateRow, { onlyFirst: aggregate === getOne }) : [],
        ...evaluateOptions.map((option) => option()),
      )
    const isOfRow = ({ parameter: { cursor } }: FormulaInput) => cursor !== table && !!cursor.parent
    const isShared = !table?.link && !scope.inputs.some(isOfRow)
    return isShared ? () => this.share(evaluate) : evaluate
  }

  private share(evaluate: Evaluate): FormulaValue {
    const { sharedResults } = this.calculation
    const known = sharedResults.get(evaluate)
    if (known !== undefined) return known
    const result = evaluate()
    sharedResults.set(evaluate, result)
    return result
  }

  /** A row whose expression fails gives nothing, and the others count. */
  private collect(table: TableCursor, evaluate: Evaluate, { onlyFirst = false }): FormulaValue[] {
    const values: FormulaValue[] = []
    table.visit(table.rowsSeenFrom(this.own), () => {
      // What fails in the rows behind it concerns nobody.
      if (onlyFirst && (values.at(-1) ?? null) !== null) return
      effort.take(1)
      try {
        values.push(evaluate())
      } catch (error) {
        // A sum that lacked a row for want of its rate, of a dictionary or of a field would look right.
        const isMissing = error instanceof ExchangeRateError || error instanceof FormulaDesignError
        if (effort.isExhausted || isMissing) throw error
        this.calculation.reportFailure(error)
      }
    })
    return values
  }
}

/** The lowest whose fields are read one by one: its rows lead to those above. */
function findCountedTable(inputs: readonly FormulaInput[]): TableCursor | undefined {
  const [first] = inputs
    .filter(({ parameter }) => parameter.cursor.parent)
    .toSorted(
      (a, b) =>
        Number(a.counted) - Number(b.counted) ||
        b.parameter.cursor.depth - a.parameter.cursor.depth,
    )
  return first?.parameter.cursor
}

const dictionaryFunctions = new Set(['GETDICTVALUE', 'GETMULTIDICTVALUE'])

/** Names that stand for something else than a field. */
const variables = new Map<string, (cursor: TableCursor, own: TableCursor) => number>([
  ['__billid__', ({ block }) => block.billId],
  [rowVariables.count, (cursor, own) => cursor.rowsSeenFrom(own).length],
  [rowVariables.index, ({ rows, row }) => (row ? rows.indexOf(row) : -1)],
])

export function missingField(name: string) {
  return new FormulaDesignError(`there is no field ${name}`)
}

function findField({ cursor, fieldName, definition }: FormulaParameter): ReadableField {
  const field = cursor.row ? cursor.row.findFormField(fieldName) : definition
  if (!field) throw missingField(fieldName)
  return toRaw(field)
}

/** Amounts are the most that formulas read, and this is the fastest way to them. */
function readRecordValue({ cursor, fieldName }: FormulaParameter) {
  return cursor.row && toRaw(cursor.row.data)[fieldName]
}
