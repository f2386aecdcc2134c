import { textOf, type JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { perSession } from '@/core/session'
import { loadCached } from '@/core/session/load-cached'
import { equalsIgnoringCase } from '@/core/text'
import { translateKey } from '@/core/translations'
import { formatFieldValueForDisplay } from '@/forms/display/field-value'
import type { FormField } from '@/forms/record/form-field'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import type { BillBlock } from '../../model/bill-block'

/** Which fields name a record in the operation log. */
interface OperationLogSetting {
  log_kind: number
  func_id: number
  keyFields: readonly string[]
}

/** What the log names records by. Nobody waits for it, nor is kept from saving for want of it. */
export const operationLogSettings = perSession((session) => {
  let settings: readonly OperationLogSetting[] = []
  const fetch = async () => {
    settings = (await session.loadDataList('log/main')).map(parseSetting)
    return settings
  }
  return {
    load: () => void loadCached('OperationLogSetList', fetch, session).catch(debugLog),
    find: (logKind: number, funcId: number) =>
      settings.find(({ log_kind, func_id }) => log_kind === logKind && func_id === funcId),
  }
})

function parseSetting({ log_kind, func_id, log_field_name }: JsonMap): OperationLogSetting {
  return {
    log_kind: Number(log_kind ?? 0),
    func_id: Number(func_id ?? 0),
    keyFields: textOf(log_field_name).toLowerCase().split(',').filter(Boolean),
  }
}

/** The room for what names a deleted row, in letters. Its brackets have two more. */
const MAX_LENGTH = 78

const shown = ({ definition }: FormField, value: unknown) =>
  formatFieldValueForDisplay(definition, value)

/** The line of a field that was changed: what it held, and what it holds now. */
export function changeLine(field: FormField) {
  const { definition, loadedValue, value } = field
  return `\r\n${definition.field_caption}:${shown(field, loadedValue)}=>${shown(field, value)}`
}

/** The same by the field's own name, as some parts log it. What a new row begins with has taken no other's place. */
export const plainChangeLine = ({ field_name, assigned, loadedValue, value }: FormField) =>
  `${field_name}:${assigned ? textOf(loadedValue) : ''}>${textOf(value)}`

/** What the operation log tells of a row of a part. It is written in the language of the server's log. */
export function rowLog(block: BillBlock, row: RecordRowModel) {
  const { keyFields, caption } = headOf(block)
  const names = keyFields.map((name) => {
    const field = row.findFormField(name)
    return field ? shown(field, row.isNew ? field.value : field.loadedValue) : ''
  })
  const title = `${row.isNew ? 'APP新增' : 'APP编辑'}${caption} ${names.join('||')}`
  if (row.isNew) return title
  const changed = row.fields.filter((field) => {
    const { assigned, loadedValue, value } = field
    return assigned && !equalsIgnoringCase(shown(field, loadedValue), shown(field, value))
  })
  return title + changed.map(changeLine).join('')
}

export function removalLog(block: BillBlock, row: RecordRowModel) {
  const names = headOf(block).keyFields.map(
    (name) =>
      `${row.findFormField(name)?.definition.field_caption || name}:${textOf(row.data[name])}`,
  )
  return `APP删除: (${shortened(names).join(', ')})`
}

/** The log has room for the first three and the last two, and for more as long as all of them are short. */
function shortened(names: readonly string[]) {
  const others = names.slice(0, -2)
  const last = names.slice(-2)
  const kept = [...others]
  const all = () => (kept.length < others.length ? [...kept, '...', ...last] : names)
  while (kept.length > 3 && all().join(', ').length > MAX_LENGTH) kept.pop()
  return all()
}

function headOf({ entry, kind }: BillBlock) {
  const ownCaption = kind.logCaption ?? kind.caption
  const setting = operationLogSettings().find(
    Number(entry.log_kind ?? 0),
    Number(entry.func_id ?? 0),
  )
  return {
    keyFields: setting?.keyFields ?? [],
    caption: ownCaption
      ? translateKey(ownCaption)
      : textOf(entry.caption) || textOf(entry.form_desc),
  }
}
