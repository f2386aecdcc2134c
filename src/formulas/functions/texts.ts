/*
 * Holds the functions that measure, cut, replace and format texts. Values become texts through
 * ofText or fullTexts, which treat null as empty, and positions count from 1. What reaches beyond
 * a text gives less text in some functions and an error in SUBSTRING.
 */
import { replaceMatches } from '../language/patterns'
import { isNumber, readNumber, textOf, unfit, type FormulaValue } from '../language/values'
import { toFixedText } from './numbers'
import { pinyinInitial } from './pinyin'

/** A function of a value's text. */
function ofText<Result>(calculate: (text: string) => Result) {
  return (value: FormulaValue) => calculate(value === null ? '' : textOf(value))
}

/** The texts of all values, or nothing when one of them is empty. */
export function fullTexts(...values: FormulaValue[]): string[] | undefined {
  const texts = values.map(ofText((text) => text))
  // One empty text is enough to give undefined, though "0" counts as full. Callers then fall back
  // to their own empty result.
  return texts.every(Boolean) ? texts : undefined
}

function position(name: string, value: FormulaValue): number {
  // Only a bigint is a position: 2.5 raises an error and is not rounded.
  if (typeof value !== 'bigint') throw unfit(name, value)
  return Number(value)
}

/** Gives as many of the text's characters as asked for, as far as there are any. */
function part(name: string, take: (text: string, count: number) => string) {
  return (text: FormulaValue, count: FormulaValue) => {
    if (text === null || count === null) return ''
    // A negative count is taken as 0 and gives an empty text.
    return take(textOf(text), Math.max(0, position(name, count)))
  }
}

/** These give whole numbers. */
export const countingFunctions = {
  LEN: ofText((text) => BigInt(text.length)),
  SUBINDEX(find: FormulaValue, text: FormulaValue) {
    const [part, whole] = fullTexts(find, text) ?? []
    // Counts from 1, so that 0 can mean not found: "b" in "abc" gives 2.
    return part && whole ? BigInt(whole.indexOf(part) + 1) : 0n
  },
}

/** Makes a text what it is within a formula. */
export const quotingFunctions = {
  QUOTEDSTR: ofText((text) => `'${text.replaceAll("'", "''")}'`),
}

export const textFunctions = {
  TOSTRING: ofText((text) => text.replaceAll('#13#10', '\r\n')),
  UPPER: ofText((text) => text.toUpperCase()),
  LOWER: ofText((text) => text.toLowerCase()),
  TRIM: ofText((text) => text.trim()),
  LTRIM: ofText((text) => text.trimStart()),
  RTRIM: ofText((text) => text.trimEnd()),
  GETPINYIN: ofText((text) => text.replace(/\p{Script=Han}/gu, pinyinInitial).toUpperCase()),
  LEFT: part('LEFT', (text, count) => text.slice(0, count)),
  RIGHT: part('RIGHT', (text, count) => text.slice(Math.max(0, text.length - count))),
  SUBSTRING(text: FormulaValue, start: FormulaValue, length: FormulaValue) {
    if (start === null || length === null) return ''
    const from = position('SUBSTRING', start) - 1
    // The end is exclusive: SUBSTRING('abcd', 2, 2) takes from 1 to 3, which is "bc".
    const to = from + position('SUBSTRING', length)
    if (from < 0 || text === null) return ''
    const whole = textOf(text)
    // Unlike LEFT and RIGHT, a length that is negative or runs past the end is an error.
    if (to < from || to > whole.length) throw unfit('SUBSTRING', text, start, length)
    return whole.slice(from, to)
  },
  SPLIT(text: FormulaValue, separator: FormulaValue, index: FormulaValue) {
    if (text === null || separator === null || index === null) return ''
    const place = position('SPLIT', index)
    if (place < 1) return ''
    // The limit stops the splitting at the piece that is wanted. The second piece of "a,b,c" is
    // "b"; a place beyond the last piece gives an empty text.
    return textOf(text).split(textOf(separator), place)[place - 1] ?? ''
  },
  REPLACETEXT(text: FormulaValue, find: FormulaValue, replacement: FormulaValue) {
    const [whole, expression, inserted] = fullTexts(text, find, replacement) ?? []
    // An empty replacement gives an empty text as the whole result; it does not delete the
    // matches.
    return whole && expression && inserted ? replaceMatches(whole, expression, inserted) : ''
  },
  REPLACECHAR(text: FormulaValue, from: FormulaValue, to: FormulaValue) {
    const [whole = '', old = '', fresh = ''] = fullTexts(text, from, to) ?? []
    if (old.length !== fresh.length) return ''
    // What a character has become can be replaced again by a later one.
    const results = new Map<string, string>()
    // Going backwards, the later replacements are known already. From "ab" to "bc", b becomes c
    // first, and then a becomes b and so c. Of equal characters in the old text the first one
    // counts, as it is set last.
    for (let at = old.length - 1; at >= 0; at -= 1) {
      const inserted = fresh.charAt(at)
      results.set(old.charAt(at), results.get(inserted) ?? inserted)
    }
    // The pattern takes single UTF-16 units, line breaks included, which matches the charAt above.
    return whole.replace(/[^]/g, (character) => results.get(character) ?? character)
  },
  CHAR(code: FormulaValue) {
    const number = code === null ? undefined : readNumber(textOf(code))
    if (typeof number !== 'bigint') return ''
    // Beyond the last Unicode code point fromCodePoint would throw a RangeError of its own.
    if (number < 0n || number > 0x10ffffn) throw unfit('CHAR', code)
    return String.fromCodePoint(Number(number))
  },
  FORMATFLOAT(format: FormulaValue, value: FormulaValue) {
    const [pattern] = fullTexts(format) ?? []
    if (!pattern || value === null) return ''
    if (!isNumber(value)) throw unfit('FORMATFLOAT', value)
    const point = pattern.indexOf('.')
    // Only the characters after the point matter: "0.00" has 4 - 1 - 1 = 2 decimals, so 3.14159
    // becomes "3.14". Without a point the number keeps its own text.
    return point < 0 ? textOf(value) : toFixedText(value, pattern.length - point - 1)
  },
}
