// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import { createApp, h, nextTick, ref } from 'vue'
import SwipeActionRow from './SwipeActionRow.vue'

// jsdom lays nothing out, so every width would be 0, and a row whose buttons have no width doesn't
// open on release.
vi.spyOn(HTMLElement.prototype, 'offsetWidth', 'get').mockReturnValue(160)
// jsdom lacks this method; an empty one lets code that captures the pointer run.
HTMLElement.prototype.setPointerCapture = () => {}

const remove = { title: 'Delete', confirmText: 'Sure?' }

test.each([
  ['keeps its question when another button changes', [remove, { title: 'Unread' }], 'Sure?', true],
  ['closes when the button that asks has gone', [{ title: 'More' }], 'More', false],
])('a renewed row %s', async (_, renewed, shown, isOpen) => {
  const actions = ref([remove, { title: 'Read' }])
  const place = document.body.appendChild(document.createElement('div'))
  const app = createApp(() => h(SwipeActionRow, { actions: actions.value }, () => 'A mail'))
  app.mount(place)
  const strip = place.querySelector<HTMLElement>('.strip')
  const shownButton = () => place.querySelector<HTMLElement>('.actions > :not(.hidden)')
  const point = (type: string, clientX: number, target: HTMLElement | null) =>
    target?.dispatchEvent(new PointerEvent(type, { clientX, isPrimary: true, bubbles: true }))

  // Draws the row 100 pixels to the left, more than a quarter of the 160 its buttons take.
  point('pointerdown', 200, strip)
  point('pointermove', 100, strip)
  point('pointerup', 100, strip)
  await nextTick()
  point('pointerdown', 0, shownButton())
  // The first tap only asks: the button shows its question instead of running the action.
  shownButton()?.click()
  await nextTick()
  expect(shownButton()?.textContent?.trim()).toBe('Sure?')

  // The new list either still holds the button titled "Delete", whose question is open, or lacks
  // it.
  actions.value = renewed
  await nextTick()
  expect(shownButton()?.textContent?.trim()).toBe(shown)
  expect(Boolean(strip?.style.transform)).toBe(isOpen)
  app.unmount()
})
