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
  { index, size, rows, covered, signal, pageCounts }: PageRequest<Row>,
  idOf?: (row: Row) => number | null,
) {
  const page = { page_size: size, page_index: index }
  // A row without an id says nothing of the place.
  const ids = idOf ? rows.flatMap((row) => idOf(row) || []) : []
  const last_id = ids.length ? Math.min(...ids) : 0
  const goesBelow = idOf && !withoutLastId
  const place = goesBelow ? { ...page, last_id } : page
  const before = { ...pageCounts }
  const answer = await session.loadDataList(path, {
    data: { ...data, ...place },
    signal,
    pageCounts,
  })
  // Further down a server may count only what is left there. Others seldom take out all that was above.
  const missing = before.row_count - pageCounts.row_count
  if (goesBelow && last_id && missing >= covered) Object.assign(pageCounts, before)
  return answer
}
