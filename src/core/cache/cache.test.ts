/*
 * Exercises the cache under fake timers, which move both the clock that decides expiry and the
 * interval that sweeps. The tests of its size fill it with numbered keys that expire in the order
 * of their numbers, so the lowest key still present tells how many a trim has removed.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { ExpiringCache } from '.'

const SWEEP = 30_000
let cache: ExpiringCache

beforeEach(() => {
  vi.useFakeTimers()
  cache = new ExpiringCache()
})

/** Fills the cache; what has the higher number expires later. */
function fill(from: number, to: number) {
  for (let i = from; i < to; i++) cache.putCachedValueFor(`${i}`, i, 1000 + i)
}
const firstKept = () =>
  Array.from({ length: 1001 }, (_, i) => i).find((i) => cache.getCachedValue(`${i}`) !== undefined)

it('forgets a value when its time is over', () => {
  cache.putCachedValueFor('none', 1, 0)
  cache.putCachedValueFor('short', 2, 10)
  cache.putCachedValue('week', 3)
  expect(['none', 'short', 'week'].map((key) => cache.getCachedValue(key))).toEqual([
    undefined,
    2,
    3,
  ])
  vi.advanceTimersByTime(10_000)
  expect(cache.getCachedValue('short')).toBeUndefined()
  // One second before the week is over. At its very end expiry equals the current time, and the
  // value no longer counts.
  vi.advanceTimersByTime(7 * 24 * 3_600_000 - 11_000)
  expect(cache.getCachedValue('week')).toBe(3)
  vi.advanceTimersByTime(1000)
  expect(cache.getCachedValue('week')).toBeUndefined()
})

it('makes room for the 1001st value by what expires first', () => {
  fill(0, 1000)
  expect(firstKept()).toBe(0)
  fill(1000, 1001)
  // Going over 1000 trims down to 900 at once: 1001 - 900 = 101 entries go, keys 0 to 100.
  expect(firstKept()).toBe(101)
})

it('trims a nearly full cache in the first sweep and then in every third', () => {
  fill(0, 950)
  vi.advanceTimersByTime(SWEEP)
  // The countdown starts at 0, so the first sweep already trims: from 950 to 900, without keys 0
  // to 49.
  expect(firstKept()).toBe(50)
  fill(950, 960)
  vi.advanceTimersByTime(2 * SWEEP)
  // The trim has set the countdown to 3, so two sweeps leave all 910 entries alone; the third
  // removes the 10 that expire first.
  expect(firstKept()).toBe(50)
  vi.advanceTimersByTime(SWEEP)
  expect(firstKept()).toBe(60)
})

it('rests while it is empty', () => {
  fill(0, 3)
  cache.clearExpiringCache()
  vi.advanceTimersByTime(SWEEP)
  expect(vi.getTimerCount()).toBe(0)
})
