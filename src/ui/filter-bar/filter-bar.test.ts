// @vitest-environment jsdom
import { createApp, h, nextTick } from 'vue'
import { expect, test, vi } from 'vitest'
import FilterBar from './FilterBar.vue'
import type { ListFilter } from './list-filter'
import { OptionMenu } from './option-menu'
import { createOptionTreeNode } from './option-tree'
import OptionMenuList from './OptionMenuList.vue'

// The surrounding element stands for whatever else listens to Escape. The first press is used up
// by the open panel and must not bubble to it; the second finds nothing open and passes through.
test('Escape closes the open panel before what lies around the bar', async () => {
  const filter: ListFilter = {
    title: 'Directory',
    restore: async () => {},
    toQuery: () => ({}),
    panel: () => h('p'),
  }
  const onKeydown = vi.fn()
  const place = document.createElement('div')
  const app = createApp(() => h('div', { onKeydown }, h(FilterBar, { filters: [filter] })))
  app.mount(place)
  const tab = place.querySelector('button')
  const pressEscape = () =>
    tab?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }))

  tab?.click()
  // Vue writes the changed attribute to the DOM only with the next tick.
  await nextTick()
  expect(tab?.getAttribute('aria-expanded')).toBe('true')
  pressEscape()
  await nextTick()
  expect(tab?.getAttribute('aria-expanded')).toBe('false')
  expect(onKeydown).not.toHaveBeenCalled()
  pressEscape()
  expect(onKeydown).toHaveBeenCalledOnce()
  app.unmount()
})

// The menu outlives each mounted list, and `customising` is kept in the menu, so a switch left on
// would show up in the next list.
test('whoever leaves a panel while choosing his default begins anew the next time', () => {
  const menu = new OptionMenu([createOptionTreeNode({ name: 'Today' })], 'list.range')
  // Reads the state before the click, then switches it on and unmounts without choosing. The
  // second call thus tells whether the first left anything behind.
  const isCustomising = () => {
    const place = document.createElement('div')
    const app = createApp(OptionMenuList, { menu })
    app.mount(place)
    const button = place.querySelector<HTMLElement>('.customise-button')
    const pressed = button?.getAttribute('aria-pressed')
    button?.click()
    app.unmount()
    return pressed
  }
  expect([isCustomising(), isCustomising()]).toEqual(['false', 'false'])
})
