/*
 * Gathers the operators and functions of the formula language into one map, from which the
 * evaluator takes them by name. Each entry carries what the evaluator needs besides the
 * calculation: the number of arguments, the result when that number is wrong, and whether long
 * texts make it slow.
 */
import { operators } from '../language/operators'
import type { FormulaValue } from '../language/values'
import { dateFunctions, datePartFunctions, yearZero } from './dates'
import { lookupFunctions, readCachedOption } from './lookups'
import { numberFunctions, realFunctions, seriesFunctions } from './numbers'
import { countingFunctions, quotingFunctions, textFunctions } from './texts'

type Calculate = (...args: FormulaValue[]) => FormulaValue

interface FormulaFunction {
  calculate: Calculate
  /** Missing: it takes any number of arguments. */
  arity?: number
  /** What a call with another number of arguments gives. */
  neutral: FormulaValue
  /** Then its work grows with its texts. */
  readsTexts?: boolean
}

function withNeutral(
  neutral: FormulaValue,
  functions: Record<string, Calculate>,
  options?: Pick<FormulaFunction, 'readsTexts'>,
) {
  // The arity is the number of declared parameters. A default value or a rest parameter would
  // lower it, which is why the series functions are entered without one further down.
  return Object.entries(functions).map(([name, calculate]): [string, FormulaFunction] => [
    name,
    { calculate, arity: calculate.length, neutral, ...options },
  ])
}

/**
 * LIKE is taken out so that it can be entered with readsTexts, unlike the other operators.
 */
const { LIKE, ...plainOperators } = operators
const readsTexts = true

/** Operators and functions by their names in upper case. */
export const formulaFunctions = new Map<string, FormulaFunction>([
  ...withNeutral(null, plainOperators),
  ...withNeutral(null, { LIKE }, { readsTexts }),
  ...withNeutral(0n, { ...numberFunctions, ...datePartFunctions }),
  ...withNeutral(0n, countingFunctions, { readsTexts }),
  ...withNeutral(0n, { SYSOPTION: readCachedOption }),
  ...withNeutral(0, realFunctions),
  ...withNeutral('', { ...textFunctions, ...lookupFunctions }, { readsTexts }),
  ...withNeutral("''", quotingFunctions, { readsTexts }),
  ...withNeutral(yearZero, dateFunctions),
  ...Object.entries(seriesFunctions).map(([name, calculate]): [string, FormulaFunction] => [
    name,
    { calculate, neutral: null },
  ]),
])
