export type Language = 'zh' | 'en'

/** Every text that a person reads exists in both languages. */
export type Text = Record<Language, string>

/** The form in which all dates and times cross the wire: 2024-03-05 07:08:09. */
export function formatDateTime(time: Date | number): string {
  const date = new Date(time)
  // Thousands of records are made with it: Intl would take most of a second.
  const parts = [date.getMonth() + 1, date.getDate(), date.getHours(), date.getMinutes()]
  const [month, day, hour, minute] = parts.map(twoDigits)
  return `${date.getFullYear()}-${month}-${day} ${hour}:${minute}:${twoDigits(date.getSeconds())}`
}

export const escapeHtml = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;')

const twoDigits = (number: number) => `${number}`.padStart(2, '0')
