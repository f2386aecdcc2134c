/*
 * Drives the watcher of useReturns through absences, new days and resumed apps, and counts the
 * renewals. Visibility is a plain ref and the clock is set by hand, so no test time passes.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { effectScope, nextTick, ref } from 'vue'
import { today } from '@/core/dates/today'
import { fireAppEvent } from '@/core/events'
import { useReturns } from './use-returns'

afterEach(() => vi.useRealTimers())

test('what stays open is renewed after a while and on another day, once somebody sees it', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const renew = vi.fn()
  const isShown = ref(true)
  const scope = effectScope()
  scope.run(() => useReturns(renew, { isShown: () => isShown.value }))
  const newDay = () => (today.value = new Date(Date.now()))
  const stayAway = async (minutes: number, meanwhile = () => {}) => {
    isShown.value = false
    // The watcher must note the time of leaving before the clock moves on.
    await nextTick()
    vi.setSystemTime(Date.now() + minutes * 60_000)
    meanwhile()
    await nextTick()
    await nextTick()
    isShown.value = true
    await nextTick()
    return renew.mock.calls.length
  }
  expect(await stayAway(4)).toBe(0)
  expect(await stayAway(6)).toBe(1)
  // One minute is below the limit of five, but a change while hidden sets the time of leaving to
  // 0, so the next showing renews.
  expect(await stayAway(1, newDay)).toBe(2)
  expect(await stayAway(1, () => fireAppEvent('appLifecycleStateResumed'))).toBe(3)

  // Still shown, so the new day renews at once.
  newDay()
  await nextTick()
  expect(renew).toHaveBeenCalledTimes(4)
  scope.stop()
  newDay()
  await nextTick()
  expect(renew).toHaveBeenCalledTimes(4)
})
