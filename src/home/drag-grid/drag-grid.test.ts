// @vitest-environment jsdom
import { expect, it, vi } from 'vitest'
import { createApp, h } from 'vue'
import DragReorderGrid from './DragReorderGrid.vue'

/**
 * Width and height of every item in pixels; index 4, the "e", lies at [100, 100].
 */
const side = 100
/** Three beside each other. */
const placeOf = (index: number) => [(index % 3) * side, Math.floor(index / 3) * side] as const

/**
 * jsdom lays nothing out and would give 0 for every offset, so the place is worked out from the
 * element's position among its siblings.
 */
function placeOfElement(element: HTMLElement) {
  return placeOf([...(element.parentElement?.children ?? [])].indexOf(element))
}

const { prototype } = HTMLElement
vi.spyOn(prototype, 'offsetWidth', 'get').mockReturnValue(side)
vi.spyOn(prototype, 'offsetHeight', 'get').mockReturnValue(side)
vi.spyOn(prototype, 'offsetLeft', 'get').mockImplementation(function (this: HTMLElement) {
  return placeOfElement(this)[0]
})
vi.spyOn(prototype, 'offsetTop', 'get').mockImplementation(function (this: HTMLElement) {
  return placeOfElement(this)[1]
})
vi.spyOn(prototype, 'getBoundingClientRect').mockReturnValue(new DOMRect(0, 0, 300, 300))

// a b c
// d e f
// g
it.each([
  ['a', 'over another one', [110, 110], ['e']],
  ['g', 'up over another one', [90, 10], ['b']],
  ['a', 'beside the last one', [110, 200], ['e']],
  ['a', 'below all of them', [200, 500], ['f']],
  ['g', 'beside its own place', [100, 200], []],
] as const)('%s dragged %s', (letter, _, end, targets) => {
  const items = [...'abcdefg']
  const objects = items.map((name) => ({ name }))
  const onMove = vi.fn()
  const page = document.body.appendChild(document.createElement('div'))
  // The move is only recorded and the items stay as they are, so the places hold during the whole
  // drag.
  const app = createApp(() => h(DragReorderGrid, { items: objects, onMove }, { default: () => '' }))
  app.mount(page)
  const point = (type: string, [clientX, clientY]: readonly [number, number]) =>
    new PointerEvent(type, { clientX, clientY, isPrimary: true, pointerType: 'mouse' })
  const index = items.indexOf(letter)
  // The pointer takes the item at its upper left corner, so the end point is also where that
  // corner arrives. For "g" this is [90, 10]: the pointer is within "a", but the corner is closest
  // to that of "b" at [100, 0].
  page.querySelectorAll('.item')[index]?.dispatchEvent(point('pointerdown', placeOf(index)))
  // Another finger leaves the screen.
  window.dispatchEvent(new PointerEvent('pointerup', { pointerId: 2 }))
  window.dispatchEvent(point('pointermove', end))
  app.unmount()
  expect(onMove.mock.calls.map(([, target]) => target.name)).toEqual(targets)
})
