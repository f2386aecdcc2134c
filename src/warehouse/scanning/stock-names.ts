import { textOf } from '@/core/json'
import { debugLog } from '@/core/log'
import { dictionaryCache } from '@/dict/dictionary-cache'

/**
 * Answers how to name what the stock tells by number. Places of which the server hasn't told the names can be told apart
 * by their numbers.
 */
export async function loadStockNames(names: readonly string[]) {
  const dictionaries = dictionaryCache()
  await dictionaries.loadDictionaries(names).catch(debugLog)
  return (dictionary: string, key: unknown) =>
    dictionaries.getCachedDictionary(dictionary)?.getDictionaryValueByKey(textOf(key)) ??
    (Number(key) > 0 ? textOf(key) : '')
}
