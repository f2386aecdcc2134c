import { textOf, type JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import type { UserSession } from '@/core/session'
import type { QuickSearchField, SearchChip } from '@/ui/search-boxes/field-search'

/** Names a search by a text. */
interface TextSearch {
  module_id: number
  query_kind: number
}

/** The fields that a text can be searched in. It can be searched without them. */
export async function loadQuickSearchFields(
  session: UserSession,
  data: TextSearch,
): Promise<QuickSearchField[]> {
  const rows = await session.loadDataList('query/quick-fields', { data }).catch(debugLog)
  return (rows ?? []).map((row) => ({
    id: Number(row.id ?? 0),
    name: textOf(row.field_name),
    caption: textOf(row.field_caption) || textOf(row.field_name),
  }))
}

/** What the server is asked: a text for all fields, or one for each that the user has named. */
export function buildTextQuery(search: TextSearch, chips: readonly SearchChip[]): JsonMap {
  if (!chips.some(({ field }) => field)) return { ...search, value: chips[0]?.text }
  return {
    ...search,
    data: chips.map(({ field, text }) => ({ id: field?.id || null, value: text })),
  }
}
