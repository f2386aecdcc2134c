/*
 * Checks that events reach their listeners only after the firing code has gone on, in firing order
 * and by exact class.
 */
import { expect, it } from 'vitest'
import { fireAppEvent, onAppEvent } from '.'

class RecordChanged {
  constructor(readonly id: number) {}
}
class RecordRemoved extends RecordChanged {}

it('tells later, in order, and exactly those who asked for the kind', async () => {
  const heard: unknown[] = []
  // Nobody listens yet, so this one is lost rather than kept.
  fireAppEvent('agencySetting')
  const releases = [
    onAppEvent('agencySetting', () => heard.push('agencySetting')),
    onAppEvent(RecordChanged, ({ id }) => heard.push(id)),
  ]
  fireAppEvent(new RecordChanged(1))
  fireAppEvent(new RecordRemoved(2))
  fireAppEvent('agencySetting')
  fireAppEvent('quickLaunchSetting')
  fireAppEvent(new RecordChanged(3))
  expect(heard).toEqual([])
  await Promise.resolve()
  expect(heard).toEqual([1, 'agencySetting', 3])

  // Queued, but released before the microtask runs, so 4 is never heard.
  fireAppEvent(new RecordChanged(4))
  for (const release of releases) release()
  await Promise.resolve()
  expect(heard).toHaveLength(3)
})
