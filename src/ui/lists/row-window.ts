import { computed, onMounted, onUnmounted, onUpdated, shallowRef, watch, type Ref } from 'vue'
import { RowHeights } from './row-heights'

/** As many as a phone shows of a module's list; how many fit shows when they are drawn. */
const firstRows = 7
/** So many rows come and go at once: each change costs something, however small it is. */
const groupSize = 6
/** A list that has not moved for so long doesn't roll any more. */
const restTime = 150

function findScroller(element: HTMLElement) {
  let parent = element.parentElement
  while (parent && !/auto|scroll/.test(getComputedStyle(parent).overflowY)) {
    parent = parent.parentElement
  }
  return parent ?? document.documentElement
}

/**
 * Tells which rows of a long list must be drawn: those on the screen and as much again before and behind. `body` holds
 * the drawn rows and nothing else; its `padding` stands for the others. It may lie anywhere in something that scrolls.
 * `fromEnd`: the first row lies at the lower end of a scroller that begins there.
 *
 * What one reads stays where it is when rows before it come, go or turn out higher than assumed. Setting the scroll
 * position would stop a list that still rolls, so until it rests the padding makes up for the difference.
 */
export function useRowWindow(
  body: Ref<HTMLElement | null>,
  rowKeys: () => readonly unknown[],
  { fromEnd = false } = {},
) {
  const heights = new RowHeights()
  const drawn = shallowRef({ first: 0, end: firstRows, before: 0, behind: 0 })
  const padding = computed(() => {
    const { before, behind } = drawn.value
    return fromEnd ? `${behind}px 0 ${before}px` : `${before}px 0 ${behind}px`
  })
  let scroller: HTMLElement | undefined
  /** How many screens of rows are drawn before and behind the one that is seen: none while the first rows appear. */
  let spare = 0
  /** How much farther from the start the rows should lie than they do. */
  let shift = 0
  let position = 0
  let rolling: ReturnType<typeof setTimeout> | undefined
  let touched = false

  /** The part of the list that is on the screen; none while the list is hidden. */
  function findScreen() {
    const height = scroller?.clientHeight
    if (!body.value || !scroller || !height) return undefined
    const outer = scroller.getBoundingClientRect()
    const inner = body.value.getBoundingClientRect()
    const scrolled = fromEnd ? inner.bottom - outer.bottom : outer.top - inner.top
    return { top: scrolled + shift, height }
  }

  function draw() {
    const screen = findScreen()
    if (!screen) return
    let first = heights.rowAt(screen.top - spare * screen.height)
    const group = spare ? groupSize : 1
    first -= first % group
    // Rows for which there is no room yet come when the list rests.
    while (first < heights.count && heights.topOf(first) < shift) first += 1
    const last = heights.rowAt(screen.top + (1 + spare) * screen.height)
    const end = Math.min(last + group - (last % group), heights.count)
    const before = heights.topOf(first) - shift
    const behind = heights.topOf(heights.count) - heights.topOf(end)
    const now = drawn.value
    const isSame = now.first === first && now.end === end && now.before === before
    // What lies far behind shows only in the scroll bar, so the next rows may correct it.
    if (isSame && Math.abs(now.behind - behind) < screen.height) return
    drawn.value = { first, end, before, behind }
  }

  function drawSpareRows() {
    spare = 1
    draw()
  }

  function scrollBy(distance: number) {
    if (!scroller) return
    scroller.scrollTop += fromEnd ? -distance : distance
    position = scroller.scrollTop
  }

  function settle() {
    if (!shift || rolling || touched || !body.value) return
    const distance = shift
    shift = 0
    drawn.value = { ...drawn.value, before: heights.topOf(drawn.value.first) }
    // At once, so that there is room to scroll.
    body.value.style.padding = padding.value
    scrollBy(distance)
  }

  function measure() {
    const screen = findScreen()
    if (!screen || !body.value) return
    const rows = [...body.value.children].map((row) => row.getBoundingClientRect().height)
    const firstSeen = heights.rowAt(screen.top)
    const before = heights.topOf(firstSeen)
    const changed = heights.measure(drawn.value.first, fromEnd ? rows.toReversed() : rows)
    if (changed && screen.top > 0) shift += heights.topOf(firstSeen) - before
    settle()
    if (changed) draw()
  }

  watch(
    rowKeys,
    (keys) => {
      const screen = findScreen()
      const firstSeen = heights.rowAt(screen?.top ?? 0)
      const before = heights.topOf(firstSeen)
      // Whoever looks at the start sees what comes there.
      const place = screen && screen.top > 0 ? heights.findIn(keys, firstSeen) : undefined
      // Not before the browser has painted those that are seen.
      if (!heights.count && keys.length) setTimeout(drawSpareRows, restTime)
      heights.setRows(keys)
      shift = place === undefined ? 0 : shift + heights.topOf(place) - before
      draw()
    },
    { immediate: true },
  )

  /** Brings a row into the middle of the screen, as far as the list reaches. */
  function scrollToRow(index: number) {
    shift = 0
    const screen = findScreen()
    if (!screen) return
    const middle = (heights.topOf(index) + heights.topOf(index + 1)) / 2
    scrollBy(middle - screen.top - screen.height / 2)
  }

  function follow() {
    if (!scroller) return
    // Nobody rolls as far as that in one step; where a jump leads there is nothing to keep in its place.
    if (Math.abs(scroller.scrollTop - position) > scroller.clientHeight) shift = 0
    position = scroller.scrollTop
    clearTimeout(rolling)
    rolling = setTimeout(rest, restTime)
    draw()
  }

  function rest() {
    rolling = undefined
    settle()
    draw()
  }

  function touch({ touches }: TouchEvent) {
    touched = touches.length > 0
    if (!touched && !rolling) rest()
  }

  const resizing = new ResizeObserver(() => {
    measure()
    draw()
  })
  const life = new AbortController()
  onMounted(() => {
    if (!body.value) return
    scroller = findScroller(body.value)
    scroller.style.overflowAnchor = 'none'
    const options = { passive: true, signal: life.signal }
    scroller.addEventListener('scroll', follow, options)
    scroller.addEventListener('touchstart', touch, options)
    scroller.addEventListener('touchend', touch, options)
    scroller.addEventListener('touchcancel', touch, options)
    resizing.observe(body.value)
    resizing.observe(scroller)
    measure()
  })
  onUpdated(measure)
  onUnmounted(() => {
    clearTimeout(rolling)
    life.abort()
    resizing.disconnect()
  })
  return { drawn, padding, scrollToRow }
}
