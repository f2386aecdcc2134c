import { addDays, addMonths, formatDateText } from '.'

type DateRange = [from: Date, to: Date]

const monthsOfYear = (now: Date, from: number, to: number): DateRange => [
  new Date(now.getFullYear(), from, 1),
  new Date(now.getFullYear(), to, 1),
]
const quarterStart = (now: Date) => now.getMonth() - (now.getMonth() % 3)

const ranges = {
  latest_day: (now: Date): DateRange => [now, addDays(now, 1)],
  latest_week: (now: Date): DateRange => [addDays(now, -7), addDays(now, 1)],
  latest_month: (now: Date): DateRange => [addMonths(now, -1), addDays(now, 1)],
  latest_quarter: (now: Date): DateRange => [addMonths(now, -3), addDays(now, 1)],
  latest_year: (now: Date): DateRange => [addMonths(now, -12), addDays(now, 1)],
  this_month: (now: Date) => monthsOfYear(now, now.getMonth(), now.getMonth() + 1),
  last_month: (now: Date) => monthsOfYear(now, now.getMonth() - 1, now.getMonth()),
  this_quarter: (now: Date) => monthsOfYear(now, quarterStart(now), quarterStart(now) + 3),
  last_quarter: (now: Date) => monthsOfYear(now, quarterStart(now) - 3, quarterStart(now)),
  this_year: (now: Date) => monthsOfYear(now, 0, 12),
  last_year: (now: Date) => monthsOfYear(now, -12, 0),
}

type RelativeRangeKey = keyof typeof ranges

/** In the order in which lists offer them; the caption of each is "common." and the key. */
export const relativeRangeKeys = Object.keys(ranges) as RelativeRangeKey[]

/**
 * The range that a key stands for on a day, as list queries send it: from a day on, up to the day before
 * the second one. Two empty texts, the answer to any other key, are no restriction.
 */
export function computeRelativeDateRange(
  key: string | null | undefined,
  day = new Date(),
): [string, string] {
  const known = relativeRangeKeys.find((range) => range === key)
  if (!known) return ['', '']
  const [from, to] = ranges[known](day)
  return [formatDateText(from), formatDateText(to)]
}
