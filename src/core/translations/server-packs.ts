import { debugLog } from '@/core/log'
import { getPostDataList } from '@/core/requests'

/** The server's own captions; a failure leaves the packaged ones. */
export async function fetchServerTranslationPacks(): Promise<unknown[]> {
  try {
    return (await getPostDataList('system/language-pack')) ?? []
  } catch (error) {
    debugLog('fetchRemoteData error: ', error)
    return []
  }
}
