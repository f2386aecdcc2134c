/** A list that has not moved for so long doesn't roll any more. */
export const restTime = 150

interface ScrollerOptions {
  /** The first row lies at the lower end, where the scroller begins. */
  fromEnd: boolean
  /** `jumped`: farther than anybody rolls in one step. */
  onScroll(options: { jumped: boolean }): void
  /** Neither does the list roll nor a finger hold it. */
  onRest(): void
}

function findScroller(element: HTMLElement) {
  let parent = element.parentElement
  while (parent && !/auto|scroll/.test(getComputedStyle(parent).overflowY)) {
    parent = parent.parentElement
  }
  return parent ?? document.documentElement
}

/** What scrolls around a list. All distances count from the list's first row on, wherever that lies. */
export class ListScroller {
  readonly element: HTMLElement
  private position = 0
  private rolling: ReturnType<typeof setTimeout> | undefined
  private touched = false
  private readonly life = new AbortController()

  constructor(
    private readonly list: HTMLElement,
    private readonly options: ScrollerOptions,
  ) {
    this.element = findScroller(list)
    this.element.style.overflowAnchor = 'none'
    const passive = { passive: true, signal: this.life.signal }
    this.element.addEventListener('scroll', () => this.follow(), passive)
    for (const type of ['touchstart', 'touchend', 'touchcancel'] as const) {
      this.element.addEventListener(type, (event) => this.touch(event), passive)
    }
  }

  close() {
    clearTimeout(this.rolling)
    this.life.abort()
  }

  get isAtRest() {
    return !this.rolling && !this.touched
  }

  /** The part of the list that is on the screen; none while the list is hidden. */
  get screen() {
    const height = this.element.clientHeight
    if (!height) return undefined
    const outer = this.element.getBoundingClientRect()
    const inner = this.list.getBoundingClientRect()
    const top = this.options.fromEnd ? inner.bottom - outer.bottom : outer.top - inner.top
    return { top, height }
  }

  scrollBy(distance: number) {
    this.element.scrollTop += this.options.fromEnd ? -distance : distance
    this.position = this.element.scrollTop
  }

  private follow() {
    const { scrollTop, clientHeight } = this.element
    const jumped = Math.abs(scrollTop - this.position) > clientHeight
    this.position = scrollTop
    clearTimeout(this.rolling)
    this.rolling = setTimeout(() => this.stopRolling(), restTime)
    this.options.onScroll({ jumped })
  }

  private stopRolling() {
    this.rolling = undefined
    if (this.isAtRest) this.options.onRest()
  }

  private touch({ touches }: TouchEvent) {
    this.touched = touches.length > 0
    if (this.isAtRest) this.options.onRest()
  }
}
