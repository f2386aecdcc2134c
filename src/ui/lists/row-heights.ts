/** Of a row before any was measured. Too low, and a list would begin with more rows than it shows. */
const guessedHeight = 100

/** Where the rows of a long list lie: measured ones exactly, the others as if they were as high as the first measured one. */
export class RowHeights {
  // Added up on every frame of a scroll, hence the arrays of plain numbers. 0: not measured.
  private heights = new Float64Array()
  private tops = new Float64Array(1)
  private usualHeight = 0

  get count() {
    return this.heights.length
  }

  resize(count: number) {
    const known = this.heights.subarray(0, count)
    this.heights = new Float64Array(count)
    this.heights.set(known)
    this.tops = new Float64Array(count + 1)
    this.addUp(0)
  }

  /** Takes the heights of rows that follow each other; true when one differs from what was assumed. */
  measure(first: number, heights: readonly number[]) {
    const isFirst = !this.usualHeight
    if (isFirst) this.usualHeight = heights[0] ?? 0
    const changed = heights.findIndex((height, offset) => height !== this.heights[first + offset])
    if (changed < 0) return false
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
