// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import { createApp, h, nextTick } from 'vue'
import ListFrame from './ListFrame.vue'
import { PagedRows } from './paged-rows'

// jsdom has none. This one never calls back, so nothing here happens because something came into
// sight.
vi.stubGlobal(
  'IntersectionObserver',
  class {
    observe() {}
    disconnect() {}
  },
)
HTMLElement.prototype.scrollTo = function (this: HTMLElement) {
  this.scrollTop = 0
}
// jsdom lays nothing out and would answer 0. With 600, followScroll draws the line at 300 px: 200
// is still at the start, 900 is not.
vi.spyOn(HTMLElement.prototype, 'clientHeight', 'get').mockReturnValue(600)

test.each([
  ['can be refreshed', false],
  ['keeps what is chosen in it', true],
])('a list %s', (_, isFixed) => {
  const list = new PagedRows<unknown>({ rowKey: Number, isFixed, query: async () => [] })
  const place = document.createElement('div')
  const app = createApp(() => h(ListFrame, { list }))
  app.mount(place)
  expect(place.querySelector('.refresh') === null).toBe(isFixed)
  app.unmount()
})

test('a new message comes into sight, unless one has gone far back', async () => {
  const list = new PagedRows<unknown>({ rowKey: Number, fromEnd: true, query: async () => [] })
  const place = document.createElement('div')
  const app = createApp(() => h(ListFrame, { list }))
  app.mount(place)
  const scroller = place.querySelector('.scroller')
  if (!scroller) throw new Error('nothing scrolls')
  for (const [scrollTop, isAtStart] of [
    [-200, true],
    [-900, false],
  ] as const) {
    scroller.scrollTop = scrollTop
    scroller.dispatchEvent(new Event('scroll'))
    expect(list.isAtStart).toBe(isAtStart)
    // The number is its own key and is not in the list yet, so putRow adds a row instead of
    // replacing one.
    list.putRow(scrollTop)
    await nextTick()
    await nextTick()
    expect(scroller.scrollTop).toBe(isAtStart ? 0 : scrollTop)
  }
  app.unmount()
})

test('a list goes to its end when the user has added something there', async () => {
  // Without a height the end would lie at 0 like the start, and the two could not be told apart.
  const height = vi.spyOn(HTMLElement.prototype, 'scrollHeight', 'get').mockReturnValue(4000)
  const list = new PagedRows<unknown>({ rowKey: Number, query: async () => [] })
  const place = document.createElement('div')
  const app = createApp(() => h(ListFrame, { list }))
  app.mount(place)
  list.replaceAll([1, 2])
  await nextTick()
  // Rows that merely arrive leave the position alone; it is showAddition, by raising `additions`,
  // that sends the list to its end.
  expect(place.querySelector('.scroller')?.scrollTop).toBe(0)
  list.showAddition()
  await nextTick()
  expect(place.querySelector('.scroller')?.scrollTop).toBe(4000)
  app.unmount()
  height.mockRestore()
})
