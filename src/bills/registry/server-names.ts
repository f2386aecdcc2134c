import { watch } from 'vue'
import { debugLog } from '@/core/log'
import { pause } from '@/core/pause'
import { currentSession, type UserSession } from '@/core/session'
import {
  areServerTextsReady,
  locale,
  replaceModuleNames,
  setServerTranslationPacks,
} from '@/core/translations'
import type { DictionaryDefinition } from '@/dict/dictionary'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { workspaceModuleTable } from './catalogue'

const MODULES = 'DictModules'
const RETRY_PAUSE = 60_000
/** So long a page may wait for the captions before it shows them in Chinese. */
const LONGEST_WAIT = 6000

/** Keeps to what the signed-in user's server itself names: its captions in English, its modules in Chinese. */
export function followServerNames() {
  watch(
    [currentSession, () => locale.languageCode],
    ([session, language], [lastSession]) => {
      if (session !== lastSession) setServerTranslationPacks(undefined)
      const load = language === 'en' ? fetchServerTranslationPacks : loadModuleNames
      void loadNames(session, () => locale.languageCode === language && load(session))
      void limitWait(session)
    },
    { immediate: true },
  )
  // They come anew after a change of the language.
  watch(() => dictionaryCache().getCachedDictionary(MODULES), applyServerModuleNames, {
    immediate: true,
  })
}

/** Nobody waits for the names, and the packaged ones serve as well: a failure only means to try again. */
async function loadNames(session: UserSession, load: () => false | Promise<unknown>) {
  while (session.signedIn) {
    try {
      await load()
      return
    } catch (error) {
      debugLog('server names: ', error)
      await pause(RETRY_PAUSE)
    }
  }
}

async function limitWait(session: UserSession) {
  await pause(LONGEST_WAIT)
  if (session === currentSession() && !areServerTextsReady()) setServerTranslationPacks([])
}

async function fetchServerTranslationPacks(session: UserSession) {
  const packs = await session.loadDataList('system/language-pack', { notFoundIsError: false })
  if (session === currentSession()) setServerTranslationPacks(packs)
}

const loadModuleNames = (session: UserSession) => dictionaryCache(session).loadDictionary(MODULES)

/** The company's own names of the modules exist in Chinese only. */
function applyServerModuleNames(dictionary: DictionaryDefinition | undefined) {
  const names = workspaceModuleTable.flatMap(({ module_id, title }) => {
    const name = dictionary?.getDictionaryValueByKey(`${module_id}`)
    return name ? [[title.replace('module.', ''), name]] : []
  })
  replaceModuleNames(Object.fromEntries(names))
}
