/*
 * Checks the lunar table against the platform's own Chinese calendar, then at its borders and leap
 * months. A lunar date is written as year/month/day, with "bis" after the number of a leap month,
 * so that both sides can be compared as text.
 */
import { expect, test } from 'vitest'
import { addDays } from '@/core/dates'
import { convertSolarToLunar, lunarDayName } from './lunar'

const lunarText = (date: Date) => {
  const lunar = convertSolarToLunar(date)
  return lunar && `${lunar.year}/${lunar.month}${lunar.isLeapMonth ? 'bis' : ''}/${lunar.day}`
}

test('the months of 150 lunar years begin when the platform says', () => {
  const platform = new Intl.DateTimeFormat('en-u-ca-chinese', {
    year: 'numeric',
    month: 'numeric',
    day: 'numeric',
  })
  const differing = new Set<number | undefined>()
  let count = 0
  // Walks through every day that the table covers; the end is the first day after lunar year 2049.
  for (let day = new Date(1900, 0, 31); day < new Date(2050, 0, 23); day = addDays(day, 1)) {
    const lunar = convertSolarToLunar(day)
    // Comparing the first days is enough: the length of a month follows from where the next one
    // begins.
    if (lunar?.day !== 1) continue
    count += 1
    const parts = new Map<string, string>(
      platform.formatToParts(day).map(({ type, value }) => [type, value]),
    )
    const expected = `${parts.get('relatedYear')}/${parts.get('month')}/${parts.get('day')}`
    if (lunarText(day) !== expected) differing.add(lunar.year)
  }
  // Twelve months in each of 150 years and 55 leap months make 1855. The count also shows that the
  // loop didn't skip its checks.
  expect(count).toBe(150 * 12 + 55)
  // The platform computes the moon and the sun roughly. Here one of them crosses a border close to midnight.
  const rough = [1917, 1922, 1954, 1955, 1987, 1998, 2012, 2018, 2027, 2029, 2030]
  // A listed year may differ but need not; any other year that differs fails the test and is
  // named.
  expect([...differing].filter((year) => !rough.includes(Number(year)))).toEqual([])
})

// The days just outside the table give undefined, and 23:59 still belongs to its own day.
test.each([
  [new Date(1900, 0, 30), undefined],
  [new Date(1900, 0, 31), '1900/1/1'],
  [new Date(1954, 1, 3), '1954/1/1'],
  [new Date(1987, 6, 26), '1987/6bis/1'],
  [new Date(2023, 2, 22, 23, 59), '2023/2bis/1'],
  [new Date(2027, 1, 6), '2027/1/1'],
  [new Date(2033, 11, 22), '2033/11bis/1'],
  [new Date(2050, 0, 22), '2049/12/29'],
  [new Date(2050, 0, 23), undefined],
])('%s is %s', (date, expected) => {
  expect(lunarText(date)).toBe(expected)
})

test('names the days of a lunar month', () => {
  // Full tens are built differently: 20 is 二十, but 21 is 廿一.
  const names = [1, 9, 10, 11, 15, 20, 21, 30].map(lunarDayName)
  expect(names).toEqual(['初一', '初九', '初十', '十一', '十五', '二十', '廿一', '三十'])
})
