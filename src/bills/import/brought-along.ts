import type { RecordRowModel } from '@/forms/record/record-row-model'
import { BillBlock } from '../model/bill-block'
import type { ImportTable } from './source-rows'

/** Rows and files that have come in with the row that they belong to, such as the accessories of a product. */
export const broughtAlong = new WeakSet<object>()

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
