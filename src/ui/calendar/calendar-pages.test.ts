/*
 * Pins down which days a calendar page covers and where turning it leads. The expected dates are
 * compared as text, so the time of day in some inputs must make no difference.
 */
import { expect, test } from 'vitest'
import { formatDateText } from '@/core/dates'
import {
  getDayOfPage,
  getVisibleRange,
  getVisibleWeeks,
  type CalendarFormat,
} from './calendar-pages'

// March 2024 begins on a Friday, so 5 days before it and its own 31 need 6 weeks, from 25 February
// to 6 April. The month rows end on the last day shown, the week rows on the day after it.
test.each<[CalendarFormat, Date, weeks: number, start: string, end: string]>([
  // Begins on a Sunday and ends on a Saturday.
  ['month', new Date(2015, 1, 10), 4, '2015-02-01', '2015-02-28'],
  ['month', new Date(2024, 2, 31, 23), 6, '2024-02-25', '2024-04-06'],
  ['month', new Date(2024, 11, 1), 5, '2024-12-01', '2025-01-04'],
  ['week', new Date(2024, 2, 13, 15), 1, '2024-03-10', '2024-03-17'],
  ['week', new Date(2024, 11, 31), 1, '2024-12-29', '2025-01-05'],
  ['twoWeeks', new Date(2024, 2, 10), 2, '2024-03-10', '2024-03-24'],
])('a %s of %s', (format, day, weeks, start, end) => {
  expect(getVisibleWeeks(format, day)).toHaveLength(weeks)
  const range = getVisibleRange(format, day)
  expect([range.start, range.end].map(formatDateText)).toEqual([start, end])
})

// Three pages of two weeks back are 42 days, from 31 January to 20 December. A month lands on its
// first day, since February has no 31st.
test.each<[CalendarFormat, turns: number, string]>([
  ['month', 1, '2024-02-01'],
  ['month', -1, '2023-12-01'],
  ['week', 1, '2024-02-07'],
  ['twoWeeks', -3, '2023-12-20'],
])('after turning a %s by %i', (format, turns, expected) => {
  expect(formatDateText(getDayOfPage(format, new Date(2024, 0, 31), turns))).toBe(expected)
})

test('the current week is that of today, whatever has the focus', () => {
  const days = getVisibleWeeks('current', new Date(2024, 0, 31))
    .flat()
    .map(formatDateText)
  expect(days).toHaveLength(7)
  expect(days).toContain(formatDateText(new Date()))
})
