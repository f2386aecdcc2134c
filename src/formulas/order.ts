import { debugLog } from '@/core/log'

interface Dependent<Formula> {
  /** The field that it fills. */
  targetReference: string
  /** The formulas whose results it reads, without itself. */
  prerequisites: readonly Formula[]
}

/**
 * Puts each formula behind those whose results it reads. Formulas that read each other in a circle make one
 * group; whoever reads a result of the circle from outside comes behind all of it.
 */
export function sortFormulas<Formula extends Dependent<Formula>>(
  formulas: readonly Formula[],
): Formula[][] {
  const groups: Formula[][] = []
  const visited = new Map<Formula, number>()
  /** Visited, and not yet in a group. */
  const open: Formula[] = []

  /** Answers the place of the earliest open formula that this one leads back to. */
  const visit = (formula: Formula): number => {
    const own = visited.size
    visited.set(formula, own)
    open.push(formula)
    const ends = formula.prerequisites.map((other) => {
      const place = visited.get(other)
      if (place === undefined) return visit(other)
      return open.includes(other) ? place : own
    })
    const earliest = Math.min(own, ...ends)
    if (earliest === own) groups.push(open.splice(open.indexOf(formula)))
    return earliest
  }

  for (const formula of formulas) if (!visited.has(formula)) visit(formula)
  for (const circle of groups.filter(({ length }) => length > 1)) {
    circle.sort((a, b) => formulas.indexOf(a) - formulas.indexOf(b))
    debugLog('循环依赖的公式：', ...circle.map(({ targetReference }) => targetReference))
  }
  return groups
}
