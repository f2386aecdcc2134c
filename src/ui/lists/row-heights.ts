/** Of a row before any was measured. Too low, and a list would begin with more rows than it shows. */
const guessedHeight = 100

/** Where the rows of a long list lie: measured ones exactly, the others as if they were as high as the first measured one. */
export class RowHeights {
  private keys: readonly unknown[] = []
  // Added up on every frame of a scroll, hence the arrays of plain numbers. 0: not measured.
  private heights = new Float64Array()
  private tops = new Float64Array(1)
  private usualHeight = 0

  get count() {
    return this.keys.length
  }

  /** Rows may come, go and move; their keys tell whose heights are known. */
  setRows(keys: readonly unknown[]) {
    const known = new Map<unknown, number>()
    this.heights.forEach((height, index) => height && known.set(this.keys[index], height))
    this.keys = keys
    this.heights = Float64Array.from(keys, (key) => known.get(key) ?? 0)
    this.tops = new Float64Array(keys.length + 1)
    this.addUp(0)
  }

  /** Takes the heights of rows that follow each other; true when one differs from what was assumed. */
  measure(first: number, heights: readonly number[]) {
    const isFirst = !this.usualHeight
    if (isFirst) this.usualHeight = heights[0] ?? 0
    const changed = heights.findIndex((height, offset) => height !== this.heights[first + offset])
    if (changed < 0 || first + heights.length > this.count) return false
    this.heights.set(heights, first)
    this.addUp(isFirst ? 0 : first + changed)
    return true
  }

  /** For the row after the last one: the end of all. */
  topOf(index: number) {
    return this.tops[Math.min(index, this.count)] ?? 0
  }

  /** The row that lies at that distance from the top. */
  rowAt(distance: number) {
    let low = 0
    let high = this.count - 1
    while (low < high) {
      const middle = (low + high + 1) >> 1
      if (this.topOf(middle) <= distance) low = middle
      else high = middle - 1
    }
    return low
  }

  /** The first row, from a known one on, that other rows still have; answers its new place. */
  findIn(keys: readonly unknown[], from: number) {
    const places = new Map(keys.map((key, index) => [key, index]))
    const kept = this.keys.slice(from).find((key) => places.has(key))
    return places.get(kept)
  }

  private addUp(from: number) {
    const { heights, tops } = this
    const usualHeight = this.usualHeight || guessedHeight
    let top = tops[from] ?? 0
    for (let index = from; index < heights.length; index += 1) {
      top += heights[index] || usualHeight
      tops[index + 1] = top
    }
  }
}
