import { shallowReactive } from 'vue'
import { isJsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { locale, readPackagedFile } from './tables'

type Captions = ReadonlyMap<string, string>

/** English captions by the Chinese ones that the server sends, in lower case. */
const captions = shallowReactive<{ packaged: Captions; ofServer: Captions | undefined }>({
  packaged: new Map(),
  /** Missing until they have come. */
  ofServer: undefined,
})

export function isTranslationPackListEmpty() {
  return captions.packaged.size === 0
}

/** Loads the packaged captions. Nothing waits for them if they fail to come: the next call tries again. */
export async function loadTranslationPacks(): Promise<void> {
  if (!isTranslationPackListEmpty()) return
  try {
    const packs = await readPackagedFile('packages/zarn_common/locale/i18n.json')
    if (!Array.isArray(packs)) throw new Error('i18n.json holds no list')
    captions.packaged = indexPacks(packs)
  } catch (error) {
    debugLog('loadTranslationPacks: ', error)
  }
}

/** Puts the captions of the signed-in user's server, which win, in place of those of another one. */
export function setServerTranslationPacks(packs: readonly unknown[] | undefined) {
  captions.ofServer = packs && indexPacks(packs)
}

/** Whether captions that the server sends stand in the language in use by now. */
export function areServerTextsReady() {
  return locale.languageCode !== 'en' || captions.ofServer !== undefined
}

/** A caption that the server sends in Chinese, in the language in use. */
export function localizeServerText(text: string): string {
  if (locale.languageCode !== 'en') return text
  const key = captionKey(text)
  return captions.ofServer?.get(key) || captions.packaged.get(key) || text
}

function indexPacks(packs: readonly unknown[]): Captions {
  const index = new Map<string, string>()
  for (const pack of packs) {
    const { zh, en } = isJsonMap(pack) ? pack : {}
    if (typeof zh === 'string' && typeof en === 'string') index.set(captionKey(zh), en)
    else debugLog('not a translation pack: ', pack)
  }
  return index
}

function captionKey(text: string) {
  return text.trim().toLowerCase()
}
