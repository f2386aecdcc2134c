import { textOf, type JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { translateKey } from '@/core/translations'
import { formatFieldValueForDisplay } from '@/forms/display/field-value'
import { visibleFields } from '@/forms/display/shown-field'
import type { FieldDefinition } from '@/forms/fields/definition'
import { Bill } from '../model/bill'
import type { BillBlock } from '../model/bill-block'
import type { BillModule } from '../model/module'
import type { ModuleModel } from '../model/module-model'
import type { RecordListener } from '../model/route-args'
import { buildStatusTags, isLive } from '../model/standing'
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
  const { id, approve_status } = model.module.fields
  const bill = new Bill(model, Number(shown[id]))
  try {
    // Some servers answer an operation with no more than what it has changed, or not even that.
    const isTold = told?.[approve_status] !== undefined
    const record = isTold ? { ...shown, ...told, [id]: bill.id } : await bill.fetchRecord()
    const isElsewhere = statusesOf(model).some(
      (name) => (textOf(record?.[name]) || '0') !== (textOf(shown[name]) || '0'),
    )
    if (!record) listener.onRowsChanged([bill.id], { removed: true })
    else if (isElsewhere) listener.onRowsChanged([bill.id], { rows: [record] })
    else if (told || saysOther(bill, shown, record)) listener.onRecordSaved(bill.id, record)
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

/** Whether a record has gone on since it was shown. Lists don't tell all of a record. */
export function hasMoved({ fields }: BillModule, shown: JsonMap, record: JsonMap) {
  const { approve_status, exec_status } = fields
  const isOther = (name: string) => {
    const [before, now] = [textOf(shown[name]), textOf(record[name])]
    return !!before && !!now && before !== now
  }
  return isLive(shown) !== isLive(record) || [approve_status, exec_status].some(isOther)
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
  const id = Number(shown[model.module.fields.id])
  const bill = new Bill(model, id, seen?.session, seen?.query)
  const record = await bill.fetchRecord()
  if (!record) return undefined
  const isOther = saysOther(bill, shown, record) || (seen && (await haveOtherRows(seen, bill)))
  return isOther ? record : undefined
}

const statusesOf = ({ module: { fields } }: ModuleModel) => [
  fields.approve_status,
  fields.exec_status,
  'status',
]

function saysOther({ model, forms }: Bill, shown: JsonMap, record: JsonMap) {
  const statuses = statusesOf(model)
  const fields = [...model.listForm.definitions, ...forms.view.definitions]
  const others = fields.filter(({ dataKey }) => !statuses.includes(dataKey))
  return !showSame(others, shown, record)
}

/** Sums can be the same with other goods. */
async function haveOtherRows(seen: Bill, now: Bill) {
  const isOther = async (part: BillBlock, index: number) => {
    const current = now.blocks[index]
    if (!part.isLoaded || !current) return false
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

/** Whether two versions of a record look alike. Lists don't tell all of it. */
export function showSame(fields: readonly FieldDefinition[], shown: JsonMap, record: JsonMap) {
  return visibleFields(fields).every((field) => {
    const { dataKey } = field
    if (!(dataKey in shown && dataKey in record)) return true
    const textIn = (data: JsonMap) => formatFieldValueForDisplay(field, data[dataKey])
    return textIn(shown) === textIn(record)
  })
}
