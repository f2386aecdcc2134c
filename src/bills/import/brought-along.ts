import type { JsonMap } from '@/core/json'
import type { FormField } from '@/forms/record/form-field'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { BillBlock } from '../model/bill-block'
import { findCard, type ImportNode, type ImportTable } from './source-rows'

/** Rows and files that have come in with the row that they belong to, such as the accessories of a product. */
export const broughtAlong = new WeakSet<object>()

/** By the rows and files that have come in beside the goods of a bill: whether any of these are still there. */
export const broughtBeside = new WeakMap<object, () => boolean>()

/** What imports have left in the records that they have filled. */
const filled = new WeakMap<RecordRowModel, JsonMap>()

/** `kept`: what the user has written, and the import has left as it was. */
export function rememberFilled(row: RecordRowModel, kept: readonly FormField[]) {
  const own = row.fields.filter((field) => kept.includes(field))
  const before = own.map((field) => [field.definition.dataKey, valueBeforeUser(row, field)])
  filled.set(row, { ...row.data, ...Object.fromEntries(before) })
}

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

/**
 * What the head of a bill would hold if the user had written nothing in it: his own words stay when another bill comes in.
 * Choices and numbers, such as the currency and its rate, are those of the goods.
 */
export function withoutOwnTexts(head: RecordRowModel): JsonMap {
  const texts = findEntriesSince(head).filter(
    ({ fieldType, isFromDictionary }) =>
      !isFromDictionary && !['ftInt', 'ftFloat'].includes(fieldType),
  )
  // No field holds null: each of them counts as changed.
  const former = texts.map(({ definition }) => [definition.dataKey, null])
  return { ...head.data, ...Object.fromEntries(former) }
}

/** A discount that the user has written himself stays, with all that follows from it. */
export function withoutOwnCards(node: ImportNode): ImportNode {
  const isOwn = (part: ImportNode) => {
    const card = findCard(part)
    return !!card && findEntriesSince(card).length > 0
  }
  return { ...node, below: node.below.filter((part) => !isOwn(part)) }
}

/** What belonged to goods that are all gone makes room for what the next bill brings, unless the user has had a hand in it. */
function takeOutLeftovers(table: BillBlock) {
  const isLeft = (item: object) => broughtBeside.get(item)?.() === false
  const rows = [...table.table.rows.values()].filter(
    (row) => isLeft(row) && !row.fields.some(({ isChangedByUser }) => isChangedByUser),
  )
  table.removeRecords(...rows.map(({ recordId }) => recordId))
  for (const file of table.filesOf().filter(isLeft)) file.markAttachmentRemoved()
}

/** A row that is filled anew, from another product for example, gets others, and so does a bill. */
export function takeOutBroughtAlong(table: ImportTable, { data }: RecordRowModel) {
  if (!(table instanceof BillBlock)) return
  if (!table.above) return takeOutLeftovers(table)
  if (!data.recguid) return
  const rows = [...table.table.rows.values()].filter(
    (row) => broughtAlong.has(row) && table.belongsTo(row.data, data),
  )
  table.removeRecords(...rows.map(({ recordId }) => recordId))
  const files = table.filesOf(data).filter((file) => broughtAlong.has(file))
  for (const file of files) file.markAttachmentRemoved()
}
