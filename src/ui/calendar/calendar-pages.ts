import { addDays } from '@/core/dates'
import { today } from '@/core/dates/today'
import { locale } from '@/core/translations'

/** `current`: the one week of today. */
export type CalendarFormat = 'month' | 'twoWeeks' | 'week' | 'current'

/** The days of a page. `end` is a month's last day, in the other formats the day after the last one. */
export interface VisibleRange {
  start: Date
  end: Date
}

const weeks = { twoWeeks: 2, week: 1, current: 1 }

const weekdays = {
  zh: ['日', '一', '二', '三', '四', '五', '六'],
  en: ['Sun', 'Mon', 'Tue', 'Wed', 'Thur', 'Fri', 'Sat'],
}

/** The short name of a day's weekday, as it stands over a column of days. */
export function weekdayLabel(day: Date) {
  return weekdays[locale.languageCode === 'en' ? 'en' : 'zh'][day.getDay()]
}

export function isSameDay(a: Date | undefined, b: Date | undefined) {
  return a !== undefined && b !== undefined && a.toDateString() === b.toDateString()
}

/** The weeks of the page that holds a day, each from Sunday to Saturday. */
export function getVisibleWeeks(format: CalendarFormat, focusedDay: Date): Date[][] {
  const day = format === 'current' ? today.value : focusedDay
  const [year, month] = [day.getFullYear(), day.getMonth()]
  const first = new Date(year, month, format === 'month' ? 1 : day.getDate())
  const start = addDays(first, -first.getDay())
  const count =
    format === 'month'
      ? Math.ceil((first.getDay() + new Date(year, month + 1, 0).getDate()) / 7)
      : weeks[format]
  return Array.from({ length: count }, (_, week) =>
    Array.from({ length: 7 }, (_, index) => addDays(start, week * 7 + index)),
  )
}

export function getVisibleRange(format: CalendarFormat, focusedDay: Date): VisibleRange {
  const shown = getVisibleWeeks(format, focusedDay)
  const start = shown[0]?.[0] ?? focusedDay
  return { start, end: addDays(start, shown.length * 7 - (format === 'month' ? 1 : 0)) }
}

/** The day that has the focus some pages on: of a month the first one. */
export function getDayOfPage(format: CalendarFormat, focusedDay: Date, pages: number) {
  if (format === 'current') return focusedDay
  if (format !== 'month') return addDays(focusedDay, pages * 7 * weeks[format])
  return new Date(focusedDay.getFullYear(), focusedDay.getMonth() + pages, 1)
}
