import { debugLog } from '@/core/log'
import type { Locale } from '@/core/translations'

const supported = ['zh', 'en']

/** The saved language, else the device's if the app speaks it, else Chinese. */
export function resolveLocale(saved: string | undefined, device: string): Locale {
  debugLog('language change to:', device.replace('-', '_'))
  const [languageCode = '', countryCode = ''] = (saved || device).split(/[-_]/)
  return supported.includes(languageCode)
    ? { languageCode, countryCode: countryCode.toUpperCase() }
    : { languageCode: 'zh', countryCode: 'CN' }
}
