import { debugLog } from '@/core/log'

interface Dependent {
  /** The field that it fills. */
  targetReference: string
  /** The formulas whose results it reads, without itself. */
  prerequisites: readonly Dependent[]
}

/**
 * Puts each formula behind those whose results it reads. Two that read each other keep their order; the
 * formulas of a longer circle come last.
 */
export function sortFormulas<Formula extends Dependent>(formulas: readonly Formula[]): Formula[] {
  const sorted: Formula[] = []
  const taken = new Set<Dependent>()
  let waiting = formulas

  /** Answers whether there were any. */
  const take = (isReady: (formula: Formula) => boolean, remark = '') => {
    const ready = waiting.filter(isReady)
    if (remark && ready.length) debugLog(remark, ...ready.map((formula) => formula.targetReference))
    sorted.push(...ready)
    for (const formula of ready) taken.add(formula)
    waiting = waiting.filter((formula) => !taken.has(formula))
    return ready.length > 0
  }
  const isFree = ({ prerequisites }: Formula) => prerequisites.every((other) => taken.has(other))
  const isFreeButForPairs = (formula: Formula) =>
    formula.prerequisites.every(
      (other) => taken.has(other) || other.prerequisites.includes(formula),
    )

  while (take(isFree) || take(isFreeButForPairs, '循环依赖的公式：'));
  take(() => true, '计算不出关系的公式(可能会导致计算顺序不正确)：')
  return sorted
}
