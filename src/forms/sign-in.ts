import { currentSession, type UserSession } from '@/core/session'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { userNames } from '@/ui/attachments/user-names'
import { formLayoutService } from './layouts/layout-service'
import { formDefinitions } from './structures/form-definitions'

userNames.find = (code) =>
  dictionaryCache(currentSession()).getCachedDictionary('DictUser')?.getDictionaryValueByKey(code)

/** Loads the dictionaries and layouts of the signed-in user. */
export async function loadDefinitions(session: UserSession) {
  await Promise.all([
    dictionaryCache(session).refreshDictionaryList(),
    formLayoutService(session).loadAllFormLayouts(),
  ])
}

/** Has everything asked for anew that the server tells of modules, as after a sign-in. No page may be using it. */
export async function renewDefinitions(session: UserSession) {
  session.cache.clearExpiringCache()
  for (const part of [formDefinitions, formLayoutService, dictionaryCache]) part.forget(session)
  await loadDefinitions(session)
}
