import { formatDateTimeText } from '@/core/dates'

/** What an expression gives. An integer is a bigint of 64 bits, any other number a number. */
export type FormulaValue = null | FormulaNumber | string | boolean | Date

export type FormulaNumber = bigint | number

/** Why a formula has no result. */
export class FormulaEvaluationError extends Error {
  override name = 'FormulaEvaluationError'
}

export class FormulaDivisionByZeroError extends FormulaEvaluationError {
  override name = 'FormulaDivisionByZeroError'
}

/** Its author has to mend the formula; the user can do nothing. */
export class FormulaDesignError extends FormulaEvaluationError {
  override name = 'FormulaDesignError'
}

/** To take a dictionary for empty that is not here would wipe out what the formula's field holds. */
export class MissingEntriesError extends FormulaDesignError {
  override name = 'MissingEntriesError'

  constructor(dictionary: string) {
    super(`the entries of ${dictionary} are not here`)
  }
}

/** An operator or a function can do nothing with what it was given. */
export function unfit(name: string, ...operands: FormulaValue[]) {
  return new FormulaEvaluationError(`${name}: ${operands.map(textOf).join(', ')}`)
}

export function isNumber(value: FormulaValue): value is FormulaNumber {
  return typeof value === 'bigint' || typeof value === 'number'
}

export function textOf(value: FormulaValue): string {
  if (typeof value === 'number') return Number.isInteger(value) ? value.toFixed(1) : String(value)
  if (!(value instanceof Date)) return String(value)
  return `${formatDateTimeText(value)}.${String(value.getMilliseconds()).padStart(3, '0')}`
}

const integerText = /^[+-]?(?:\d{1,40}|0[xX][\da-fA-F]{1,16})$/
const realText = /^[+-]?(?:(?:\d+(?:\.\d*)?|\.\d+)(?:[eE][+-]?\d+)?|NaN|Infinity)$/

/** The number that a text spells: an integer where it can be one. */
export function readNumber(text: string): FormulaNumber | undefined {
  const trimmed = text.trim()
  if (integerText.test(trimmed)) {
    const size = BigInt(trimmed.replace(/^[+-]/, ''))
    const integer = trimmed.startsWith('-') ? -size : size
    if (BigInt.asIntN(64, integer) === integer) return integer
  }
  return realText.test(trimmed) ? Number(trimmed) : undefined
}

/** The number that a value stands for where numbers are counted together; 0 for anything else. */
export function numberOf(value: FormulaValue): number {
  if (isNumber(value)) return Number(value)
  return value === null ? 0 : Number(readNumber(textOf(value)) ?? 0)
}

/** Cut toward 0 unless told otherwise. */
export function toInteger(value: FormulaNumber, cut = Math.trunc): bigint {
  if (typeof value === 'bigint') return value
  if (Math.abs(value) < 2 ** 63) return BigInt(cut(value))
  throw unfit('an integer', value)
}

export function validDate(date: Date): Date {
  if (Number.isNaN(date.getTime())) throw unfit('DATE', date)
  return date
}
