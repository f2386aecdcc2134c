import type { JsonMap } from '@/core/json'
import type { FormField } from '@/forms/record/form-field'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { BillBlock } from '../model/bill-block'
import type { ImportTable } from './source-rows'

/** Rows and files that have come in with the row that they belong to, such as the accessories of a product. */
export const broughtAlong = new WeakSet<object>()

/** What imports have left in the records that they have filled. */
const filled = new WeakMap<RecordRowModel, JsonMap>()

/** `kept`: what the user has written, and the import has left as it was. */
export function rememberFilled(row: RecordRowModel, kept: readonly FormField[]) {
  const own = row.fields.filter((field) => kept.includes(field))
  const before = own.map((field) => [field.definition.dataKey, valueBeforeUser(row, field)])
  filled.set(row, { ...row.data, ...Object.fromEntries(before) })
}

/** The user wants what has come in: it is his own from now on. */
export const forgetFilled = (row: RecordRowModel) => void filled.delete(row)

export const wasFilledByImport = (row: RecordRowModel) => filled.has(row)

/** What the user has written in a record since an import has filled it, or since it was loaded. */
export function findEntriesSince(row: RecordRowModel) {
  return row.fields.filter(
    (field) => field.isChangedByUser && field.value !== valueBeforeUser(row, field),
  )
}

function valueBeforeUser(row: RecordRowModel, { definition, loadedValue }: FormField) {
  const left = filled.get(row)
  return left ? left[definition.dataKey] : loadedValue
}

/** A row that is filled anew, from another product for example, gets others. */
export function takeOutBroughtAlong(table: ImportTable, { data }: RecordRowModel) {
  if (!(table instanceof BillBlock) || !table.above || !data.recguid) return
  const rows = [...table.table.rows.values()].filter(
    (row) => broughtAlong.has(row) && table.belongsTo(row.data, data),
  )
  table.removeRecords(...rows.map(({ recordId }) => recordId))
  const files = table.filesOf(data).filter((file) => broughtAlong.has(file))
  for (const file of files) file.markAttachmentRemoved()
}
