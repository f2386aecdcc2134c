import { addDecimals, roundToPrecision } from '@/core/decimals'
import { median } from './functions/numbers'
import { numberOf, readNumber, textOf, type FormulaValue } from './language/values'

/** Makes one value of those that the rows of a table have given. */
export type Aggregate = (
  values: readonly FormulaValue[],
  ...options: FormulaValue[]
) => FormulaValue

function ofNumbers(calculate: (numbers: number[]) => number): Aggregate {
  return (values) => (values.length ? roundToPrecision(calculate(values.map(numberOf)), 8) : 0)
}

const sum = (numbers: number[]) => numbers.reduce((total, number) => addDecimals(total, number), 0)

/** Functions of one expression, which is evaluated for each row. */
export const aggregates = new Map<string, Aggregate>([
  ['SUM', ofNumbers(sum)],
  ['AVG', ofNumbers((numbers) => sum(numbers) / numbers.length)],
  ['MIN', ofNumbers((numbers) => numbers.reduce((a, b) => Math.min(a, b)))],
  ['MAX', ofNumbers((numbers) => numbers.reduce((a, b) => Math.max(a, b)))],
  ['MEDIAN', ofNumbers((numbers) => Number(median(numbers)))],
  ['COUNT', (values) => values.filter((value) => textOf(value) === 'true').length],
])

/** The first value there is; with the option 1 as a number. */
export function getOne(values: readonly FormulaValue[], option: FormulaValue = null): FormulaValue {
  const found = values.find((value) => value !== null) ?? ''
  if (textOf(option).startsWith('1')) return readNumber(textOf(found)) ?? ''
  return typeof found === 'object' || typeof found === 'boolean' ? textOf(found) : found
}

/** All values in a row, with commas between them unless told otherwise; with the second option 0 each of them once. */
export function concat(
  values: readonly FormulaValue[],
  separator: FormulaValue = null,
  option: FormulaValue = null,
): FormulaValue {
  const texts = values.filter((value) => value !== null).map(textOf)
  const shown = textOf(option).startsWith('0') ? new Set(texts) : texts
  const between = textOf(separator ?? ',')
    .replaceAll('#13', '\r')
    .replaceAll('#10', '\n')
  return [...shown].join(between)
}
