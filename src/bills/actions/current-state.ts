import { textOf, type JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { formatFieldValueForDisplay } from '@/forms/display/field-value'
import { visibleFields } from '@/forms/display/shown-field'
import type { FieldDefinition } from '@/forms/fields/definition'
import { Bill } from '../model/bill'
import type { ModuleModel } from '../model/module-model'
import type { RecordListener } from '../model/route-args'
import { isLive } from '../model/standing'
import { lookLater } from './later-look'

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
  const bill = new Bill(model, Number(shown[model.module.fields.id]))
  try {
    const record = told ?? (await bill.fetchRecord())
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

/** The same at the end of an operation: the server is asked until it answers. */
export async function settleCurrentState(...args: Parameters<typeof tellCurrentState>) {
  const look = async () => (await tellCurrentState(...args)) !== undefined
  if (!(await look())) void lookLater(look)
}

/** Whether a record has gone on since it was shown. Lists don't tell all of a record. */
export function hasMoved({ module }: ModuleModel, shown: JsonMap, record: JsonMap) {
  const { approve_status, exec_status } = module.fields
  const isOther = (name: string) => {
    const [before, now] = [textOf(shown[name]), textOf(record[name])]
    return !!before && !!now && before !== now
  }
  return isLive(shown) !== isLive(record) || [approve_status, exec_status].some(isOther)
}

/** The record as it is now, if it says something else than the user has read. Where it stands is another question. */
export async function findChanged(model: ModuleModel, shown: JsonMap) {
  const bill = new Bill(model, Number(shown[model.module.fields.id]))
  const record = await bill.fetchRecord()
  return record && saysOther(bill, shown, record) ? record : undefined
}

const statusesOf = ({ module: { fields } }: ModuleModel) => [
  fields.approve_status,
  fields.exec_status,
  'status',
]

/** Lists don't tell all of a record. */
function saysOther({ model, forms }: Bill, shown: JsonMap, record: JsonMap) {
  const fields = [...model.listForm.definitions, ...forms.view.definitions]
  const isSame = (field: FieldDefinition) => {
    const { dataKey } = field
    if (!(dataKey in shown && dataKey in record) || statusesOf(model).includes(dataKey)) return true
    const textIn = (data: JsonMap) => formatFieldValueForDisplay(field, data[dataKey])
    return textIn(shown) === textIn(record)
  }
  return !visibleFields(fields).every(isSame)
}
