import { translateKey } from '@/core/translations'
import { FormulaEvaluationError } from './values'

/** About a second of work on a phone, a step being a call or a row. */
const MAX_STEPS = 5_000_000

const STEPS_PER_MILLISECOND = 5000

/** What the formula that is being calculated has done so far: none may keep the page busy. */
export const effort = {
  steps: 0,
  get isExhausted() {
    return effort.steps > MAX_STEPS
  },
  take(steps: number) {
    effort.steps += steps
    if (effort.isExhausted) {
      throw new FormulaEvaluationError(translateKey('public.formula_takes_too_long'))
    }
  },
  /** For work of which nobody can say beforehand how long it takes. */
  measure<Result>(work: () => Result): Result {
    const start = performance.now()
    const result = work()
    effort.take((performance.now() - start) * STEPS_PER_MILLISECOND)
    return result
  },
}
