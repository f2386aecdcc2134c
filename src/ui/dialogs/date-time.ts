export const dateTimeParts = ['year', 'month', 'day', 'hour', 'minute', 'second'] as const

export type DateTimePart = (typeof dateTimeParts)[number]
export type DateTimeValues = Record<DateTimePart, number>

/** Of this year only the first day can be chosen. */
const lastYear = 2100

export function readDateTime(date: Date): DateTimeValues {
  return {
    year: date.getFullYear(),
    month: date.getMonth() + 1,
    day: date.getDate(),
    hour: date.getHours(),
    minute: date.getMinutes(),
    second: date.getSeconds(),
  }
}

export function toDate({ year, month, day, hour, minute, second }: DateTimeValues) {
  return new Date(year, month - 1, day, hour, minute, second)
}

/** The smallest and the largest value that a part can have beside the others. */
export function partRange({ year, month }: DateTimeValues, part: DateTimePart): [number, number] {
  const ranges: Record<DateTimePart, [number, number]> = {
    year: [1900, lastYear],
    month: [1, year < lastYear ? 12 : 1],
    day: [1, year < lastYear ? new Date(year, month, 0).getDate() : 1],
    hour: [0, 23],
    minute: [0, 59],
    second: [0, 59],
  }
  return ranges[part]
}

/** Each part as it is, as far as the others allow: 31 February becomes the 28th. */
export function fitDateTime(values: DateTimeValues): DateTimeValues {
  const fitting = { ...values }
  for (const part of dateTimeParts) {
    const [smallest, largest] = partRange(fitting, part)
    fitting[part] = Math.min(Math.max(fitting[part], smallest), largest)
  }
  return fitting
}
