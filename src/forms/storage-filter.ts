import { isJsonMap, textOf } from '@/core/json'
import { currentSession } from '@/core/session'
import { loadCached } from './load-cached'
import type { FormField } from './record/form-field'

/** Lets a field offer only those warehouses that the user may put goods into or take them from. */
export async function loadStorageFilter(field: FormField | undefined) {
  if (!field) return
  const answer = await loadCached('storage_filter', () =>
    currentSession().getPostData('dictionary/storage'),
  )
  if (!isJsonMap(answer) || answer.data === undefined) return
  const allowed = textOf(answer.data).split(',')
  field.itemFilter = ({ key }) => allowed.includes(key)
}
