export type Language = 'zh' | 'en'

/** Every text that a person reads exists in both languages. */
export type Text = Record<Language, string>

/** The form in which all dates and times cross the wire: 2024-03-05 07:08:09. */
export const formatDateTime = (time: Date | number) => new Date(time).toLocaleString('sv-SE')
