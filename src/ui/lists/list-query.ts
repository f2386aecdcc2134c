import type { JsonMap } from '@/core/json'
import type { UserSession } from '@/core/session'
import type { PageRequest } from './paged-rows'

/** What a list asks the server, beside its page. */
export interface ListQuery {
  path: string
  data: JsonMap
  /** Only pages count, also where rows have ids. */
  withoutLastId?: boolean
}

/** Gets one page. A list whose newest rows come first tells by `idOf` how far down it has got, so that none comes twice. */
export async function queryPage<Row>(
  session: UserSession,
  { path, data, withoutLastId }: ListQuery,
  { index, size, rows, signal, pageCounts }: PageRequest<Row>,
  idOf?: (row: Row) => number | null,
) {
  const load = (page_index: number, last_id: number) => {
    const page = { page_size: size, page_index }
    const place = idOf && !withoutLastId ? { ...page, last_id } : page
    return session.loadDataList(path, { data: { ...data, ...place }, signal, pageCounts })
  }
  // A row without an id says nothing of the place.
  const ids = idOf ? rows.flatMap((row) => idOf(row) || []) : []
  const { row_count } = pageCounts
  const answer = await load(index, ids.length ? Math.min(...ids) : 0)
  // Others have taken out rows, or the server counts only what is left further down: the first page counts all.
  if (pageCounts.row_count < row_count) await load(1, 0)
  return answer
}
