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
}

function withNeutral(neutral: FormulaValue, functions: Record<string, Calculate>) {
  return Object.entries(functions).map(([name, calculate]): [string, FormulaFunction] => [
    name,
    { calculate, arity: calculate.length, neutral },
  ])
}

/** Operators and functions by their names in upper case. */
export const formulaFunctions = new Map<string, FormulaFunction>([
  ...withNeutral(null, operators),
  ...withNeutral(0n, { ...numberFunctions, ...countingFunctions, ...datePartFunctions }),
  ...withNeutral(0n, { SYSOPTION: readCachedOption }),
  ...withNeutral(0, realFunctions),
  ...withNeutral('', { ...textFunctions, ...lookupFunctions }),
  ...withNeutral("''", quotingFunctions),
  ...withNeutral(yearZero, dateFunctions),
  ...Object.entries(seriesFunctions).map(([name, calculate]): [string, FormulaFunction] => [
    name,
    { calculate, neutral: null },
  ]),
])
