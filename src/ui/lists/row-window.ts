import { computed, onMounted, onUnmounted, onUpdated, shallowRef, watch, type Ref } from 'vue'
import { ListScroller, restTime } from './list-scroller'
import { RowHeights } from './row-heights'

/** As many as a phone shows of a module's list; how many fit shows when they are drawn. */
const firstRows = 7
/** So many rows come and go at once: each change costs something, however small it is. */
const groupSize = 6

interface Screen {
  top: number
  height: number
}

/**
 * Which rows of a long list are drawn: those on the screen and as much again before and behind.
 *
 * What one reads stays where it is when rows before it come, go or turn out higher than assumed. Setting the scroll
 * position would stop a list that still rolls, so until it rests the padding makes up for the difference.
 */
class RowWindow {
  /** `before` and `behind`: the room of the rows that aren't drawn. */
  readonly drawn = shallowRef({ first: 0, end: firstRows, before: 0, behind: 0 })
  readonly padding = computed(() => {
    const { before, behind } = this.drawn.value
    return this.fromEnd ? `${behind}px 0 ${before}px` : `${before}px 0 ${behind}px`
  })
  private readonly heights = new RowHeights()
  private list: HTMLElement | undefined
  private scroller: ListScroller | undefined
  /** How many screens of rows are drawn before and behind the one that is seen: none while the first rows appear. */
  private spare = 0
  /** How much farther from the start the rows should lie than they do. */
  private shift = 0

  constructor(private readonly fromEnd: boolean) {}

  /** `list` holds the drawn rows and nothing else. */
  open(list: HTMLElement) {
    this.list = list
    this.scroller = new ListScroller(list, {
      fromEnd: this.fromEnd,
      onScroll: ({ jumped }) => {
        // Where a jump leads there is nothing to keep in its place.
        if (jumped) this.shift = 0
        this.draw()
      },
      onRest: () => {
        this.settle()
        this.draw()
      },
    })
    this.measure()
    return this.scroller
  }

  close() {
    this.scroller?.close()
    this.scroller = undefined
  }

  setRows(keys: readonly unknown[]) {
    const { heights, screen } = this
    const firstSeen = heights.rowAt(screen?.top ?? 0)
    const before = heights.topOf(firstSeen)
    // Whoever looks at the start sees what comes there.
    const place = screen && screen.top > 0 ? heights.findIn(keys, firstSeen) : undefined
    // Not before the browser has painted those that are seen.
    if (!heights.count && keys.length) setTimeout(() => this.drawSpareRows(), restTime)
    heights.setRows(keys)
    this.shift = place === undefined ? 0 : this.shift + heights.topOf(place) - before
    this.draw()
  }

  /** Takes the heights of the rows as they have been drawn. */
  measure() {
    const { heights, screen } = this
    if (!screen || !this.list) return
    const rows = [...this.list.children].map((row) => row.getBoundingClientRect().height)
    const firstSeen = heights.rowAt(screen.top)
    const before = heights.topOf(firstSeen)
    const changed = heights.measure(this.drawn.value.first, this.fromEnd ? rows.toReversed() : rows)
    if (changed && screen.top > 0) this.shift += heights.topOf(firstSeen) - before
    this.settle()
    if (changed) this.draw()
  }

  draw() {
    const { heights, screen } = this
    if (!screen) return
    const { first, end } = this.rowsAround(screen)
    const before = heights.topOf(first) - this.shift
    const behind = heights.topOf(heights.count) - heights.topOf(end)
    const now = this.drawn.value
    const isSame = now.first === first && now.end === end && now.before === before
    // What lies far behind shows only in the scroll bar, so the next rows may correct it. After the last one none come.
    const isClose = behind ? Math.abs(now.behind - behind) < screen.height : !now.behind
    if (isSame && isClose) return
    this.drawn.value = { first, end, before, behind }
  }

  /** Brings a row into the middle of the screen, as far as the list reaches. */
  scrollToRow(index: number) {
    this.shift = 0
    const { heights, screen } = this
    if (!screen) return
    const middle = (heights.topOf(index) + heights.topOf(index + 1)) / 2
    this.scroller?.scrollBy(middle - screen.top - screen.height / 2)
  }

  /** Seen from where the rows should lie. */
  private get screen(): Screen | undefined {
    const screen = this.scroller?.screen
    return screen && { ...screen, top: screen.top + this.shift }
  }

  private rowsAround({ top, height }: Screen) {
    const { heights, spare, shift } = this
    const group = spare ? groupSize : 1
    let first = heights.rowAt(top - spare * height)
    first -= first % group
    // Rows for which there is no room yet come when the list rests.
    while (first < heights.count && heights.topOf(first) < shift) first += 1
    const last = heights.rowAt(top + (1 + spare) * height)
    return { first, end: Math.min(last + group - (last % group), heights.count) }
  }

  private drawSpareRows() {
    this.spare = 1
    this.draw()
  }

  /** Scrolls by what the padding has made up for. */
  private settle() {
    if (!this.shift || !this.list || !this.scroller?.isAtRest) return
    const distance = this.shift
    this.shift = 0
    const { drawn } = this
    drawn.value = { ...drawn.value, before: this.heights.topOf(drawn.value.first) }
    // At once, so that there is room to scroll.
    this.list.style.padding = this.padding.value
    this.scroller.scrollBy(distance)
  }
}

/**
 * Tells which rows of a long list must be drawn. `body` holds the drawn rows and nothing else; its `padding` stands for
 * the others. It may lie anywhere in something that scrolls. `fromEnd`: the first row lies at the lower end of a scroller
 * that begins there.
 */
export function useRowWindow(
  body: Readonly<Ref<HTMLElement | null>>,
  rowKeys: () => readonly unknown[],
  { fromEnd = false } = {},
) {
  const rows = new RowWindow(fromEnd)
  watch(rowKeys, (keys) => rows.setRows(keys), { immediate: true })

  const resizing = new ResizeObserver(() => {
    rows.measure()
    rows.draw()
  })
  onMounted(() => {
    if (!body.value) return
    const scroller = rows.open(body.value)
    resizing.observe(body.value)
    resizing.observe(scroller.element)
  })
  onUpdated(() => rows.measure())
  onUnmounted(() => {
    rows.close()
    resizing.disconnect()
  })
  return {
    drawn: rows.drawn,
    padding: rows.padding,
    scrollToRow: (index: number) => rows.scrollToRow(index),
  }
}
