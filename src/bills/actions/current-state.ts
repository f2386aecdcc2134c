import { textOf, type JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { Bill } from '../model/bill'
import type { ModuleModel } from '../model/module-model'
import type { RecordListener } from '../model/route-args'

/** Asks the server where a record stands now, and tells it if that is no longer what the user sees. */
export async function tellCurrentState(
  model: ModuleModel,
  shown: JsonMap,
  listener: RecordListener,
) {
  const { id, approve_status, exec_status } = model.module.fields
  const billId = Number(shown[id])
  try {
    const record = await new Bill(model, billId).fetchRecord()
    const isOutdated = [approve_status, exec_status, 'status'].some(
      (name) => textOf(record?.[name]) !== textOf(shown[name]),
    )
    if (!record) listener.onRowsChanged([billId], { removed: true })
    else if (isOutdated) listener.onRowsChanged([billId], { rows: [record] })
  } catch (error) {
    // The user has been told how his operation ended.
    debugLog('tellCurrentState: ', error)
  }
}
