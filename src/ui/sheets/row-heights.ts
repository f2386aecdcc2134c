/** Where the rows of a long list lie: measured ones exactly, the others as high as the first measured one. */
export class RowHeights {
  private heights: (number | undefined)[] = []
  /** The top of each row, and the end of the last. */
  private tops = [0]
  private usualHeight = 48

  resize(count: number) {
    this.heights.length = count
    this.addUp()
  }

  /** True when a height differs from what was assumed. */
  measure(measured: Iterable<readonly [index: number, height: number]>) {
    let changed = false
    for (const [index, height] of measured) {
      if (!height || this.heights[index] === height) continue
      if (this.heights.every((known) => known === undefined)) this.usualHeight = height
      this.heights[index] = height
      changed = true
    }
    if (changed) this.addUp()
    return changed
  }

  topOf(index: number) {
    return this.tops[Math.min(index, this.heights.length)] ?? 0
  }

  /** The row that lies at that distance from the top. */
  rowAt(distance: number) {
    let low = 0
    let high = this.heights.length - 1
    while (low < high) {
      const middle = (low + high + 1) >> 1
      if (this.topOf(middle) <= distance) low = middle
      else high = middle - 1
    }
    return low
  }

  private addUp() {
    let top = 0
    this.tops = [0]
    for (let index = 0; index < this.heights.length; index++) {
      top += this.heights[index] ?? this.usualHeight
      this.tops.push(top)
    }
  }
}
