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

/**
 * Tells which rows of a long list must be drawn: those on the screen and as much again above and below. `body` holds the
 * drawn rows and nothing else; its paddings stand for the others. It may lie anywhere in something that scrolls.
 */
export function useRowWindow(body: Ref<HTMLElement | null>, count: () => number) {
  const heights = new RowHeights()
  const drawn = shallowRef({ first: 0, end: firstRows, above: 0, below: 0 })
  let scroller: HTMLElement | undefined

  /** The part of the list that is on the screen; none while the list is hidden. */
  function findScreen() {
    const height = scroller?.clientHeight
    if (!body.value || !scroller || !height) return undefined
    const top = scroller.getBoundingClientRect().top - body.value.getBoundingClientRect().top
    return { top, height }
  }

  function draw() {
    const screen = findScreen()
    if (!screen) return
    const first = heights.rowAt(screen.top - screen.height)
    const end = Math.min(heights.rowAt(screen.top + 2 * screen.height) + 1, count())
    const above = heights.topOf(first)
    const below = heights.topOf(count()) - heights.topOf(end)
    const now = drawn.value
    const isSame = now.first === first && now.end === end && now.above === above
    // What lies far below shows only in the scroll bar, so the next rows may correct it.
    if (isSame && Math.abs(now.below - below) < screen.height) return
    drawn.value = { first, end, above, below }
  }

  function measure() {
    const screen = findScreen()
    if (!screen || !scroller || !body.value) return
    const rows = [...body.value.children].map((row) => row.getBoundingClientRect())
    const firstSeen = heights.rowAt(screen.top)
    const before = heights.topOf(firstSeen)
    if (
      !heights.measure(
        drawn.value.first,
        rows.map(({ height }) => height),
      )
    )
      return
    // Rows above the screen that are higher than assumed must not push down what one reads.
    const moved = heights.topOf(firstSeen) - before
    if (moved && screen.top > 0) scroller.scrollTop += moved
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

  /** Brings a row into the middle of the screen, as far as the list reaches. */
  function scrollToRow(index: number) {
    const screen = findScreen()
    if (!screen || !scroller) return
    const middle = (heights.topOf(index) + heights.topOf(index + 1)) / 2
    scroller.scrollTop += middle - screen.top - screen.height / 2
  }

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
    measure()
  })
  onUpdated(measure)
  onUnmounted(() => {
    scroller?.removeEventListener('scroll', draw)
    resizing.disconnect()
  })
  return { drawn, scrollToRow }
}
