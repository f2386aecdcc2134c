/*
 * Checks the interpolation between tabs and its limits.
 */
import { expect, test } from 'vitest'
import { valueBetween } from './tab-geometry'

// At 2.5 the value is 50 + (100 - 50) * 0.5 = 75; -1 and 9 are held at the first and last tab.
test.each([
  [1, 20],
  [2.5, 75],
  [-1, 0],
  [9, 100],
])('position %d gives %d', (position, value) => {
  expect(valueBetween([0, 20, 50, 100], position)).toBe(value)
})

test('no tabs', () => expect(valueBetween([], 1)).toBe(0))
