/*
 * Checks that rounding and number texts come out as on paper, for halves that binary fractions
 * miss, large sizes and tiny values.
 */
import { expect, test } from 'vitest'
import { formatFixedDecimals, formatNumberText } from './decimals'

test.each([
  [1.005, 2, '1.01'],
  [-1.005, 2, '-1.01'],
  [0.1 + 0.2, 2, '0.30'],
  // 1.725 as one calculates it on paper.
  [1.15 * 1.5, 2, '1.73'],
  [2.5, 0, '3'],
  [9.999, 2, '10.00'],
  [-0.001, 2, '0.00'],
  [999_999_999.999_999, 6, '999999999.999999'],
  [123_456_789_012.35, 6, '123456789012.350000'],
  [279_268.568, 10, '279268.5680000000'],
  [1e-7, 2, '0.00'],
])('%d with %i decimals is %s', (number, decimals, text) => {
  expect(formatFixedDecimals(number, decimals)).toBe(text)
})

test('every amount in cents comes back as it was typed', () => {
  // Steps through 1001 amounts up to 9999830.00; as 83 shares no factor with 100, every ending
  // from 00 to 99 occurs.
  for (let cents = 0; cents < 1e9; cents += 999_983) {
    const text = `${Math.floor(cents / 100)}.${String(cents % 100).padStart(2, '0')}`
    expect(formatFixedDecimals(Number(text), 2)).toBe(text)
  }
})

test('a number never reads like 1e-7', () => {
  expect([1e-7, 1e21, 12.5, 100].map(formatNumberText)).toEqual([
    '0.0000001',
    '1000000000000000000000',
    '12.5',
    '100',
  ])
})
