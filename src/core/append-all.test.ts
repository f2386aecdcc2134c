/*
 * Checks that a very long list is appended whole and in order.
 */
import { expect, it } from 'vitest'
import { appendAll } from './append-all'

it('appends more items than a call takes arguments', () => {
  // Twenty full slices of 10,000 and a last one with a single item.
  const items = Array.from({ length: 200_001 }, (_, index) => index)
  const list = [-1]
  appendAll(list, items)
  expect(list).toEqual([-1, ...items])
})
