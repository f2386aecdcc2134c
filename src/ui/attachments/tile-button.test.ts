// @vitest-environment jsdom
import { createApp, h } from 'vue'
import { expect, test, vi } from 'vitest'
import TileButton from './TileButton.vue'

test('letting go of the mouse after a long press is no tap', () => {
  // Comes before the press, so that the timer which tells a hold from a tap is a fake one.
  vi.useFakeTimers()
  const heard: string[] = []
  const place = document.createElement('div')
  const app = createApp(() =>
    h(TileButton, { onTap: () => heard.push('tap'), onHold: () => heard.push('hold') }),
  )
  app.mount(place)
  const press = (milliseconds: number) => {
    const button = place.querySelector('button')
    button?.dispatchEvent(new PointerEvent('pointerdown', { isPrimary: true }))
    vi.advanceTimersByTime(milliseconds)
    button?.dispatchEvent(new PointerEvent('pointerup', { isPrimary: true }))
    button?.click()
  }
  // After 600 ms the hold has been heard, and the click that follows the release must add no tap.
  press(600)
  expect(heard).toEqual(['hold'])
  // A short press afterwards is a tap again: the hold swallows its own click only.
  press(100)
  expect(heard).toEqual(['hold', 'tap'])
  app.unmount()
  vi.useRealTimers()
})
