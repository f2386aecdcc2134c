import { FormulaDesignError } from './values'

/** About a second of work on a phone, a step being a call or a row. */
const MAX_STEPS = 5_000_000

/** What the formula that is being calculated has done so far: none may keep the page busy. */
export const effort = {
  steps: 0,
  get isExhausted() {
    return this.steps > MAX_STEPS
  },
  take(steps: number) {
    effort.steps += steps
    if (effort.steps > MAX_STEPS) {
      throw new FormulaDesignError('it takes too long, and is given up')
    }
  },
}
