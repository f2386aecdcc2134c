/*
 * Turns parsed formulas into closures and runs them. Compiling settles what names, references and
 * functions mean, with the scope asked first; running the closure then reads the values and
 * calculates. Calls charge their work to the shared effort counter, which stops a formula that
 * takes too long. VAL parses and runs a text while the outer formula is still running, on the same
 * counter.
 */
import { debugLog } from '@/core/log'
import { formulaFunctions } from '../functions'
import { effort } from './effort'
import { parseFormula, type Expression } from './parser'
import {
  FormulaDesignError,
  FormulaEvaluationError,
  textOf,
  unfit,
  type FormulaValue,
} from './values'

export type Evaluate = () => FormulaValue

/** What the words of a formula mean where it stands. */
export interface FormulaScope {
  /** Within a text a number shows the decimals of its field. */
  reference(text: string, options: { isInText?: boolean }): Evaluate
  name(name: string): Evaluate
  /** Nothing for a function that means the same everywhere. */
  call?(name: string, args: readonly Expression[]): Evaluate | undefined
}

/** Evaluates a text of its own, in which nothing has a name: a name in capitals counts as 0. */
export function evaluateFormulaText(text: string): FormulaValue {
  // The counter is reset here and not in evaluateWithin, so that nested VAL calls cannot win
  // themselves a new allowance.
  effort.steps = 0
  return text && evaluateWithin(text)
}

function evaluateWithin(text: string): FormulaValue {
  effort.take(text.length)
  return compileExpression(parseFormula(text), noScope)()
}

const noScope: FormulaScope = {
  reference(text) {
    // Thrown while compiling, so a reference fails even in a branch of IIF that would not be
    // chosen.
    throw new FormulaEvaluationError(`${text} is unknown here`)
  },
  name: (name) => () => (name === name.toUpperCase() ? 0n : null),
}

export function compileExpression(expression: Expression, scope: FormulaScope): Evaluate {
  if (expression.kind === 'reference') return scope.reference(expression.text, expression)
  if (expression.kind === 'name') return scope.name(expression.text)
  if (expression.kind === 'value') return () => expression.value
  const { name, args } = expression
  // The scope gets the arguments uncompiled and can read them in its own way. What it declines
  // goes to the special forms, then to the general functions.
  const own = scope.call?.(name, args)
  if (own) return own
  const parts = args.map((arg) => compileExpression(arg, scope))
  return specialForms.get(name)?.(...parts) ?? compileCall(name, parts)
}

export function compileCall(name: string, args: Evaluate[]): Evaluate {
  const found = formulaFunctions.get(name)
  if (!found) throw new FormulaDesignError(`there is no function ${name}`)
  const { arity = args.length, calculate, neutral, readsTexts } = found
  // With a wrong number of arguments none of them is evaluated, whereas an unknown function fails
  // already at compiling.
  if (arity !== args.length) return () => neutral
  if (readsTexts) {
    return () => {
      const values = args.map((arg) => arg())
      const work = () => charged(calculate(...values))
      // The arguments are evaluated before the measuring starts, so their time is not charged a
      // second time here.
      return values.some(isLongText) ? effort.measure(work) : work()
    }
  }
  const [first, second] = args
  if (first && args.length === 1) return () => charged(calculate(first()))
  if (first && second && args.length === 2) return () => charged(calculate(first(), second()))
  return () => charged(calculate(...args.map((arg) => arg())))
}

function isLongText(value: FormulaValue) {
  return typeof value === 'string' && value.length > 30
}

/** Functions that lengthen a text could do so without end inside each other. */
function charged(value: FormulaValue): FormulaValue {
  // The charge grows with the square of the length: 300 characters cost 1 step, 3000 cost 100.
  effort.take(typeof value === 'string' ? Math.ceil((value.length / 300) ** 2) : 1)
  return value
}

type Form = (...args: Evaluate[]) => Evaluate

/** Functions that evaluate only what they need: IIF(b = 0, 0, a / b) never divides by 0. */
const specialForms = new Map<string, Form>([
  ['AND', (left, right) => () => truthOf(left) && truthOf(right)],
  ['OR', (left, right) => () => truthOf(left) || truthOf(right)],
  ['IIF', chooseByCondition],
  ['CASE', giveOnCondition],
  ['SWITCH', chooseLastCase],
  ['VAL', evaluateNested],
])

function truthOf(evaluate: Evaluate): boolean {
  const value = evaluate()
  // Stricter than IIF and CASE, where anything but true counts as false. A right side that is not
  // needed is not checked either.
  if (typeof value !== 'boolean') throw unfit('AND, OR', value)
  return value
}

function chooseByCondition(...args: Evaluate[]): Evaluate {
  const [condition, then, otherwise] = args
  if (!condition || !then || !otherwise || args.length > 3) return () => 0n
  return () => (condition() === true ? then() : otherwise())
}

function giveOnCondition(...args: Evaluate[]): Evaluate {
  const [condition, value] = args
  if (!condition || !value || args.length > 2) {
    throw new FormulaEvaluationError('Switch函数Case参数异常')
  }
  // null tells SWITCH that the case does not apply, so a case whose value is null is passed over
  // as well.
  return () => (condition() === true ? value() : null)
}

/** Of several cases that apply the one written last counts. */
function chooseLastCase(...args: Evaluate[]): Evaluate {
  // Reversing puts the default, written last, in front and the cases behind it from last to first.
  // With CASE(a, 1), CASE(b, 2), 9 the result is 2 if both hold and 9 if neither does; cases
  // before the one that counts are not evaluated.
  const [otherwise, ...cases] = args.toReversed()
  if (!otherwise || !cases.length) throw new FormulaEvaluationError('Switch函数格式不正确')
  return () => {
    for (const value of cases) {
      const result = value()
      if (result !== null) return result
    }
    return otherwise()
  }
}

function evaluateNested(...args: Evaluate[]): Evaluate {
  const [formula] = args
  if (!formula || args.length > 1) return () => 0n
  return () => {
    const text = formula()
    if (text === null || text === '') return null
    try {
      // The text is compiled without the outer scope, so it cannot refer to fields; their values
      // must already be written into it.
      return evaluateWithin(textOf(text))
    } catch (error) {
      // An exhausted allowance must end the whole formula. If it became null like other errors,
      // the outer formula would go on working.
      if (effort.isExhausted) throw error
      debugLog('VAL:', error)
      return null
    }
  }
}
