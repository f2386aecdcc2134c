/*
 * Holds the arithmetic functions of formulas, for one number, for a pair and for series of any
 * length. Whole numbers are bigint and others are floating point, so the code converts before it
 * mixes them. Depending on the function, an unsuitable value counts as 0 or raises an error.
 */
import { operators } from '../language/operators'
import {
  isNumber,
  readNumber,
  textOf,
  toInteger,
  unfit,
  type FormulaNumber,
  type FormulaValue,
} from '../language/values'

/** Functions of one number. Anything else counts as 0. */
function ofNumber(calculate: (x: FormulaNumber) => FormulaValue) {
  return (x: FormulaValue) => (isNumber(x) ? calculate(x) : 0n)
}

/** Rounds the number as it is stored: 2.675 to 2.67, for its binary form lies below the half. */
export function toFixedText(value: FormulaNumber, decimals: number): string {
  // toFixed would throw a RangeError of its own for a negative count.
  if (decimals < 0 || decimals > 20) throw unfit('ROUND', decimals)
  // A bigint beyond 2^53 can lose digits here, and from 1e21 on toFixed writes an exponent.
  return Number(value).toFixed(decimals)
}

export const numberFunctions = {
  ABS: ofNumber((x) => (x < 0 ? operators['~'](x) : x)),
  CEILING: ofNumber((x) => toInteger(x, Math.ceil)),
  FLOOR: ofNumber((x) => toInteger(x, Math.floor)),
  TRUNC: ofNumber((x) => toInteger(x)),
  SQRT: ofNumber((x) => Math.sqrt(Number(x))),
  LN: ofNumber((x) => Math.log(Number(x))),
  // An empty text is a value and stays; only null is replaced.
  ISNULL: (value: FormulaValue, other: FormulaValue) => value ?? other,
  TOINT: (x: FormulaValue) => toInteger(readNumber(textOf(x)) ?? 0n),
  RANDOM(low: FormulaValue, high: FormulaValue) {
    if (low === null || high === null) return 0n
    if (!isNumber(low) || !isNumber(high)) throw unfit('RANDOM', low, high)
    const from = toInteger(low)
    const span = Number(toInteger(high) - from)
    // The upper bound is left out: RANDOM(1, 7) gives 1 to 6. Equal or reversed bounds give 0.
    return span > 0 ? from + BigInt(Math.floor(Math.random() * span)) : 0n
  },
}

/** These give real numbers. */
export const realFunctions = {
  TOFLOAT: (x: FormulaValue) => Number(readNumber(textOf(x)) ?? 0),
  ROUND(x: FormulaValue, decimals: FormulaValue) {
    if (!isNumber(x) || !isNumber(decimals)) return 0
    return Number(toFixedText(x, Math.trunc(Number(decimals))))
  },
}

/** The first of equal numbers is the one written last. */
function extreme(name: string, replaces: (value: FormulaNumber, best: FormulaNumber) => boolean) {
  // The calculation starts with the last value, so a single value is returned without being
  // checked.
  return (...values: FormulaValue[]) =>
    values.length
      ? values.reduceRight((best, value) => {
          if (!isNumber(best) || !isNumber(value)) throw unfit(name, value, best)
          return replaces(value, best) ? value : best
        })
      : null
}

/** Adds from the last value to the first, as texts show. */
function sum(...values: FormulaValue[]): FormulaValue {
  if (!values.length) return null
  return values.reduceRight((total, value) => {
    const areTexts = typeof total === 'string' && typeof value === 'string'
    if (!areTexts && !(isNumber(total) && isNumber(value))) throw unfit('SUM', value, total)
    return operators['+'](total, value)
  })
}

/**
 * The middle number is returned as it is; of an even count the two middle ones are averaged, so 1,
 * 2, 3, 4 give 2.5. No numbers give 0. Number() is needed since a bigint cannot be subtracted from
 * a float.
 */
export function median(numbers: readonly FormulaNumber[]): FormulaNumber {
  const sorted = numbers.toSorted((a, b) => Number(a) - Number(b))
  const middle = sorted.length >> 1
  const upper = sorted[middle] ?? 0n
  return sorted.length % 2 ? upper : (Number(sorted[middle - 1] ?? 0n) + Number(upper)) / 2
}

/** Functions of any number of values. */
export const seriesFunctions = {
  MAX: extreme('MAX', (value, best) => value > best),
  MIN: extreme('MIN', (value, best) => value < best),
  SUM: sum,
  // The check for no values comes first because sum would give null to the division.
  AVG: (...values: FormulaValue[]) =>
    values.length ? operators['/'](sum(...values), BigInt(values.length)) : 0n,
  // A value without a readable number counts as 0 and still takes its place in the order.
  MEDIAN: (...values: FormulaValue[]) =>
    median(values.map((value) => readNumber(textOf(value)) ?? 0)),
}
