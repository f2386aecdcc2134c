import { toRaw } from 'vue'
import { textOf, type JsonMap } from '@/core/json'
import { equalsIgnoringCase } from '@/core/text'
import { formatFieldValueForDisplay } from '@/forms/display/field-value'
import type { FieldDefinition } from '@/forms/fields/definition'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import type { BillBlock } from '../../model/bill-block'
import { hasNewCurrency } from '../../rules/goods-prices'

/** Whether the user has changed something in a part, or the currency in which its amounts count. */
export const isTouched = ({ bill, kind, isModified }: BillBlock) =>
  isModified || (kind.type === 'cost' && hasNewCurrency(bill))

/** Those parts, with the ones of the newer version. */
export function touchedPairs(from: readonly BillBlock[], to: readonly BillBlock[]) {
  return from.flatMap((block, index): [BillBlock, BillBlock][] => {
    const target = to[index]
    return target && isTouched(block) ? [[block, target]] : []
  })
}

/** Those of its records that the user has changed, or something that belongs to them. */
export function touchedRows(
  { table, childBlocks }: BillBlock,
  isTouched = (row: RecordRowModel) => row.isModified,
): RecordRowModel[] {
  const changedBelow = childBlocks.flatMap((child) =>
    [...touchedRows(child, isTouched), ...child.table.removedRows.values()].map((row) =>
      child.ownerOf(row),
    ),
  )
  const owners = new Set(changedBelow)
  const filesBelow = childBlocks.map((child) => ({ child, guids: guidsOfChangedFiles(child) }))
  const hasChangedFiles = ({ data }: RecordRowModel) =>
    filesBelow.some(({ child, guids }) => guids.has(child.guidOf(data)))
  return [...table.rows.values()].filter(
    (row) => isTouched(row) || owners.has(row) || hasChangedFiles(row),
  )
}

export const changedFiles = ({ files, directories }: BillBlock) => ({
  files: files.filter(({ editState }) => !['unchanged', 'dropped'].includes(editState)),
  directories: directories.filter(({ isModified }) => isModified),
})

/** Those of the records that they belong to; an empty one for the bill. */
export function guidsOfChangedFiles(block: BillBlock) {
  const { files, directories } = changedFiles(block)
  return new Set([...files, ...directories].map(({ rec_guid }) => textOf(rec_guid)))
}

/** Whether a field says the same in both records. The server may write a day with its time, and leave out what is 0. */
export function showsSame(definition: FieldDefinition, one: JsonMap, other: JsonMap) {
  const isNumber = ['ftInt', 'ftFloat'].includes(definition.fieldType)
  const [shown, otherShown] = [one, other].map(({ [definition.dataKey]: value }) =>
    formatFieldValueForDisplay(definition, isNumber ? value || 0 : value),
  )
  return shown === otherShown
}

/** Whether two records are one by their guids; undefined where one of them has none. */
export function haveSameGuid(one: JsonMap, other: JsonMap) {
  const [guid, otherGuid] = [one, other].map(({ recguid }) => textOf(recguid))
  return guid && otherGuid ? equalsIgnoringCase(guid, otherGuid) : undefined
}

/** Whether the server tells the same of both. */
export const isAsReceived = (row: RecordRowModel | undefined, other: RecordRowModel | undefined) =>
  JSON.stringify(toRaw(row?.received)) === JSON.stringify(toRaw(other?.received))
