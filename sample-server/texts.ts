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

const entities = new Map(Object.entries({ amp: '&', lt: '<', gt: '>', quot: '"', nbsp: ' ' }))

/** What a reader sees of HTML. */
export const textOfHtml = (html: string) =>
  html
    .replace(/<(script|style)[^]*?<\/\1>|<[^>]*>/g, ' ')
    .replace(/&(?:#(\d{1,6})|(\w+));/g, (entity, code, name) =>
      code ? String.fromCodePoint(Number(code)) : (entities.get(name) ?? entity),
    )

const twoDigits = (number: number) => `${number}`.padStart(2, '0')
