import { expiringCache } from '@/core/cache'
import { isJsonMap, textOf, type JsonMap } from '@/core/json'
import { getPostDataList } from '@/core/requests'
import { translateKey } from '@/core/translations'
import type { AutoNumberRule } from './configs'

const CACHE_KEY = 'AutoNumberDictionary'
const PUBLIC = '1'
const PRIVATE = '0'

/** Lets the user choose the part of a number that comes from a dictionary; undefined: he did not. */
export async function chooseAutoNumberDictionaryValue({
  dictionary,
  relatedField,
}: AutoNumberRule) {
  const [, kind = '', name = ''] = /^(公有|私有)字典[|：](.*)$/.exec(dictionary) ?? []
  if (!name) return undefined
  const type = kind === '公有' ? PUBLIC : PRIVATE
  const found = (await loadAutoNumberDictionaries()).find(
    (row) => textOf(row.dict_type) === type && textOf(row.c_name) === name,
  )
  if (!found) return undefined

  const data = { dict_type: found.dict_type, dict_id: found.id, dict_name: name }
  const rows = (await getPostDataList('autonumber/dictionary-data', { data })) ?? []
  const options = rows.filter(isJsonMap).map(({ key, value, extra }) => ({
    key: textOf(key),
    text: textOf(value),
    extra: isJsonMap(extra) ? extra : {},
  }))
  const title = translateKey('common.selecting') + name
  // Only this part of the forms needs a screen.
  const { openSelectionSheet } = await import('@/ui/sheets')
  const chosen = await openSelectionSheet(options, { title })
  return type === PUBLIC ? textOf(chosen?.extra?.[relatedField]) : chosen?.key
}

async function loadAutoNumberDictionaries() {
  const cached = expiringCache.getCachedValue<JsonMap[]>(CACHE_KEY)
  if (cached) return cached
  const rows = await getPostDataList('autonumber/dictionaries')
  const dictionaries = (rows ?? []).filter(isJsonMap)
  if (dictionaries.length) expiringCache.putCachedValue(CACHE_KEY, dictionaries)
  return dictionaries
}
