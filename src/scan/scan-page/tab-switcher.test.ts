/*
 * Checks on a fake clock that a tab change needs both readiness and enough time.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { ScanTabSwitcher } from './tab-switcher'

beforeEach(() => {
  vi.useFakeTimers()
  return () => vi.useRealTimers()
})

test('changes tabs when the camera is ready and had its time', () => {
  const switcher = new ScanTabSwitcher()
  const selectAfter = (milliseconds: number, index: number) => {
    vi.advanceTimersByTime(milliseconds)
    switcher.select(index)
    return switcher.currentIndex
  }

  switcher.ready = true
  // Refused at 1000 ms, accepted at 1001.
  expect(selectAfter(1000, 1)).toBe(0)
  expect(selectAfter(1, 1)).toBe(1)
  expect(selectAfter(5000, 2)).toBe(1)
  switcher.ready = true
  // Needs no new wait after `ready`: 5000 ms have passed since the last change.
  expect(selectAfter(0, 2)).toBe(2)
  switcher.ready = true
  expect(selectAfter(500, 0)).toBe(2)
})
