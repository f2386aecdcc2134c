import { onMounted, onUnmounted, onUpdated, shallowRef, watch, type Ref } from 'vue'
import { RowHeights } from './row-heights'

/** Enough for the first screen; how many fit shows when they are drawn. */
const firstRows = 20

function findScroller(element: HTMLElement) {
  let parent = element.parentElement
  while (parent && !/auto|scroll/.test(getComputedStyle(parent).overflowY)) {
    parent = parent.parentElement
  }
  return parent ?? document.documentElement
}

/** Where the screen begins, from the top of the first row. */
function screenTop(list: HTMLElement, view: HTMLElement) {
  return view.getBoundingClientRect().top - list.getBoundingClientRect().top
}

/**
 * Tells which rows of a long list must be drawn: those on the screen and as much again above and below. `body` holds the
 * drawn rows and nothing else; its paddings stand for the others. It may lie anywhere in something that scrolls.
 */
export function useRowWindow(body: Ref<HTMLElement | null>, count: () => number) {
  const heights = new RowHeights()
  const drawn = shallowRef({ first: 0, end: firstRows, above: 0, below: 0 })
  let scroller: HTMLElement | undefined

  function draw() {
    // Hidden lists have no measures.
    if (!body.value || !scroller?.clientHeight) return
    const top = screenTop(body.value, scroller)
    const screen = scroller.clientHeight
    const first = heights.rowAt(top - screen)
    const end = Math.min(heights.rowAt(top + 2 * screen) + 1, count())
    const above = heights.topOf(first)
    const below = heights.topOf(count()) - heights.topOf(end)
    const now = drawn.value
    if (now.first === first && now.end === end && now.above === above && now.below === below) return
    drawn.value = { first, end, above, below }
  }

  function measure() {
    if (!body.value || !scroller?.clientHeight) return
    const top = screenTop(body.value, scroller)
    const firstSeen = heights.rowAt(top)
    const before = heights.topOf(firstSeen)
    const changed = heights.measure(
      drawn.value.first,
      Array.from(body.value.children, (row) => row.getBoundingClientRect().height),
    )
    if (!changed) return
    // Rows above the screen that are higher than assumed must not push down what one reads.
    const moved = heights.topOf(firstSeen) - before
    if (moved && top > 0) scroller.scrollTop += moved
    draw()
  }

  watch(
    count,
    (rows) => {
      heights.resize(rows)
      draw()
    },
    { immediate: true },
  )

  const resizing = new ResizeObserver(() => {
    measure()
    draw()
  })
  onMounted(() => {
    if (!body.value) return
    scroller = findScroller(body.value)
    scroller.style.overflowAnchor = 'none'
    scroller.addEventListener('scroll', draw, { passive: true })
    resizing.observe(body.value)
    resizing.observe(scroller)
  })
  onUpdated(measure)
  onUnmounted(() => {
    scroller?.removeEventListener('scroll', draw)
    resizing.disconnect()
  })
  return drawn
}
