import { reactive, readonly, shallowReactive } from 'vue'
import { isJsonMap, type JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { equalsIgnoringCase } from '@/core/text'
import chineseTexts from '../../../public/locale/zh.json'
import sharedChineseTexts from '../../../public/packages/zarn_common/locale/zh.json'
import { formatText } from './format-text'

export interface Locale {
  languageCode: string
  countryCode: string
}

const defaultLanguage = 'zh'
/** Every language falls back to it, so that no start waits for it. */
const chinese: JsonMap = { ...sharedChineseTexts, ...chineseTexts }
const usualCountries: Record<string, string> = { zh: 'CN', en: 'US' }

const current = reactive<Locale>({ languageCode: defaultLanguage, countryCode: 'CN' })

// Replaced as a whole, so that one assignment redraws every text.
const tables = shallowReactive<{
  current?: JsonMap
  fallback?: JsonMap
  companyModules?: JsonMap
}>({})

let latestLoad = 0

/** The language in use. */
export const locale = readonly(current)

/** The language in use as settings and the server write it, such as "zh_CN". */
export function localeCode() {
  return `${locale.languageCode}_${locale.countryCode}`
}

/**
 * The text of a dotted key in the language in use, else in Chinese, else the key itself. Texts that are joined to others
 * carry the blank between them where their language needs one.
 */
export function translateKey(key: string, ...values: unknown[]): string {
  const own = locale.languageCode === defaultLanguage ? lookUp(tables.companyModules, key) : ''
  const text = own || lookUp(tables.current, key) || lookUp(tables.fallback, key) || key
  return values.length ? formatText(text, ...values) : text
}

/** Whether the server means what a key stands for: some write in Chinese, whatever the language in use. */
export function isTextOfKey(text: string, key: string) {
  return [translateKey(key), lookUp(chinese, key)].some((own) => equalsIgnoringCase(own, text))
}

/** Changes the language. One whose tables are missing or broken leads to Chinese. */
export async function loadLocalization(chosen: Locale): Promise<void> {
  const { languageCode } = chosen
  const load = ++latestLoad
  tables.fallback = chinese
  if (tables.current && languageCode === locale.languageCode) return speak(chosen, tables.current)

  let [next, table] = [chosen, chinese]
  try {
    if (languageCode !== defaultLanguage) table = await readTables(languageCode)
  } catch (error) {
    debugLog('加载语言包出错了', error)
    next = { languageCode: defaultLanguage, countryCode: '' }
  }
  // Whoever chose another language in the meantime gets that one.
  if (load === latestLoad) speak(next, table)
}

/** Puts the company's own module names, which exist in Chinese only, in place of the packaged ones. */
export function replaceModuleNames(names: Record<string, string>) {
  tables.companyModules = { module: names }
}

export async function readPackagedFile(path: string): Promise<unknown> {
  const response = await fetch(import.meta.env.BASE_URL + path)
  if (!response.ok) throw new Error(`${path}: ${response.status}`)
  return response.json()
}

function speak({ languageCode, countryCode }: Locale, table: JsonMap) {
  tables.current = table
  current.languageCode = languageCode
  current.countryCode = countryCode || (usualCountries[languageCode] ?? '')
  document.documentElement.lang = localeCode().replace('_', '-')
}

/** The shared table of a language with the app's own beside it, whose sections win as a whole. */
async function readTables(languageCode: string): Promise<JsonMap> {
  const parts = await Promise.all(
    ['packages/zarn_common/locale', 'locale'].map(async (folder) => {
      const table = await readPackagedFile(`${folder}/${languageCode}.json`)
      if (!isJsonMap(table)) throw new Error(`${folder}/${languageCode}.json holds no table`)
      return table
    }),
  )
  return Object.assign({}, ...parts)
}

function lookUp(table: JsonMap | undefined, key: string) {
  let cursor = table ?? {}
  let text = ''
  for (const segment of key.split('.')) {
    const value = Object.hasOwn(cursor, segment) ? cursor[segment] : undefined
    if (typeof value === 'string') text = value
    else if (isJsonMap(value)) cursor = value
    else if (value !== undefined && value !== null) {
      debugLog('i18n exception: ', key)
      break
    }
  }
  return text
}
