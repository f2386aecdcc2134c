const isoDateTime =
  /^(\d{4})-?(\d\d)-?(\d\d)(?:[ T](\d\d)(?::?(\d\d)(?::?(\d\d)(?:[.,](\d+))?)?)?(?: ?(Z|[+-]\d\d(?::?\d\d)?))?)?$/i

/**
 * Reads a date-time from a value from outside. A text without a zone is local time, and a date alone
 * its midnight, so that no day moves.
 */
export function parseDateTimeValue(value: unknown): Date | undefined {
  if (value instanceof Date) return value
  const match = typeof value === 'string' ? isoDateTime.exec(value) : null
  if (!match) return undefined

  const [year = 0, month = 0, day = 0, hour = 0, minute = 0, second = 0] = match
    .slice(1, 7)
    .map((part) => Number(part ?? 0))
  const millisecond = Math.trunc(Number(`0.${match[7] ?? 0}`) * 1000)
  if (month < 1 || month > 12 || day < 1 || day > daysInMonth(year, month - 1)) return undefined
  if (hour > 23 || minute > 59 || second > 59) return undefined

  const zone = match[8]
  const date = new Date(0)
  if (!zone) {
    date.setFullYear(year, month - 1, day)
    date.setHours(hour, minute, second, millisecond)
    return date
  }
  date.setUTCFullYear(year, month - 1, day)
  date.setUTCHours(hour, minute - zoneMinutes(zone), second, millisecond)
  return date
}

/** "yyyy-MM-dd HH:mm:ss"; empty without a date. */
export function formatDateTimeText(value: Date | null | undefined) {
  return value ? `${formatDateText(value)} ${formatTimeText(value)}` : ''
}

/** "yyyy-MM-dd"; empty without a date. */
export function formatDateText(value: Date | null | undefined) {
  if (!value) return ''
  const year = String(value.getFullYear()).padStart(4, '0')
  return `${year}-${twoDigits(value.getMonth() + 1)}-${twoDigits(value.getDate())}`
}

/** "HH:mm:ss"; empty without a date. */
export function formatTimeText(value: Date | null | undefined) {
  return value
    ? [value.getHours(), value.getMinutes(), value.getSeconds()].map(twoDigits).join(':')
    : ''
}

export function addDays(date: Date, days: number) {
  const result = new Date(date)
  result.setDate(result.getDate() + days)
  return result
}

/** The same day some months on, or the month's last one where it has fewer days. */
export function addMonths(date: Date, months: number) {
  const result = new Date(date)
  result.setDate(1)
  result.setMonth(result.getMonth() + months)
  result.setDate(Math.min(date.getDate(), daysInMonth(result.getFullYear(), result.getMonth())))
  return result
}

function daysInMonth(year: number, month: number) {
  const lastDay = new Date(0)
  lastDay.setFullYear(year, month + 1, 0)
  return lastDay.getDate()
}

function zoneMinutes(zone: string) {
  const [hours = 0, minutes = 0] = (zone.match(/\d\d/g) ?? []).map(Number)
  return (zone.startsWith('-') ? -1 : 1) * (hours * 60 + minutes)
}

function twoDigits(part: number) {
  return String(part).padStart(2, '0')
}
