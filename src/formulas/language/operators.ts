/*
 * Calculates what the operators of a formula give. Most functions for two operands first fit the
 * right one to the kind of the left, then let null through as null or false, and throw for kinds
 * that they cannot use. The order of operands therefore matters even for "+": 'a' + 1 is 'a1', but
 * 1 + 'a' is 1n. The table at the end finds each function by the sign that the parser writes into
 * a call.
 */
import { addDays } from '@/core/dates'
import { addDecimals, settleDecimal } from '@/core/decimals'
import { likeMatches } from './patterns'
import {
  FormulaDivisionByZeroError,
  isNumber,
  readNumber,
  textOf,
  unfit,
  validDate,
  type FormulaValue,
} from './values'

/** What the right operand becomes beside the left one. */
function coerceToLeftKind(left: FormulaValue, right: FormulaValue): FormulaValue {
  // Beside a text, null is an empty text and not null, so it neither wipes out a sum nor makes a
  // comparison fail.
  if (typeof left === 'string') return right === null ? '' : textOf(right)
  if (isNumber(left)) return typeof right === 'string' ? (readNumber(right) ?? 0n) : right
  if (typeof left !== 'boolean') return right
  // Beside a boolean, a number is true unless it is 0, and a text that spells no number counts as
  // 0. Null and dates stay as they are, for the caller to judge.
  const number = typeof right === 'string' ? (readNumber(right) ?? 0n) : right
  return isNumber(number) ? Number(number) !== 0 : number
}

/** Numbers of one kind stay what they are; an integer beside a real number becomes one. */
function calculate(
  left: bigint | number,
  right: bigint | number,
  integers: (a: bigint, b: bigint) => bigint,
  reals: (a: number, b: number) => number,
) {
  // Integers wrap around at 64 bits: 9223372036854775807 + 1 gives -9223372036854775808n.
  return typeof left === 'bigint' && typeof right === 'bigint'
    ? BigInt.asIntN(64, integers(left, right))
    : reals(Number(left), Number(right))
}

function add(left: FormulaValue, operand: FormulaValue): FormulaValue {
  // A shortcut for the common case; the way below would end in the same addDecimals.
  if (typeof left === 'number' && typeof operand === 'number') return addDecimals(left, operand)
  const right = coerceToLeftKind(left, operand)
  if (left === null || right === null) return null
  if (left instanceof Date) return moveDate(left, right, 1)
  if (typeof left === 'string' && typeof right === 'string') return left + right
  if (!isNumber(left) || !isNumber(right)) throw unfit('+', left, right)
  return calculate(left, right, (a, b) => a + b, addDecimals)
}

/**
 * A text on the left is not read as a number, so '5' - 1 throws while 5 - '1' is 4n.
 */
function subtract(left: FormulaValue, operand: FormulaValue): FormulaValue {
  const right = coerceToLeftKind(left, operand)
  if (left === null || right === null) return null
  if (left instanceof Date) return moveDate(left, right, -1)
  if (!isNumber(left) || !isNumber(right)) throw unfit('-', left, right)
  return calculate(
    left,
    right,
    (a, b) => a - b,
    (a, b) => addDecimals(a, -b),
  )
}

function multiply(left: FormulaValue, operand: FormulaValue): FormulaValue {
  if (typeof left === 'number' && typeof operand === 'number') return settleDecimal(left * operand)
  const right = coerceToLeftKind(left, operand)
  if (left === null || right === null) return null
  if (!isNumber(left) || !isNumber(right)) throw unfit('*', left, right)
  return calculate(
    left,
    right,
    (a, b) => a * b,
    (a, b) => settleDecimal(a * b),
  )
}

function divide(left: FormulaValue, operand: FormulaValue): FormulaValue {
  const right = coerceToLeftKind(left, operand)
  if (left === null || right === null) return null
  if (!isNumber(left) || !isNumber(right)) throw unfit('/', left, right)
  // Number() catches 0n and 0 alike. Null was answered before, so null / 0 is null and no error.
  if (Number(right) === 0) throw new FormulaDivisionByZeroError('除零错误')
  return settleDecimal(Number(left) / Number(right))
}

/** The remainder is never negative. */
function remainder(left: FormulaValue, operand: FormulaValue): FormulaValue {
  const right = coerceToLeftKind(left, operand)
  if (left === null || right === null) return null
  if (!isNumber(left) || !isNumber(right)) throw unfit('%', left, right)
  // Unlike "/", this gives null; it must come before the bigint "%", which throws a RangeError for
  // 0n.
  if (Number(right) === 0) return null
  return calculate(
    left,
    right,
    (a, b) => {
      // JavaScript gives the rest the sign of the left operand: -7n % 3n is -1n, and adding 3n
      // makes it 2n.
      const rest = a % b
      return rest < 0n ? rest + (b < 0n ? -b : b) : rest
    },
    (a, b) => {
      // For -0.5 % 0.2 the rest settles at -0.1, and adding 0.2 gives 0.1.
      const rest = settleDecimal(a % b, Math.abs(a))
      return rest < 0 ? addDecimals(rest, Math.abs(b)) : rest
    },
  )
}

function power(base: FormulaValue, exponent: FormulaValue): FormulaValue {
  // Both sides go through their text, so '2' counts as 2 on the left too. Null, booleans and dates
  // spell no number and lead to 0n; any other result is a real number.
  const [a, b] = [readNumber(textOf(base)), readNumber(textOf(exponent))]
  return a === undefined || b === undefined ? 0n : settleDecimal(Number(a) ** Number(b))
}

function equals(left: FormulaValue, operand: FormulaValue): boolean {
  const right = coerceToLeftKind(left, operand)
  if (left === null || right === null) return false
  if (left instanceof Date) return right instanceof Date && left.getTime() === right.getTime()
  // Two bigints are compared exactly; as real numbers, 9007199254740993 and 9007199254740992 would
  // be equal.
  if (typeof left === typeof right) return left === right
  return isNumber(left) && isNumber(right) && Number(left) === Number(right)
}

/**
 * Not the plain opposite of equals: where null remains after fitting, both are false.
 */
function differs(left: FormulaValue, right: FormulaValue) {
  return left !== null && coerceToLeftKind(left, right) !== null && !equals(left, right)
}

/**
 * The sign serves only the error message. Null on the left makes every comparison false, even null
 * >= null.
 */
function comparison(sign: string, holds: (a: bigint | number, b: bigint | number) => boolean) {
  return (left: FormulaValue, operand: FormulaValue) => {
    const right = coerceToLeftKind(left, operand)
    if (left === null || right === null) return false
    if (!isNumber(left) || !isNumber(right)) throw unfit(sign, left, right)
    return holds(left, right)
  }
}

function not(value: FormulaValue): boolean {
  // Borrows the rule for what stands beside a boolean; null and dates stay no boolean and throw.
  const truth = coerceToLeftKind(true, value)
  if (typeof truth !== 'boolean') throw unfit('NOT', value)
  return !truth
}

function exclusiveOr(left: FormulaValue, right: FormulaValue): FormulaValue {
  if (typeof left === 'boolean' && typeof right === 'boolean') return left !== right
  // Works bit by bit: 6 XOR 3 is 110 against 011, which gives 101 = 5n.
  if (typeof left === 'bigint' && typeof right === 'bigint') return left ^ right
  throw unfit('XOR', left, right)
}

function negate(value: FormulaValue): FormulaValue {
  // The lowest 64-bit integer has no positive counterpart and wraps around to itself.
  if (typeof value === 'bigint') return BigInt.asIntN(64, -value)
  if (typeof value === 'number') return -value
  throw unfit('-', value)
}

/**
 * Null matches no pattern, not even "*"; numbers and dates are compared as their text.
 */
function isLike(text: FormulaValue, pattern: FormulaValue): boolean {
  return text !== null && pattern !== null && likeMatches(textOf(pattern), textOf(text))
}

/** Only whole days move a date. */
function moveDate(date: Date, days: FormulaValue, direction: 1 | -1): Date {
  // 2.0 counts as whole; 0.5 or a text becomes no valid count and leaves the date unchanged.
  const count = isNumber(days) ? Number(days) : NaN
  return Number.isInteger(count) ? validDate(addDays(date, count * direction)) : date
}

/**
 * "~" keeps the sign before one operand apart from the "-" between two.
 */
export const operators = {
  '+': add,
  '-': subtract,
  '*': multiply,
  '/': divide,
  '%': remainder,
  '^': power,
  '=': equals,
  '<>': differs,
  '<': comparison('<', (a, b) => a < b),
  '>': comparison('>', (a, b) => a > b),
  '<=': comparison('<=', (a, b) => a <= b),
  '>=': comparison('>=', (a, b) => a >= b),
  '~': negate,
  NOT: not,
  XOR: exclusiveOr,
  LIKE: isLike,
}
