import { locale, translateKey } from '@/core/translations'

/** "Released: 2026-12-31", with the colon of the language in use. */
export function withCaption(captionKey: string, value: string) {
  return `${translateKey(captionKey)}${locale.languageCode === 'zh' ? '：' : ': '}${value}`
}
