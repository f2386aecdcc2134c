import { expect, test, vi } from 'vitest'
import { onAppEvent } from '@/core/events'
import { HomeTabBar, TabBarNavDoubleTap, TabSwitchEvent } from './home-tabs'

test('a tap switches the tab once; the second of two quick ones is told as such', async () => {
  vi.useFakeTimers()
  const told: string[] = []
  onAppEvent(TabSwitchEvent, ({ from, to }) => told.push(`${from} to ${to}`))
  onAppEvent(TabBarNavDoubleTap, ({ tab }) => told.push(`${tab} twice`))
  const bar = new HomeTabBar()
  bar.tap('modules')
  vi.advanceTimersByTime(299)
  bar.tap('modules')
  vi.advanceTimersByTime(300)
  bar.tap('modules')
  bar.tap('person')
  await Promise.resolve()
  expect(told).toEqual(['workspace to modules', 'modules twice', 'modules to person'])
  vi.useRealTimers()
})
