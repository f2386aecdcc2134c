import { expect, test } from 'vitest'
import { parseNumberText } from './numbers'

test.each([
  ['1,234.50', 1234.5],
  ['-1,234,567.89', -1234567.89],
  [' 12 ', 12],
  ['１２．５', 12.5],
  ['.5', 0.5],
  ['1,23', undefined],
  ['1.234,56', undefined],
  ['12abc', undefined],
  ['.', undefined],
  ['', undefined],
])('%j is the number %s', (text, number) => {
  expect(parseNumberText(text)).toBe(number)
})
