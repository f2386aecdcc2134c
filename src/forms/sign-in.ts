import { session } from '@/core/session'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { userNames } from '@/ui/attachments/user-names'
import { formLayoutService } from './layouts/layout-service'
import { formDefinitions } from './structures/form-definitions'

/** Loads the dictionaries and layouts of the signed-in user, until he signs out. */
export async function loadDefinitions() {
  session.signOutListeners.add(clearDefinitions)
  formDefinitions.clear()
  userNames.find = (code) =>
    dictionaryCache.getCachedDictionary('DictUser')?.getDictionaryValueByKey(code)
  await Promise.all([
    dictionaryCache.refreshDictionaryList(),
    formLayoutService.loadAllFormLayouts(),
  ])
}

async function clearDefinitions() {
  dictionaryCache.clear()
  formLayoutService.clear()
  formDefinitions.clear()
}
