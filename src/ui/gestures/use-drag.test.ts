// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import { DragSpeed, swipeOf, useDrag } from './use-drag'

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
  // The distance must be greater than 80, so 81 goes on and 80 doesn't. At more than 300 px a
  // second the limit drops to 25, which 30 passes and 20 does not.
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
  // Moves count for less than 100 ms: those at 200, 240 and 280 are left, and 40 px in 80 ms make
  // 500 px a second. At 400 the last move is 120 ms old, so nothing is left to measure.
  expect(speed.at(280)).toBe(500)
  expect(speed.at(400)).toBe(0)
})

test('a mouse that was let go elsewhere draws nothing', () => {
  const onMove = vi.fn()
  const { byPointer } = useDrag({ takes: () => true, onMove, onRelease() {} })
  const row = document.createElement('div')
  row.setPointerCapture = () => {}
  const text = row.appendChild(document.createElement('span'))
  for (const [type, listener] of Object.entries(byPointer)) {
    row.addEventListener(type, listener as EventListener)
  }
  const tell = (type: string, clientX: number, target = text) =>
    target.dispatchEvent(new PointerEvent(type, { clientX, bubbles: true, isPrimary: true }))

  tell('pointerdown', 100)
  // Leaving the row clears the start, so the next move has nothing to be measured from.
  tell('pointerleave', 104, row)
  tell('pointermove', 50)
  expect(onMove).not.toHaveBeenCalled()
  tell('pointerdown', 100)
  // 50 px is beyond the 8 px that still count as rest, so the drag begins and is told at once.
  tell('pointermove', 50)
  expect(onMove).toHaveBeenCalledOnce()
})
