import { textOf, type JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { Bill } from '../model/bill'
import type { ModuleModel } from '../model/module-model'
import type { RecordListener } from '../model/route-args'

/**
 * Tells where a record stands after an operation, if that is no longer what the user sees. `told`: what the server has
 * said of it; otherwise it is asked. Answers whether the record has moved.
 */
export async function tellCurrentState(
  model: ModuleModel,
  shown: JsonMap,
  listener: RecordListener,
  told?: JsonMap,
) {
  const { id, approve_status, exec_status } = model.module.fields
  const billId = Number(shown[id])
  try {
    const record = told ?? (await new Bill(model, billId).fetchRecord())
    const hasMoved = [approve_status, exec_status, 'status'].some(
      (name) => textOf(record?.[name]) !== textOf(shown[name]),
    )
    if (!record) listener.onRowsChanged([billId], { removed: true })
    else if (hasMoved) listener.onRowsChanged([billId], { rows: [record] })
    else if (told) listener.onRecordSaved(billId, record)
    return !record || hasMoved
  } catch (error) {
    // The user has been told how his operation ended.
    debugLog('tellCurrentState: ', error)
    return false
  }
}
