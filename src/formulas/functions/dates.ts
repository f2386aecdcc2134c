/*
 * Gives formulas the present time and lets them convert, shift, compare and take apart dates.
 * Arguments pass through parseDateTimeValue first, and units are looked up in upper case in the
 * tables here. Differences are counted on the wall clock.
 */
import { addDays, addMonths, parseDateTimeValue } from '@/core/dates'
import { readNumber, textOf, validDate, type FormulaValue } from '../language/values'

const DAY = 86_400_000
/** How many days a unit counts for. */
const longUnits = new Map([
  ['Y', 365.25],
  ['M', 30.4375],
  ['D', 1],
])
/** How many milliseconds a unit has. */
const shortUnits = new Map([
  ['H', 3_600_000],
  ['MI', 60_000],
  ['S', 1000],
  ['MS', 1],
])
const weekdays = ['星期日', '星期一', '星期二', '星期三', '星期四', '星期五', '星期六']

/** Stands where there is no date. */
export const yearZero = new Date(0, 0, 1)
// The constructor reads year 0 as 1900, so the year is set afterwards. This one object is shared
// by its users and must not be changed.
yearZero.setFullYear(0)

function unitName(unit: FormulaValue) {
  return unit === null ? '' : textOf(unit).toUpperCase()
}

/** What the clock on the wall shows: a day on which it is changed is as long as any other. */
function wallClock(date: Date) {
  return date.getTime() - date.getTimezoneOffset() * 60_000
}

function countBetween(unit: FormulaValue, first: FormulaValue, second: FormulaValue) {
  const [to, from] = [parseDateTimeValue(first), parseDateTimeValue(second)]
  if (!to || !from) return 0n
  // The first date less the second: the result is negative when the first is the earlier one.
  const span = wallClock(to) - wallClock(from)
  const days = longUnits.get(unitName(unit))
  // Whole days come first, then average lengths: 31 days make one month (31 / 30.4375), 30 days
  // none, and 365 days no year yet.
  if (days) return BigInt(Math.trunc(Math.trunc(span / DAY) / days))
  const length = shortUnits.get(unitName(unit))
  return length ? BigInt(Math.trunc(span / length)) : 0n
}

function move(unit: FormulaValue, amount: FormulaValue, from: FormulaValue): FormulaValue {
  const date = parseDateTimeValue(from)
  const steps = Number(readNumber(textOf(amount)))
  if (!date || !Number.isInteger(steps) || unit === null) return 0n
  const name = unitName(unit)
  if (name === 'D') return validDate(addDays(date, steps))
  if (name === 'M') return validDate(addMonths(date, steps))
  if (name === 'Y') return validDate(addMonths(date, steps * 12))
  const length = shortUnits.get(name)
  // Adds elapsed time, so the wall clock can differ by an hour across a clock change. An unknown
  // unit gives yearZero, not 0.
  return length ? validDate(new Date(date.getTime() + steps * length)) : yearZero
}

function weekOfYear(date: Date) {
  const days = wallClock(date) - wallClock(new Date(date.getFullYear(), 0, 1))
  // Weeks begin on Sunday. Monday 1 January 2024 gives (0 + 1 - 2 + 10) / 7, rounded down to 1; a
  // year that begins on Thursday, Friday or Saturday starts with week 0.
  return Math.floor((Math.floor(days / DAY) + 1 - (date.getDay() + 1) + 10) / 7)
}

const parts = new Map<string, (date: Date) => number | string>([
  ['Y', (date) => date.getFullYear()],
  ['M', (date) => date.getMonth() + 1],
  ['D', (date) => date.getDate()],
  ['H', (date) => date.getHours()],
  ['MI', (date) => date.getMinutes()],
  ['S', (date) => date.getSeconds()],
  ['MS', (date) => date.getMilliseconds()],
  ['W', (date) => weekdays[date.getDay()] ?? ''],
  ['WWW', weekOfYear],
  [
    'WW',
    (date) => weekOfYear(date) - weekOfYear(new Date(date.getFullYear(), date.getMonth(), 1)) + 1,
  ],
])

export const dateFunctions = {
  NOW: () => new Date(),
  DATE: () => new Date(new Date().setHours(0, 0, 0, 0)),
  TODATETIME: (value: FormulaValue) => parseDateTimeValue(value) ?? yearZero,
}

/** These give the number 0 where there is no date. */
export const datePartFunctions = {
  DATEADD: move,
  DATEDIFF: countBetween,
  WORKDATEDIFF: countBetween,
  DATEPART(part: FormulaValue, value: FormulaValue) {
    const date = parseDateTimeValue(value)
    // An unknown part gives undefined, as a missing date does, and ends as 0. The name of a
    // weekday stays text.
    const found = date && parts.get(unitName(part))?.(date)
    return typeof found === 'string' ? found : BigInt(found ?? 0)
  },
}
