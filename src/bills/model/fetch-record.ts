import { listMaps, type JsonMap } from '@/core/json'
import { currentSession, type UserSession } from '@/core/session'
import { pathOf, type BillModule } from './module'
import { withPlainGuids } from './plain-guids'

interface RecordRequest {
  session?: UserSession | undefined
  /** What it says besides. */
  query?: JsonMap | undefined
  signal?: AbortSignal | undefined
}

/** A record as the server has it now; undefined for one that is gone. */
export async function fetchRecord(
  module: BillModule,
  id: number,
  { session = currentSession(), query, signal }: RecordRequest = {},
) {
  const data = { ...(module.recordQuery?.(id) ?? { bill_id: id }), ...query }
  const answer = await session.loadData(pathOf(module, 'get'), { data, signal })
  // Some servers answer without a record, or with one that holds nothing; others with all that belong together.
  const records = [answer, ...listMaps(answer?.data)]
  const found = records.find((record) => Number(record?.[module.fields.id]) === id)
  return found && withPlainGuids(found)
}
