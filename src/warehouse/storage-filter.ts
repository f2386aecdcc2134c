import { textOf } from '@/core/json'
import { currentSession } from '@/core/session'
import { loadCached } from '@/core/session/load-cached'
import type { FormField } from '@/forms/record/form-field'
import { showRefusalOrThrow } from '@/ui/overlay'

/** Lets a field offer only those warehouses that the user may put goods into or take them from. */
export async function loadStorageFilter(field: FormField | undefined) {
  if (!field) return
  const { data = null } = await loadCached('storage_filter', askForWarehouses)
  if (data === null) return
  const allowed = textOf(data).split(',')
  field.itemFilter = ({ key }) => allowed.includes(key)
}

async function askForWarehouses() {
  const answer = await currentSession().loadData('dictionary/storage').catch(showRefusalOrThrow)
  // Each row of goods would be refused the same.
  return answer ?? {}
}
