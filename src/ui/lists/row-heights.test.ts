/*
 * Checks the sums of RowHeights by plain numbers, with nothing drawn. Each test follows one
 * instance through several calls, so every expectation rests on the measurements before it.
 */
import { expect, test } from 'vitest'
import { RowHeights } from './row-heights'

const keysFrom = (first: number, count: number) =>
  Array.from({ length: count }, (_, offset) => first + offset)

test('rows lie where their measured heights put them', () => {
  const heights = new RowHeights()
  heights.setRows(keysFrom(0, 5000))
  expect(heights.rowAt(3000)).toBe(30)
  expect(heights.measure(0, [50, 50, 80])).toBe(true)
  // The first measured height, 50, now stands for every unmeasured row: 5000 × 50, plus 30 for the
  // row of 80, makes 250,030.
  expect([heights.topOf(2), heights.topOf(3), heights.topOf(5000)]).toEqual([100, 180, 250_030])
  expect([-5, 0, 99.9, 100, 179, 180, 1e9].map((top) => heights.rowAt(top))).toEqual([
    0, 0, 1, 2, 2, 3, 4999,
  ])

  expect(heights.measure(1, [50, 80])).toBe(false)
  expect(heights.measure(4000, [100])).toBe(true)
  expect([heights.topOf(4000), heights.topOf(5000)]).toEqual([200_030, 250_080])
})

test('rows keep their heights when others come before them or go', () => {
  const heights = new RowHeights()
  heights.setRows(keysFrom(10, 3))
  heights.measure(0, [50, 60, 70])
  heights.setRows([8, 9, 11, 12])
  // Keys 8 and 9 are new and count as 50 each; 11 and 12 keep their 60 and 70.
  expect([2, 3, 4].map((index) => heights.topOf(index))).toEqual([100, 160, 230])
  expect(heights.findIn([7, 8, 9, 11, 12], 2)).toBe(3)
  expect(heights.findIn([7], 2)).toBeUndefined()
  heights.setRows([])
  expect([heights.rowAt(100), heights.topOf(0)]).toEqual([0, 0])
})
