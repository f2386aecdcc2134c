/*
 * Checks on fake timers what the tab bar tells about taps: switches through a synchronous watcher,
 * double taps through an app event.
 */
import { expect, test, vi } from 'vitest'
import { watch } from 'vue'
import { onAppEvent } from '@/core/events'
import { TabBarNavDoubleTap } from '@/core/events/tab-bar-nav'
import { HomeTabBar } from './home-tabs'

test('a tap switches the tab once; the second of two quick ones is told as such', async () => {
  vi.useFakeTimers()
  const told: string[] = []
  onAppEvent(TabBarNavDoubleTap, ({ tab }) => told.push(`${tab} twice`))
  const bar = new HomeTabBar()
  watch(
    () => bar.current,
    (to, from) => told.push(`${from} to ${to}`),
    { flush: 'sync' },
  )
  bar.tap('modules')
  vi.advanceTimersByTime(299)
  bar.tap('modules')
  vi.advanceTimersByTime(300)
  bar.tap('modules')
  bar.tap('person')
  // Events arrive only after the running code, so 'modules twice' comes last although that tap
  // came before the one on 'person'.
  await Promise.resolve()
  expect(told).toEqual(['workspace to modules', 'modules to person', 'modules twice'])
  vi.useRealTimers()
})
