import type { JsonMap } from '@/core/json'
import { RequestError } from '@/core/requests'
import { translateKey } from '@/core/translations'
import { showErrorToast } from '@/ui/overlay'
import { fetchRecord } from '../model/bill'
import type { ModuleModel } from '../model/module-model'
import type { RecordListener } from '../model/route-args'
import { IN_TRASH, isInTrash, isLive, wasChanged, type BillTag } from '../model/standing'
import { hasUserRight } from '../rights'
import { refuseMoved } from './current-state'

interface Removal {
  send: (record: JsonMap) => Promise<boolean>
  /** Lists go on showing what lies in the trash. */
  keepsDeleted: boolean
  /** Where a record stands, in the words of its module. */
  tagsOf: (record: JsonMap) => BillTag[]
  /** Told to whoever may not delete a changed record. */
  changedRefusal?: string | undefined
}

/**
 * Puts a record into the trash, or deletes one for good that the user sees there. It is looked at first: to a server that
 * is asked twice, the second time means for good. Fails if the record has gone on meanwhile.
 */
export async function removeRecord(
  model: ModuleModel,
  shown: JsonMap,
  listener: RecordListener,
  { send, keepsDeleted, tagsOf, changedRefusal = 'sale.no_permission' }: Removal,
) {
  const { module } = model
  const id = Number(shown[module.fields.id])
  const fetch = () => fetchRecord(module, id)
  const isDone = (record: JsonMap | undefined) => !record || (isLive(shown) && isInTrash(record))

  let record = await fetch()
  if (record && !isDone(record)) {
    refuseMoved(module, shown, record, listener, tagsOf(record))
    if (isLive(record) && wasChanged(module, record) && !mayDeleteChanged(model)) {
      showErrorToast(`${translateKey(changedRefusal)}!`)
      return false
    }
    try {
      if (!(await send(record))) return false
      record = isLive(record) ? { ...record, status: IN_TRASH } : undefined
    } catch (error) {
      if (!(error instanceof RequestError && error.mayHaveArrived)) throw error
      record = await fetch().catch(() => {
        throw new Error(`${error.message}\n${translateKey('common.may_be_done')}`)
      })
      if (!isDone(record)) throw error
    }
  }
  listener.onRowsChanged([id], record && keepsDeleted ? { rows: [record] } : { removed: true })
  return true
}

const mayDeleteChanged = ({ module }: ModuleModel) =>
  hasUserRight(module.rights.delete_changed ?? 0)
