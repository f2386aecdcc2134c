/*
 * Checks that a changed date is fitted part by part: 3 May moved to 2100 becomes 1 January, the
 * only day that year allows, with its time kept.
 */
import { expect, test } from 'vitest'
import { fitDateTime, readDateTime, toDate, type DateTimeValues } from './date-time'

test.each<[from: string, change: Partial<DateTimeValues>, to: string]>([
  ['2024-01-31 10:30:15', { month: 2 }, '2024-02-29 10:30:15'],
  ['2024-02-29 00:00:00', { year: 2023 }, '2023-02-28 00:00:00'],
  ['2024-05-03 23:59:59', { year: 2100 }, '2100-01-01 23:59:59'],
  ['1899-12-30 08:00:00', {}, '1900-12-30 08:00:00'],
])('%s changed by %o', (from, change, to) => {
  expect(toDate(fitDateTime({ ...readDateTime(new Date(from)), ...change }))).toEqual(new Date(to))
})
