import { expect, test } from 'vitest'
import { DragSpeed, swipeOf } from './use-drag'

test.each([
  ['drawn far enough', { distance: 81, speed: 0 }, 'down'],
  ['not drawn far enough', { distance: 80, speed: 200 }, undefined],
  ['flicked', { distance: 30, speed: 400 }, 'down'],
  ['flicked the other way', { distance: -30, speed: -400 }, 'up'],
  ['just touched by a fast finger', { distance: 20, speed: 900 }, undefined],
  ['drawn far and flicked back', { distance: 200, speed: -400 }, undefined],
  ['taken away from the finger', { distance: 200, speed: 0, cancelled: true }, undefined],
] as const)('what was %s goes on', (_, release, direction) => {
  const drag = { axis: 'y', drift: 0, cancelled: false, ...release } as const
  expect(swipeOf(drag, 80)).toBe(direction)
})

test('the speed of a finger is that of its last moves', () => {
  const speed = new DragSpeed()
  for (const [distance, time] of [
    [300, 0],
    [100, 200],
    [110, 240],
    [140, 280],
  ] as const) {
    speed.add({ distance, time })
  }
  expect(speed.at(280)).toBe(500)
  expect(speed.at(400)).toBe(0)
})
