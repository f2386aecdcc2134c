import { isJsonMap, textOf } from '@/core/json'
import { currentSession } from '@/core/session'
import { localizeServerText, translateKey } from '@/core/translations'
import { loadCached } from '@/core/session/load-cached'
import { askMeanwhile } from '@/ui/overlay/run-operation'
import type { AutoNumberRule } from './configs'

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
  const dictionaries = await loadRows('AutoNumberDictionary', 'autonumber/dictionaries')
  // Who was refused all of them has been told why.
  if (!dictionaries.length) return undefined
  const named = dictionaries.filter(({ c_name }) => textOf(c_name) === name)
  // Not all servers number the two kinds alike.
  const found = named.find(({ dict_type }) => textOf(dict_type) === type) ?? named[0]
  if (!found) throw new Error(translateKey('common.dictionary_not_found', name))

  const data = { dict_type: found.dict_type, dict_id: found.id, dict_name: name }
  const path = 'autonumber/dictionary-data'
  const rows = await loadRows(`AutoNumberDictionary_${type}_${textOf(found.id)}`, path, data)
  const options = rows.map(({ key, value, extra }) => ({
    key: textOf(key),
    text: textOf(value),
    extra: isJsonMap(extra) ? extra : {},
  }))
  const title = translateKey('common.selecting') + localizeServerText(name)
  // Only this part of the forms needs a screen.
  const { openSelectionSheet } = await import('@/ui/sheets')
  const chosen = await askMeanwhile(() => openSelectionSheet(options, { title }))
  return type === PUBLIC ? textOf(chosen?.extra?.[relatedField]) : chosen?.key
}

async function loadRows(cacheKey: string, path: string, data?: object) {
  const rows = await loadCached(cacheKey, () => currentSession().getPostDataList(path, { data }))
  return (rows ?? []).filter(isJsonMap)
}
