import type { JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { translateKey } from '@/core/translations'
import { formatFieldValueForDisplay } from '@/forms/display/field-value'
import { visibleFields } from '@/forms/display/shown-field'
import type { FieldDefinition } from '@/forms/fields/definition'
import { Bill, fetchRecord } from '../model/bill'
import type { BillBlock } from '../model/bill-block'
import type { BillFile } from '../model/bill-file'
import type { BillModule } from '../model/module'
import type { ModuleModel } from '../model/module-model'
import type { RecordListener } from '../model/route-args'
import { buildStatusTags, hasMoved } from '../model/standing'
import { recheckLater } from './sent-operation'

/**
 * Tells what a record is after an operation, if that is no longer what the user sees. `told`: what the server has said of
 * it; otherwise it is asked. Answers whether the record has moved; undefined: the server can't be asked right now.
 */
export async function tellCurrentState(
  model: ModuleModel,
  shown: JsonMap,
  listener: RecordListener,
  told?: JsonMap,
) {
  const { module } = model
  const { id, approve_status } = module.fields
  const recordId = Number(shown[id])
  try {
    // Some servers answer an operation with no more than what it has changed, or not even that.
    const isTold = told?.[approve_status] !== undefined
    const record = isTold
      ? { ...shown, ...told, [id]: recordId }
      : await fetchRecord(module, recordId)
    const isElsewhere = !!record && hasMoved(module, shown, record, { isWhole: true })
    if (!record) listener.onRowsChanged([recordId], { removed: true })
    else if (isElsewhere) listener.onRowsChanged([recordId], { rows: [record] })
    else if (told || saysOther(model, shown, record)) listener.onRecordSaved(recordId, record)
    return !record || isElsewhere
  } catch (error) {
    // The user has been told how his operation ended.
    debugLog('tellCurrentState: ', error)
    return undefined
  }
}

/**
 * The same at the end of an operation: the server is asked until it answers. What has been done need not show in the
 * record itself, so whoever shows it gets all of it anew.
 */
export async function settleCurrentState(
  model: ModuleModel,
  shown: JsonMap,
  listener: RecordListener,
  told: JsonMap = {},
) {
  const recheck = async () => (await tellCurrentState(model, shown, listener, told)) !== undefined
  if (!(await recheck())) void recheckLater(recheck)
}

/** Fails if a record has gone on since it was shown, and tells the user where it stands. */
export function refuseMoved(
  module: BillModule,
  shown: JsonMap,
  record: JsonMap,
  listener: RecordListener,
  tags = buildStatusTags(module, record),
) {
  if (!hasMoved(module, shown, record)) return
  listener.onRowsChanged([Number(shown[module.fields.id])], { rows: [record] })
  if (!tags.length) throw new Error(translateKey('common.changed_meanwhile'))
  const captions = tags.map(({ caption }) => translateKey(caption))
  throw new Error(translateKey('common.gone_on', captions.join(', ')))
}

/**
 * The record as it is now, if it says something else than the user has read. `seen`: with the parts that he has looked at.
 * Where it stands is another question.
 */
export async function findChanged(model: ModuleModel, shown: JsonMap, seen?: Bill) {
  const { module } = model
  const request = { session: seen?.session, query: seen?.query }
  const record = await fetchRecord(module, Number(shown[module.fields.id]), request)
  if (!record) return undefined
  const isOther = saysOther(model, shown, record) || (seen && (await hasOtherParts(seen)))
  return isOther ? record : undefined
}

function saysOther({ module, listForm, viewForm }: ModuleModel, shown: JsonMap, record: JsonMap) {
  const statuses = ['status', module.fields.approve_status, module.fields.exec_status]
  const fields = [...listForm.definitions, ...viewForm.definitions]
  const others = fields.filter(({ dataKey }) => !statuses.includes(dataKey))
  return !showSame(others, shown, record)
}

/** Sums can be the same with other goods, and the goods with other papers. */
async function hasOtherParts(seen: Bill) {
  const now = new Bill(seen.model, seen.id, seen.session, seen.query)
  const isOther = async (part: BillBlock, index: number) => {
    const current = now.blocks[index]
    if (!current) return false
    if (part.type.fileKind) return hasOtherFiles(part, current)
    if (!part.isLoaded) return false
    await Promise.all([part.load(), current.load()])
    const { list, view } = part.forms
    const fields = [...list.definitions, ...view.definitions]
    const rows = [...current.table.rows]
    const isKnown = ([id, { data }]: (typeof rows)[number]) => {
      const row = part.table.rows.get(id)
      return row && showSame(fields, row.data, data)
    }
    return rows.length !== part.table.rows.size || !rows.every(isKnown)
  }
  return (await Promise.all(seen.blocks.map(isOther))).includes(true)
}

/** Nobody has read those that were never got. */
async function hasOtherFiles({ files, hasGotFiles, type }: BillBlock, current: BillBlock) {
  if (!hasGotFiles) return false
  await type.loadFiles?.(current)
  const isKnown = (file: BillFile) => files.some((one) => one.isSameAs(file))
  return files.length !== current.files.length || !current.files.every(isKnown)
}

/** Whether two versions of a record look alike. Lists don't tell all of it. */
export function showSame(fields: readonly FieldDefinition[], shown: JsonMap, record: JsonMap) {
  return visibleFields(fields).every((field) => {
    const { dataKey } = field
    if (!(dataKey in shown && dataKey in record)) return true
    const textIn = (data: JsonMap) => formatFieldValueForDisplay(field, data[dataKey])
    return textIn(shown) === textIn(record)
  })
}
