/*
 * Checks the two readers of numbers: parseNumberText by itself, and readTypedNumber under a
 * browser language that is stubbed for each case.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { parseNumberText, readTypedNumber } from './numbers'

// Otherwise the stubbed language would reach into the next case.
afterEach(() => void vi.unstubAllGlobals())

test.each([
  ['1,234.50', 1234.5],
  ['-1,234,567.89', -1234567.89],
  [' 12 ', 12],
  ['１２．５', 12.5],
  ['7。5', 7.5],
  ['.5', 0.5],
  ['0,125', 0.125],
  ['-0,5', -0.5],
  ['2,5', 2.5],
  [',5', 0.5],
  ['2,', 2],
  ['1234,567', 1234.567],
  ['1,234', 1234],
  ['10,000', 10000],
  ['٢٫٥', 2.5],
  ['۱۲٬۳۴۵', 12345],
  ['1,23,4', undefined],
  ['0,125,000', undefined],
  ['0,125.5', undefined],
  ['1.234,56', undefined],
  ['12abc', undefined],
  ['.', undefined],
  ['', undefined],
])('%j is the number %s', (text, number) => {
  expect(parseNumberText(text)).toBe(number)
})

// One comma is ambiguous: 7,123 becomes 7.123 in German, but stays in Chinese, where it can be
// 7123.
test.each([
  ['de-DE', '7,123', '7.123'],
  ['de-DE', ',5', '.5'],
  ['de-DE', '7.123', '7.123'],
  ['de-DE', '1,234,567', '1,234,567'],
  ['de-DE', '７，５', '7.5'],
  ['zh-CN', '7,123', '7,123'],
  ['zh-CN', '７。５', '7.5'],
])('in %s a typed %j means %j', (language, typed, read) => {
  vi.stubGlobal('navigator', { language })
  expect(readTypedNumber(typed)).toBe(read)
})
