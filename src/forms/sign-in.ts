import { currentSession, type UserSession } from '@/core/session'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { userNames } from '@/ui/attachments/user-names'
import { formLayoutService } from './layouts/layout-service'

userNames.find = (code) =>
  dictionaryCache(currentSession()).getCachedDictionary('DictUser')?.getDictionaryValueByKey(code)

/** Loads the dictionaries and layouts of the signed-in user. */
export async function loadDefinitions(session: UserSession) {
  await Promise.all([
    dictionaryCache(session).refreshDictionaryList(),
    formLayoutService(session).loadAllFormLayouts(),
  ])
}
