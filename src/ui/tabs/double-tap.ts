const longestPause = 300

/** Tells the second of two quick taps on the same thing. */
export class DoubleTap<Target> {
  private last: { target: Target; time: number } | undefined

  /** Called for each tap. */
  isSecond(target: Target) {
    const time = performance.now()
    const second = this.last?.target === target && time - this.last.time < longestPause
    this.last = { target, time }
    return second
  }
}
