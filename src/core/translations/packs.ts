import { shallowRef } from 'vue'
import { locale, readPackagedFile } from './tables'

/** English captions by the Chinese ones that the server sends, in lower case. */
const englishCaptions = shallowRef(new Map<string, string>())

export function isTranslationPackListEmpty() {
  return englishCaptions.value.size === 0
}

/** Loads the packaged captions and the server's own, which win. */
export async function loadTranslationPacks(): Promise<void> {
  if (!isTranslationPackListEmpty()) return
  const packaged = await readPackagedFile('packages/zarn_common/locale/i18n.json')
  if (!Array.isArray(packaged)) throw new Error('i18n.json holds no list')
  // The requests need the translations from their first line on, so they come in here only when used.
  const { fetchServerTranslationPacks } = await import('./server-packs')
  const packs = [...packaged, ...(await fetchServerTranslationPacks())].map(parsePack)
  englishCaptions.value = new Map(packs.map(({ zh, en }) => [captionKey(zh), en]))
}

/** A caption that the server sends in Chinese, in the language in use. */
export function translateServerText(text: string): string {
  if (locale.languageCode !== 'en') return text
  return englishCaptions.value.get(captionKey(text)) || text
}

function parsePack(pack: unknown) {
  if (typeof pack === 'object' && pack !== null && 'zh' in pack && 'en' in pack) {
    const { zh, en } = pack
    if (typeof zh === 'string' && typeof en === 'string') return { zh, en }
  }
  throw new Error(`not a translation pack: ${JSON.stringify(pack)}`)
}

function captionKey(text: string) {
  return text.trim().toLowerCase()
}
