import { effort } from './effort'
import { FormulaEvaluationError } from './values'

type PatternPart = '*' | ((character: string) => boolean)

/**
 * Whether a text has the form of a pattern, in any letter case: "?" stands for one character, "*" for
 * any number of them, "[a-c]" for one of a set and "[!a-c]" for one outside it.
 */
export function likeMatches(pattern: string, text: string): boolean {
  const parts = readPattern(pattern.toLowerCase())
  const characters = text.toLowerCase()
  let at = 0
  let part = 0
  let star = -1
  let starEnd = 0
  while (at < characters.length) {
    effort.take(4)
    const current = parts?.[part]
    if (current === '*') {
      star = part++
      starEnd = at
    } else if (current?.(characters.charAt(at))) {
      part += 1
      at += 1
    } else if (star >= 0) {
      // The last star takes one character more; an earlier one never needs to.
      part = star + 1
      at = starEnd += 1
    } else {
      return false
    }
  }
  return !!parts?.slice(part).every((rest) => rest === '*')
}

/** Nothing for a set that does not end or is empty. */
function readPattern(pattern: string): PatternPart[] | undefined {
  const parts: PatternPart[] = []
  for (let at = 0; at < pattern.length; at += 1) {
    const character = pattern.charAt(at)
    if (character === '[') {
      const [set, negation, items] = /^\[([!^]?)([^\]]+)\]/.exec(pattern.slice(at)) ?? []
      if (!set || !items) return undefined
      const ranges = items.match(range) ?? []
      const singles = items.replace(range, '')
      parts.push((tested) => {
        effort.take(ranges.length / 5 + singles.length / 500)
        return (singles.includes(tested) || ranges.some(holds(tested))) !== !!negation
      })
      at += set.length - 1
    } else if (character === '*') {
      parts.push('*')
    } else {
      parts.push((tested) => character === '?' || tested === character)
    }
  }
  return parts
}

const range = /[^]-[^]/g

const holds = (character: string) => (range: string) =>
  character >= range.charAt(0) && character <= range.charAt(2)

// What a phone searches within a fraction of a second.
const MAX_SEARCH = 100_000_000
const MAX_RESULT = 10_000_000

/**
 * Replaces what a regular expression finds. The time that a search can take grows with every part that
 * repeats or has a choice, so the text must be the shorter, the more of them the expression has.
 */
export function replaceMatches(text: string, expression: string, replacement: string): string {
  const signs = expression.replace(/\\[^]|\[(?:\\[^]|[^\]\\])*\]/g, '.').replaceAll('(?:', '(')
  const repeats = signs.match(/[*+{]/g)?.length ?? 0
  const choices = signs.match(/[?|]/g)?.length ?? 0
  const search = (text.length + 1) ** (repeats + 1) * 2 ** choices
  // A choice within what repeats has no such bound, nor has what looks around or back.
  const isUnbounded = /[*+?{|)][^()]*\)[*+{]|\(\?/.test(signs) || /\\[1-9k]/.test(expression)
  if (isUnbounded || search > MAX_SEARCH) {
    throw new FormulaEvaluationError(`"${expression}" is too much to search for`)
  }
  if ((text.length + 1) * replacement.length > MAX_RESULT) {
    throw new FormulaEvaluationError('the text grows too long')
  }
  return text.replaceAll(toSearch(expression), () => replacement)
}

/** What is no regular expression stands for itself: the "*" in "12*30*45". */
function toSearch(expression: string) {
  try {
    return new RegExp(expression, 'g')
  } catch {
    return expression
  }
}
